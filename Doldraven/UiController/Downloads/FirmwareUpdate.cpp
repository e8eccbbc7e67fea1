#include "Doldraven/UiController/Downloads/FirmwareUpdate.h"
#include "Doldraven/UiController/Downloads/MessageBoxCustomPath.h"
#include "Doldraven/UiController/Sources/PanelWidgets.h"
#include "Doldraven/Util/Settings/GlobalSettingController.h"
#include "platform/process/process.h"
#include "ui/AutoLogger.h"
#include "ui/Background.h"
#include "ui/Desktop.h"
#include "ui/Installer.h"
#include "ui/MessageDialog.h"
#include "ui/Texts.h"
#include <QDateTime>
#include <QDir>
#include <QDirIterator>
#include <QRegularExpression>
#include <unistd.h>

using vc::trust::Verdict;

namespace {

constexpr char ownSuffix[] = "run";
constexpr struct {
    const char* suffix;
    const char* system;
} otherPrograms[] = {{"exe", "Windows"}, {"msi", "Windows"}, {"dmg", "macOS"}, {"pkg", "macOS"}};

QString findFile(const QString& folder, const QString& suffix)
{
    QDirIterator files(folder, {"*." + suffix}, QDir::Files, QDirIterator::Subdirectories);
    QStringList found;
    while (files.hasNext()) found << files.next();
    // The one that lies highest; further ones are usually tools of the first.
    const auto depth = [](const QString& path) { return std::pair(path.count('/'), path); };
    return found.isEmpty() ? QString() : *std::ranges::min_element(found, {}, depth);
}

// Creates "TK208 firmware 1.2" or, if there is one already, "TK208 firmware 1.2 (2)". Returns an empty text
// if that is impossible.
QString makeNewFolder(const QString& parent, const QString& wantedName)
{
    static const QRegularExpression unsafe("[^\\w .()-]", QRegularExpression::UseUnicodePropertiesOption);
    const QString name = QString(wantedName).replace(unsafe, "_");
    const QDir folder(parent);
    QString path = folder.filePath(name);
    for (int number = 2; QFileInfo::exists(path); ++number)
        path = folder.filePath(QStringLiteral("%1 (%2)").arg(name).arg(number));
    return QDir().mkdir(path) ? path : QString();
}

} // namespace

void FirmwareUpdate::start(QWidget* window, const FirmwareOffer& offer)
{
    auto* update = new FirmwareUpdate(window, offer);
    auto* box = new MessageBoxCustomPath(window);
    box->setPath({});
    connect(box, &QDialog::accepted, update, [=] { update->download(box->getPath()); });
    connect(box, &QDialog::rejected, update, &QObject::deleteLater);
    PanelWidgets::openAndDelete(box);
}

FirmwareUpdate::FirmwareUpdate(QWidget* window, const FirmwareOffer& offer)
    : QObject(window), m_window(window), m_offer(offer)
{
}

FirmwareUpdate::~FirmwareUpdate()
{
    if (!m_isAccepted && !m_folder.isEmpty()) QDir(m_folder).removeRecursively();
}

void FirmwareUpdate::download(const QString& folder)
{
    const AutoLogger trace("FirmwareUpdate::download");
    const QString name = uiText("LAB_FW_FOLDER_NAME").arg(m_offer.deviceName, m_offer.version);
    const auto start = [this, folder](const QString& created) {
        m_folder = created;
        if (!created.isEmpty()) return downloadPackage();
        showLast(uiText("LAB_FW_CANNOT_SAVE"), QDir::toNativeSeparators(folder), nullptr, "LAB_CLOSE");
    };
    Background::later([=] { return makeNewFolder(folder, name); }, this, start);
}

void FirmwareUpdate::downloadPackage()
{
    QList<DownloadFile> files{{.url = m_offer.url, .folder = m_folder}};
    if (QUrl(m_offer.url).path().endsWith(QStringLiteral(".") + ownSuffix))
        files << DownloadFile{.url = Installer::signatureAddress(m_offer.url), .folder = m_folder};
    DownloadFileDialog::start(m_window, files, [this](const auto& outcome) { onDownloaded(outcome); });
}

