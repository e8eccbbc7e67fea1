// The file and folder helpers of Tool. They keep no state.
#include "Doldraven/Util/Settings/GlobalSettingController.h"
#include "Doldraven/Util/Tool.h"
#include "platform/paths/paths.h"
#include "ui/AutoLogger.h"
#include "ui/Background.h"
#include "ui/Desktop.h"
#include <QCoreApplication>
#include <QDir>
#include <QSaveFile>
#include <QStandardPaths>
#include <QStorageInfo>
#include <openssl/evp.h>

namespace {

// True for the folders in which the user keeps files, and for every folder that contains one of them.
bool holdsUserFiles(const QString& folder)
{
    const auto resolved = [](const QString& path) {
        const QString canonical = QFileInfo(path).canonicalFilePath();
        return canonical.isEmpty() || canonical.endsWith('/') ? canonical : canonical + '/';
    };
    const auto* settings = GlobalSettingController::getInstance();
    const QString saveFolder =
        settings->getSnapshotPath().isEmpty() ? videosFolder() : settings->getSnapshotPath();
    const QStringList kept{QDir::homePath(), videosFolder(), saveFolder, Tool::vireocastPath(saveFolder),
                           settings->getFwPath()};
    return std::ranges::any_of(
        kept, [&](const QString& path) { return resolved(path).startsWith(resolved(folder)); });
}

} // namespace

QFileInfoList Tool::allInfoInDir(const QString& folder)
{
    // QDir would take an empty path for the working folder.
    if (folder.isEmpty()) return {};
    const QDir dir(QFileInfo(folder).absoluteFilePath());
    QFileInfoList files = dir.entryInfoList(QDir::Files);
    for (const QFileInfo& child : dir.entryInfoList(QDir::Dirs | QDir::NoSymLinks | QDir::NoDotAndDotDot))
        files += allInfoInDir(child.filePath());
    return files;
}

void Tool::removeAllFileInList(const QString& folder)
{
    AutoLogger trace("Tool::removeAllFileInList");
    if (!QFileInfo(folder).isDir()) return;
    if (holdsUserFiles(folder)) {
        UI_LOG(Warning) << "Refusing to empty" << folder;
        return;
    }
    for (const QFileInfo& file : allInfoInDir(folder)) QFile::remove(file.filePath());
}

bool Tool::checkAndCreateFace2DFolder()
{
    const QString data = QStandardPaths::writableLocation(QStandardPaths::AppDataLocation);
    if (data.isEmpty()) return false;
    for (const char* folder : {"params/models", "OFFICIAL", "CUSTOM"})
        QDir().mkpath(data + "/EffectResource/" + folder);
    return true;
}

QString Tool::registryBinPath()
{
    const QString configured = qEnvironmentVariable("GST_REGISTRY");
    return configured.isEmpty() ? QString::fromStdString(vc::paths::cache() / "registry.bin") : configured;
}

void Tool::deleteRegistryBinFile()
{
    AutoLogger trace("Tool::deleteRegistryBinFile");
    QFile file(registryBinPath());
    if (file.exists() && !file.remove()) UI_LOG(Warning) << "Failed to delete file:" << file.fileName();
}

// The settings show the path with "Vireocast" at its end, so a user may choose that folder itself.
QString Tool::vireocastPath(const QString& chosen)
{
    const QString base = chosen.isEmpty() ? videosFolder() : chosen;
    return base.endsWith("/Vireocast") ? base : base + "/Vireocast";
}

bool Tool::ensureVireocastPath(QString& path)
{
    AutoLogger trace("Tool::ensureVireocastPath");
    path = vireocastPath(path);
    return QDir().mkpath(path) && QFileInfo(path).isWritable();
}

// A network drive can take seconds to create the folder.
void Tool::openFolder()
{
    Background::threads().start([] {
        QString folder = GlobalSettingController::getInstance()->getSnapshotPath();
        ensureVireocastPath(folder);
        Desktop::openFolder(folder);
    });
}

double Tool::getFreeSpaceMb(const QString& folder)
{
    if (!QFileInfo(folder).isDir()) return -1;
    std::error_code error;
    const auto space = std::filesystem::space(folder.toStdString(), error);
    return error ? -1 : space.available / (1024.0 * 1024.0);
}

QString Tool::getRootPath(const QString& path)
{
    return QStorageInfo(path).rootPath();
}

std::optional<QByteArray> Tool::decrypt(const QByteArray& encrypted, const char* keyText)
{
    if (encrypted.isEmpty()) return QByteArray();
    unsigned char key[16] = {};
    std::copy_n(keyText, qstrnlen(keyText, sizeof key), key);
    const std::unique_ptr<EVP_CIPHER_CTX, decltype(&EVP_CIPHER_CTX_free)> cipher(EVP_CIPHER_CTX_new(),
                                                                                 EVP_CIPHER_CTX_free);
    QByteArray plain(encrypted.size() + EVP_MAX_BLOCK_LENGTH, Qt::Uninitialized);
    auto* const output = reinterpret_cast<unsigned char*>(plain.data());
    const auto* const input = reinterpret_cast<const unsigned char*>(encrypted.constData());
    int length = 0, rest = 0;
    // The final step checks the length of the input and the padding.
    if (!cipher || !EVP_DecryptInit_ex(cipher.get(), EVP_aes_128_ecb(), nullptr, key, nullptr) ||
        !EVP_DecryptUpdate(cipher.get(), output, &length, input, int(encrypted.size())) ||
        !EVP_DecryptFinal_ex(cipher.get(), output + length, &rest))
        return std::nullopt;
    return plain.left(length + rest);
}

int Tool::decryptFile(const QString& inputPath, const QString& outputPath, const char* keyText)
{
    QFile input(inputPath);
    if (!input.open(QIODevice::ReadOnly)) return CannotRead;
    const QByteArray encrypted = input.readAll();
    if (input.error() != QFile::NoError) return CannotRead;
    QSaveFile output(outputPath);
    if (!output.open(QIODevice::WriteOnly)) return CannotCreate;
    const std::optional<QByteArray> plain = decrypt(encrypted, keyText);
    if (!plain) return BadKeyOrData;
    // commit() alone does not notice that the disk is full.
    return output.write(*plain) == plain->size() && output.flush() && output.commit() ? Decrypted
                                                                                      : CannotWrite;
}
