// Finds out whether this machine can run NVIDIA's RTX audio and video effects: it classifies the graphics
// card, then loads each effects SDK and one of its effects.
//
//   RtxCapabilityChecker checker;
//   connect(&checker, &RtxCapabilityChecker::detailedCheckCompleted, this, &Panel::showResult);
//   checker.videoCheckDetailedAsync();
//
// Thread-safe. A check emits all its signals on the thread that runs it: the caller's, or one of the global
// pool. The asynchronous checks of one checker run one after the other; a synchronous one waits for none.
// Nothing is cached, and no library stays loaded. Failures are part of the result; no text is translated.
#pragma once
#include "platform/api.h"
#include <QObject>
#include <QStringList>
#include <memory>

class RtxCapabilityCheckerPrivate;

class VC_API RtxCapabilityChecker : public QObject {
    Q_OBJECT
    Q_PROPERTY(bool isAudioChecking READ isAudioChecking NOTIFY audioCheckingChanged)
    Q_PROPERTY(bool isVideoChecking READ isVideoChecking NOTIFY videoCheckingChanged)
    Q_PROPERTY(CheckResult lastAudioResult READ lastAudioResult NOTIFY audioResultChanged)
    Q_PROPERTY(CheckResult lastVideoResult READ lastVideoResult NOTIFY videoResultChanged)
    Q_PROPERTY(bool verboseLogging READ verboseLogging WRITE setVerboseLogging NOTIFY verboseLoggingChanged)

public:
    enum class CheckResult {
        NotChecked = 0,
        NotNvidiaCard = 10000,
        NeedDownloadSdk = 10001,
        SupportSdk = 10002
    };
    Q_ENUM(CheckResult)
    enum class RtxSeries {
        Unknown = 0,
        Gtx16Series = 16,
        Rtx20Series = 20,
        Rtx30Series = 30,
        Rtx40Series = 40,
        Rtx50Series = 50,
        FutureSeries = 99,
    };
    Q_ENUM(RtxSeries)
    enum class GpuTier { Unknown, Entry, Mainstream, HighEnd, Enthusiast, Professional };
    Q_ENUM(GpuTier)
    enum class GpuType { Unknown, GeForceGtx, GeForceRtx, RtxProfessional, Titan, Laptop };
    Q_ENUM(GpuType)
    enum class SdkType { Unknown, AudioEffects, VideoEffects, Both };
    Q_ENUM(SdkType)

    // The first NVIDIA card. Everything but the driver version is derived from its name.
    struct VC_API GpuInfo {
        QString name;
        QString model; // four digits
        int modelNumber = 0;
        RtxSeries series = RtxSeries::Unknown;
        GpuTier tier = GpuTier::Unknown;
        GpuType type = GpuType::Unknown; // never Laptop; see isLaptop
        bool valid = false;              // there is such a card
        bool hasRtx = false;
        bool isLaptop = false;
        bool isTuringOrNewer = false;
        bool hasTensorCores = false;
        QString architecture;
        QString variant; // "Mobile", "Ti" or "SUPER"
        QString driverVersion;

        bool isValid() const { return valid; }
        bool isRtx20Series() const { return series == RtxSeries::Rtx20Series; }
        bool isRtx30Series() const { return series == RtxSeries::Rtx30Series; }
        bool isRtx40Series() const { return series == RtxSeries::Rtx40Series; }
        bool isRtx50Series() const { return series == RtxSeries::Rtx50Series; }
        bool isRtx30OrNewer() const { return series >= RtxSeries::Rtx30Series; }
        bool isRtx40OrNewer() const { return series >= RtxSeries::Rtx40Series; }
        bool isRtx50OrNewer() const { return series >= RtxSeries::Rtx50Series; }
        QString seriesString() const;
        QString tierString() const;
        QString typeString() const;
    };

    struct SdkDetails {
        QString sdkPath;
        QString dllPath;   // the main library
        QString modelPath; // audio: the denoiser's model file; video: the models folder
        QString version;
        bool found = false; // the folder exists
        bool dllLoaded = false;
        bool functionsAvailable = false; // and an effect could be loaded
        QStringList missingFunctions;
        QStringList availableEffects; // judging by the model files
        QString errorMessage;

        bool isValid() const { return found && dllLoaded && functionsAvailable; }
        bool hasEffect(const QString& name) const
        {
            return availableEffects.contains(name, Qt::CaseInsensitive);
        }
        bool hasDenoiser() const { return hasEffect("denoiser"); }
        bool hasDereverb() const { return hasEffect("dereverb"); }
        // The audio and the video SDK spell it differently.
        bool hasSuperResolution() const { return hasEffect("superres") || hasEffect("super_res"); }
    };