void FirmwareUpdate::onDownloaded(const DownloadFileDialog::Outcome& outcome)
{
    UI_LOG(Info) << "The download of a firmware package ended with" << outcome.code;
    if (outcome.code == DownloadFileDialog::Cancelled) return deleteLater();
    if (outcome.code != DownloadFileDialog::Success) {
        showLast(QStringLiteral("%1 (%2)").arg(uiText("LAB_FW_DOWNLOAD_FAILED")).arg(outcome.code),
                 outcome.failure, nullptr, "LAB_CLOSE");
        return;
    }
    m_package = outcome.files.first().path;
    Background::later(std::bind_front(&FirmwareUpdate::examine, m_folder, m_offer.devicePath), this,
                      [this](const Check& check) { onChecked(check); });
}

FirmwareUpdate::Check FirmwareUpdate::examine(const QString& folder, const QString& devicePath)
{
    Check check{.program = findFile(folder, ownSuffix)};
    check.runsHere = !check.program.isEmpty();
    for (const auto& other : otherPrograms)
        if (check.program.isEmpty()) check.program = findFile(folder, other.suffix);
    if (!check.program.isEmpty()) check.verdict = Installer::verify(check.program);

    std::vector<int> holders = vc::process::holders(devicePath.section('#', -1).toStdString());
    std::erase(holders, getpid());
    check.isDeviceOccupied = !holders.empty();
    return check;
}

// A program for another system does not run here, so it needs no signature. A wrong one still means that
// somebody has changed the package.
bool FirmwareUpdate::Check::isRefused() const
{
    if (runsHere) return verdict != Verdict::Trusted;
    return verdict == Verdict::Altered || verdict == Verdict::WrongSigner;
}

void FirmwareUpdate::onChecked(const Check& check)
{
    if (check.isRefused()) {
        UI_LOG(Warning) << "Refused the firmware package from" << QUrl(m_offer.url).host();
        showLast(uiText("LAB_FW_REFUSED"), Installer::describe(check.verdict), nullptr, "LAB_CLOSE");
        return;
    }
    m_isAccepted = true;
    addToHistory(check);
    check.runsHere ? offerProgram(check) : offerFolder(check);
}

void FirmwareUpdate::addToHistory(const Check& check) const
{
    // The history opens the folder that holds this.
    const QString& target = check.program.isEmpty() ? m_package : check.program;
    GlobalSettingController::getInstance()->setDownloadHistory(
        m_offer.deviceName, m_offer.productName, QString::number(QDateTime::currentMSecsSinceEpoch()),
        m_offer.iconType, m_offer.url, target);
}

void FirmwareUpdate::offerProgram(const Check& check)
{
    if (check.isDeviceOccupied) {
        showLast(uiText("LAB_DEVICE_OCCUPIED_CANT_UPDATE"), {}, "LAB_OK");
        return;
    }
    const MessageDialog* question =
        showLast(uiText("LAB_SW_TO_UPDATE_FW"), uiText("LAB_AFTER_UPDATE_RESTART_AP"), "LAB_IMPLEMENT",
                 "LAB_BTN_CANCEL");
    connect(question, &QDialog::accepted, m_window, [window = m_window, program = check.program] {
        // The user may still decline, to keep a recording.
        if (window->close()) Installer::startAtExit(program);
    });
}

void FirmwareUpdate::offerFolder(const Check& check)
{
    const QFileInfo program(check.program);
    QString text = uiText("LAB_FW_WITHOUT_PROGRAM"), detail = uiText("LAB_FW_SEE_FOLDER");
    for (const auto& other : otherPrograms) {
        if (program.suffix().compare(QLatin1String(other.suffix), Qt::CaseInsensitive) != 0) continue;
        text = uiText("LAB_FW_FOR_OTHER_SYSTEM").arg(other.system);
        detail = uiText("LAB_FW_COPY_FOLDER").arg(other.system, program.fileName());
    }
    const MessageDialog* box = showLast(text, detail, "LAB_FW_OPEN_FOLDER", "LAB_CLOSE");
    connect(box, &QDialog::accepted, m_window,
            [folder = check.program.isEmpty() ? m_folder : program.path()] { Desktop::openFolder(folder); });
}

MessageDialog* FirmwareUpdate::showLast(const QString& text, const QString& detail, const char* primaryId,
                                        const char* cancelId)
{
    MessageDialog* box =
        MessageDialog::create(m_window, uiText("LAB_CLOSE_SW_TO_UPDATE_FW_INFO"), text, detail);
    const auto textOf = [](const char* id) { return id ? uiText(id) : QString(); };
    box->setButtonInfo(primaryId, textOf(primaryId), cancelId, textOf(cancelId));
    connect(box, &QDialog::finished, this, &QObject::deleteLater);
    PanelWidgets::openAndDelete(box);
    return box;
}
