#include "helpers/RtxCapabilityChecker/Steps.h"

namespace vc::rtx {
namespace {

using Result = Checker::CheckResult;

Checker::SdkDetails& sdkOf(Checker::SdkInfo& info, Kind kind)
{
    return kind == Kind::Audio ? info.audio : info.video;
}

// One run of a detailed check, for one kind or both.
class DetailedCheck {
public:
    DetailedCheck(QList<Kind> kinds, const Reporter& log) : m_kinds(std::move(kinds)), m_log(log) {}

    Checker::DetailedResult run()
    {
        m_log.info("Starting detailed " + subject() + " check...");
        progress("Checking GPU...", 10);
        m_result.gpuInfo = detectGpu(m_log);
        progress("GPU: " + m_result.gpuInfo.name, 30);
        if (!m_result.gpuInfo.hasRtx) {
            rejectGpu();
            progress("Check completed", 100);
            return m_result;
        }
        adviseOnGpu();

        progress("Checking " + sdkName() + " installation...", 50);
        findSdks();
        progress("Validating " + sdkName() + "...", 70);
        for (const Kind kind : m_kinds) judgeSdk(kind);
        // The closing texts do not depend on the outcome; callers go by the result.
        progress("All checks passed", 100);
        m_log.info(subject() + " check completed successfully");
        return m_result;
    }

private:
    bool coversBoth() const { return m_kinds.size() > 1; }
    QString sdkName() const { return coversBoth() ? "SDK" : nameOf(m_kinds.first()) + " SDK"; }
    QString subject() const { return coversBoth() ? "RTX support" : sdkName(); }
    Result& resultOf(Kind kind) { return kind == Kind::Audio ? m_result.audioResult : m_result.videoResult; }

    void progress(const QString& text, int percentage) const
    {
        for (const Kind kind : m_kinds) m_log.progress(kind, text, percentage);
    }

    void rejectGpu()
    {
        for (const Kind kind : m_kinds) resultOf(kind) = Result::NotNvidiaCard;
        m_result.errorMessage = "No NVIDIA GPU detected";
        if (m_result.hasGpu()) {
            m_result.errorMessage = "NVIDIA GPU found but no RTX support: " + m_result.gpuInfo.name;
            m_result.warnings << "GPU does not have RTX (ray tracing) capabilities";
        }
        m_log.warning(m_result.errorMessage);
    }

    void adviseOnGpu()
    {
        const Checker::GpuInfo& gpu = m_result.gpuInfo;
        m_log.info(QString("GPU Details: %1, Series: %2, Tier: %3, Architecture: %4")
                       .arg(gpu.name, gpu.seriesString(), gpu.tierString(), gpu.architecture));
        if (gpu.isRtx20Series())
            m_result.warnings << QString("RTX 20 series may have limited performance with %1 effects")
                                     .arg(nameOf(m_kinds.first()).toLower());
        if (gpu.isLaptop)
            m_result.warnings << "Laptop GPU detected - performance may vary based on power settings";
    }

    void findSdks()
    {
        Checker::SdkInfo& info = m_result.sdkInfo;
        if (coversBoth()) {
            info = detectSdks(m_log);
        } else {
            sdkOf(info, m_kinds.first()) = detectSdk(m_kinds.first(), m_log);
            if (info.hasAudioSdk()) info.type = Checker::SdkType::AudioEffects;
            if (info.hasVideoSdk()) info.type = Checker::SdkType::VideoEffects;
        }
        for (const Kind kind : m_kinds) {
            if (sdkOf(info, kind).found) continue;
            if (coversBoth()) m_result.errorMessage += "\r\n";
            m_result.errorMessage += "NVIDIA " + nameOf(kind) + " Effects SDK not found";
            m_log.warning(m_result.errorMessage);
        }
    }

    void judgeSdk(Kind kind)
    {
        const Checker::SdkDetails& sdk = sdkOf(m_result.sdkInfo, kind);
        resultOf(kind) = sdk.isValid() ? Result::SupportSdk : Result::NeedDownloadSdk;
        if (sdk.isValid()) return m_log.info(nameOf(kind) + " SDK validated successfully at: " + sdk.sdkPath);
        m_result.errorMessage += "\r\n" + sdk.errorMessage;
        m_log.warning(nameOf(kind) + " SDK validation failed: " + m_result.errorMessage);
    }

    const QList<Kind> m_kinds;
    const Reporter& m_log;
    Checker::DetailedResult m_result;
};

} // namespace

Result check(Kind kind, const Reporter& log)
{
    log.info("Starting RTX support check...");
    log.progress(kind, "Checking GPU...", 10);
    const Checker::GpuInfo gpu = detectGpu(log);
    if (!gpu.hasRtx) {
        log.warning("No NVIDIA RTX GPU found. Found: " + gpu.name);
        log.progress(kind, "No NVIDIA RTX GPU detected", 100);
        return Result::NotNvidiaCard;
    }
    log.info(QString("Found GPU: %1 (%2)").arg(gpu.name, gpu.seriesString()));
    log.progress(kind, "Found: " + gpu.name, 30);
    log.progress(kind, "Checking SDK...", 50);

    Checker::SdkInfo info = detectSdks(log);
    const Checker::SdkDetails& sdk = sdkOf(info, kind);
    if (!sdk.isValid()) {
        log.warning(nameOf(kind) + " SDK not available: " + sdk.errorMessage);
        log.progress(kind, nameOf(kind) + " SDK not found", 100);
        return Result::NeedDownloadSdk;
    }
    log.info(nameOf(kind) + " SDK found at: " + sdk.sdkPath);
    log.progress(kind, nameOf(kind) + " SDK validated successfully", 100);
    return Result::SupportSdk;
}

Checker::DetailedResult checkDetailed(const QList<Kind>& kinds, const Reporter& log)
{
    return DetailedCheck(kinds, log).run();
}

} // namespace vc::rtx