    struct SdkInfo {
        SdkType type = SdkType::Unknown; // the usable ones
        SdkDetails audio;
        SdkDetails video;

        bool hasAudioSdk() const { return audio.isValid(); }
        bool hasVideoSdk() const { return video.isValid(); }
        bool hasAnySdk() const { return hasAudioSdk() || hasVideoSdk(); }
        bool hasBothSdks() const { return hasAudioSdk() && hasVideoSdk(); }

        bool isAudioSdkFound() const { return audio.found; }
        bool isAudioDllLoaded() const { return audio.dllLoaded; }
        bool areAudioFunctionsAvailable() const { return audio.functionsAvailable; }
        QString getAudioSdkPath() const { return audio.sdkPath; }
        QString getAudioDllPath() const { return audio.dllPath; }
        QString getAudioModelPath() const { return audio.modelPath; }
        QString getAudioErrorMessage() const { return audio.errorMessage; }
        QStringList getAudioMissingFunctions() const { return audio.missingFunctions; }

        bool isVideoSdkFound() const { return video.found; }
        bool isVideoDllLoaded() const { return video.dllLoaded; }
        bool areVideoFunctionsAvailable() const { return video.functionsAvailable; }
        QString getVideoSdkPath() const { return video.sdkPath; }
        QString getVideoDllPath() const { return video.dllPath; }
        QString getVideoModelPath() const { return video.modelPath; }
        QString getVideoErrorMessage() const { return video.errorMessage; }
        QStringList getVideoMissingFunctions() const { return video.missingFunctions; }
    };

    struct DetailedResult {
        CheckResult audioResult = CheckResult::NotChecked;
        CheckResult videoResult = CheckResult::NotChecked;
        GpuInfo gpuInfo;
        SdkInfo sdkInfo;
        QString errorMessage; // reasons, separated by CR LF
        QStringList warnings; // advice

        bool hasGpu() const { return gpuInfo.valid; }
        // Found, but not necessarily usable.
        bool hasAudioSdk() const { return sdkInfo.audio.found; }
        bool hasVideoSdk() const { return sdkInfo.video.found; }
        bool isAudioSuccess() const { return isRtxSupported(audioResult); }
        bool isVideoSuccess() const { return isRtxSupported(videoResult); }
    };

    explicit RtxCapabilityChecker(QObject* parent = nullptr);
    // Waits for the asynchronous checks that were started.
    ~RtxCapabilityChecker() override;

    static int libraryVersionMajor() { return 1; }
    static int libraryVersionMinor() { return 0; }
    static int libraryVersionPatch() { return 0; }
    static QString libraryVersion();
    static QString resultToString(CheckResult result);
    static bool isRtxSupported(CheckResult result) { return result == CheckResult::SupportSdk; }

    // The two halves of a check, without a checker and without signals.
    static GpuInfo getGpuInfo();
    static SdkInfo getSdkInfo();

    // These end with audioCheckCompleted() and videoCheckCompleted(); checkAsync() with both.
    CheckResult audioCheckSync();
    CheckResult videoCheckSync();
    void audioCheckAsync();
    void videoCheckAsync();
    void checkAsync();

    // These end with detailedCheckCompleted().
    DetailedResult audioCheckDetailedSync();
    DetailedResult videoCheckDetailedSync();
    DetailedResult checkDetailedSync();
    void audioCheckDetailedAsync();
    void videoCheckDetailedAsync();
    void checkDetailedAsync();

    bool isAudioChecking() const;
    bool isVideoChecking() const;
    CheckResult lastAudioResult() const;
    CheckResult lastVideoResult() const;
    DetailedResult lastDetailedResult() const;
    // Adds debug lines to the logging category "quorvane.rtx.checker".
    bool verboseLogging() const;
    void setVerboseLogging(bool verbose);

signals:
    void audioCheckingChanged(bool isChecking);
    void videoCheckingChanged(bool isChecking);
    void verboseLoggingChanged(bool verbose);
    void audioCheckCompleted(RtxCapabilityChecker::CheckResult result);
    void videoCheckCompleted(RtxCapabilityChecker::CheckResult result);
    void detailedCheckCompleted(const RtxCapabilityChecker::DetailedResult& result);
    void audioProgressUpdated(const QString& message, int percentage);
    void videoProgressUpdated(const QString& message, int percentage);
    void errorOccurred(const QString& error);
    void warningOccurred(const QString& warning);
    // Also emitted when the result equals the previous one.
    void audioResultChanged(RtxCapabilityChecker::CheckResult result);
    void videoResultChanged(RtxCapabilityChecker::CheckResult result);

private:
    const std::unique_ptr<RtxCapabilityCheckerPrivate> d;
};

Q_DECLARE_METATYPE(RtxCapabilityChecker::DetailedResult)
