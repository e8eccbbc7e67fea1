// Finds the folder of an SDK and reads what its files say.
#include "helpers/RtxCapabilityChecker/Steps.h"
#include "platform/nvidia/audiokit.h"
#include "platform/sysinfo/environment.h"
#include <QDateTime>
#include <QDir>
#include <QDirIterator>

namespace vc::rtx {
namespace {

constexpr std::string_view modelVariable = "NVVFX_MODEL_DIR";

struct SdkLayout {
    struct Effect {
        QString name;
        QStringList fileNameFragments;
    };
    QList<const char*> variables;
    std::filesystem::path (*libraryIn)(const std::filesystem::path& root);
    QList<Effect> effects;
    QStringList defaultEffects;
    bool (*test)(Checker::SdkDetails&, const Reporter&);
};

SdkLayout layoutOf(Kind kind)
{
    if (kind == Kind::Audio)
        return {{nvidia::AudioKit::folderVariable},
                nvidia::AudioKit::libraryIn,
                {{"denoiser", {"denoise"}},
                 {"dereverb", {"dereverb"}},
                 {"dereverb_denoiser", {"dereverb_denoiser", "dereverb-denoiser"}},
                 {"aec", {"aec"}},
                 {"superres", {"superres", "super_res", "sr_"}}},
                {"denoiser", "superres"},
                tryAudioSdk};
    return {{"NVVFX_SDK_DIR", modelVariable.data()},
            [](const std::filesystem::path& root) { return root / "libNVVideoEffects.so"; },
            {{"super_res", {"super_res", "sr_", "superres"}},
             {"upscale", {"upscale"}},
             {"denoiser", {"denoise"}},
             {"artifact_reduction", {"artifact", "ar-"}},
             {"green_screen", {"green_screen", "greenscreen", "aigs"}}},
            {"super_res"},
            tryVideoSdk};
}

// All variables are tried in the environment of the process before any in that of the machine.
QString findSdkPath(const QList<const char*>& variables, const Reporter& log)
{
    for (const bool machineWide : {false, true}) {
        const QString place = machineWide ? "/etc/environment" : "environment";
        for (const char* name : variables) {
            const QString value = machineWide
                                      ? QString::fromStdString(sysinfo::machineVariable(name).value_or(""))
                                      : qEnvironmentVariable(name);
            const QFileInfo folder(QDir::cleanPath(value.trimmed()));
            if (folder.filePath().isEmpty()) continue;
            if (name == modelVariable && folder.fileName().compare("models", Qt::CaseInsensitive) == 0) {
                log.info(QString("Found %1 pointing to models directory (%2). Using SDK root: %3")
                             .arg(name, value, folder.absolutePath()));
                return folder.absolutePath();
            }
            log.info(QString("Found SDK path in %1 (%2): %3").arg(place, name, folder.filePath()));
            return folder.filePath();
        }
    }
    return {};
}

QStringList detectAvailableEffects(const SdkLayout& layout, const QDir& root, const Reporter& log)
{
    const QDir models(root.filePath("models"));
    if (!models.exists()) {
        log.warning("Models directory not found, cannot detect available effects");
        return {};
    }
    QStringList files; // perhaps in one folder for each kind of card
    for (QDirIterator file(models.path(), QDir::Files, QDirIterator::Subdirectories); file.hasNext();)
        files << QFileInfo(file.next()).fileName();
    const auto occurs = [&](const QString& fragment) {
        return !files.filter(fragment, Qt::CaseInsensitive).isEmpty();
    };
    QStringList effects;
    for (const SdkLayout::Effect& effect : layout.effects)
        if (std::ranges::any_of(effect.fileNameFragments, occurs)) effects << effect.name;
    if (effects.isEmpty()) {
        log.warning("No model files detected, adding default effects");
        effects = layout.defaultEffects;
    }
    log.info(QString("Detected %1 available effects: %2").arg(effects.size()).arg(effects.join(", ")));
    return effects;
}

QString detectSdkVersion(const QDir& root, const QFileInfo& library)
{
    for (const char* name : {"version.txt", "VERSION", "sdk_version.txt"}) {
        QFile file(root.filePath(name));
        if (!file.open(QIODevice::ReadOnly | QIODevice::Text)) continue;
        if (const QString line = QString::fromUtf8(file.readLine()).trimmed(); !line.isEmpty()) return line;
    }
    // A versioned library is a link to a file such as "libName.so.1.2.3".
    const QString suffix = QFileInfo(library.canonicalFilePath()).fileName().section(".so.", 1);
    if (!suffix.isEmpty()) return suffix;
    return QString("Unknown (last modified: %1)").arg(library.lastModified().toString("yyyy-MM-dd"));
}

} // namespace

Checker::SdkDetails detectSdk(Kind kind, const Reporter& log)
{
    const SdkLayout layout = layoutOf(kind);
    Checker::SdkDetails sdk{.sdkPath = findSdkPath(layout.variables, log)};
    if (sdk.sdkPath.isEmpty()) {
        log.debug(sdk.errorMessage = nameOf(kind) + " SDK path not found in environment or registry");
        return sdk;
    }
    log.info(nameOf(kind) + " SDK path found: " + sdk.sdkPath);
    const QDir root(sdk.sdkPath);
    sdk.found = root.exists();
    if (!sdk.found) {
        log.warning(sdk.errorMessage = nameOf(kind) + " SDK directory does not exist: " + sdk.sdkPath);
        return sdk;
    }
    sdk.dllPath = QString::fromStdString(layout.libraryIn(root.path().toStdString()));
    if (!QFile::exists(sdk.dllPath)) {
        log.error(sdk.errorMessage =
                      QString("%1 not found at: %2").arg(QFileInfo(sdk.dllPath).fileName(), sdk.dllPath));
        return sdk;
    }

    sdk.functionsAvailable = layout.test(sdk, log);
    if (!sdk.functionsAvailable) return sdk;
    sdk.availableEffects = detectAvailableEffects(layout, root, log);
    sdk.version = detectSdkVersion(root, QFileInfo(sdk.dllPath));
    log.info("SDK version detected: " + sdk.version);
    log.info(nameOf(kind) + " SDK validation completed successfully");
    return sdk;
}

Checker::SdkInfo detectSdks(const Reporter& log)
{
    Checker::SdkInfo info{.audio = detectSdk(Kind::Audio, log), .video = detectSdk(Kind::Video, log)};
    if (info.hasBothSdks()) {
        info.type = Checker::SdkType::Both;
        log.info("Both Audio and Video Effects SDKs detected");
    } else if (info.hasAnySdk()) {
        info.type = info.hasAudioSdk() ? Checker::SdkType::AudioEffects : Checker::SdkType::VideoEffects;
        log.info(nameOf(info.hasAudioSdk() ? Kind::Audio : Kind::Video) + " Effects SDK detected");
    } else {
        log.warning("No NVIDIA Effects SDK detected");
    }
    return info;
}

} // namespace vc::rtx
