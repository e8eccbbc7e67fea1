#include "plugins/AudioPluginNoiseRemoval2/RtxDetector.h"
#include "platform/paths/paths.h"
#include "platform/process/process.h"
#include "ui/AutoLogger.h"

static RtxSupport detectNvidiaSdk(std::stop_token stop)
{
    constexpr std::chrono::seconds TimeLimit{10};
    const auto exitCode = vc::process::run({vc::paths::program() / "RtxSupportProbe"}, TimeLimit, stop);
    if (exitCode) return rtxSupportOf(*exitCode);
    if (!stop.stop_requested()) UI_LOG(Warning) << "RtxSupportProbe is missing, crashed or timed out";
    return RtxSupport::NoCard;
}

void RtxDetector::start()
{
    if (std::exchange(m_running, true)) return;
    m_worker = std::jthread([this](std::stop_token stop) {
        const RtxSupport support = detectNvidiaSdk(stop);
        QMetaObject::invokeMethod(
            this, [this, support] { finish(support); }, Qt::QueuedConnection);
    });
    emit runningChanged();
}

void RtxDetector::finish(RtxSupport support)
{
    UI_LOG(Info) << "[TestRtx] Check Rtx result:" << int(support);
    m_running = false;
    if (std::exchange(m_support, support) != support) emit supportChanged();
    emit runningChanged();
}
