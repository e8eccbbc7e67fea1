#include "helpers/RtxCapabilityChecker/RtxCapabilityChecker.h"
#include "helpers/RtxCapabilityChecker/Steps.h"
#include <QFuture>
#include <atomic>
#include <mutex>

using namespace vc::rtx;
using enum Kind;

// Runs the procedures, and keeps the flags and results around them.
class RtxCapabilityCheckerPrivate {
public:
    enum Form { Plain, Detailed };
    struct State {
        std::atomic<int> checks = 0; // that run now
        std::atomic<Checker::CheckResult> lastResult = Checker::CheckResult::NotChecked;
    };

    explicit RtxCapabilityCheckerPrivate(Checker* checker) : q(checker) {}

    Checker::DetailedResult run(Form form, const QList<Kind>& kinds)
    {
        for (const Kind kind : kinds) ++stateOf(kind).checks;
        announceChecking(kinds, true);

        const Reporter log(q);
        Checker::DetailedResult result;
        if (form == Detailed) result = checkDetailed(kinds, log);
        if (form == Plain && kinds.contains(Audio)) result.audioResult = check(Audio, log);
        if (form == Plain && kinds.contains(Video)) result.videoResult = check(Video, log);

        for (const Kind kind : kinds) --stateOf(kind).checks;
        if (kinds.contains(Audio)) audio.lastResult = result.audioResult;
        if (kinds.contains(Video)) video.lastResult = result.videoResult;
        if (form == Detailed) {
            const std::scoped_lock lock(m_mutex);
            m_lastDetailed = result;
        }
        announceChecking(kinds, false);
        announceResult(form, kinds, result);
        return result;
    }

    void runAsync(Form form, const QList<Kind>& kinds)
    {
        const std::scoped_lock lock(m_mutex);
        m_lastTask = m_lastTask.then(QtFuture::Launch::Async, [=, this] { run(form, kinds); });
    }

    // Includes those that the slots of a finishing check start.
    void waitForTasks()
    {
        for (std::unique_lock lock(m_mutex); !m_lastTask.isFinished(); lock.lock()) {
            QFuture<void> task = m_lastTask;
            lock.unlock();
            task.waitForFinished();
        }
    }

    Checker::DetailedResult lastDetailed() const
    {
        const std::scoped_lock lock(m_mutex);
        return m_lastDetailed;
    }

    State audio, video;
    std::atomic<bool> verboseLogging = false;

private:
    State& stateOf(Kind kind) { return kind == Audio ? audio : video; }

    void announceChecking(const QList<Kind>& kinds, bool checking) const
    {
        if (kinds.contains(Audio)) emit q->audioCheckingChanged(checking);
        if (kinds.contains(Video)) emit q->videoCheckingChanged(checking);
    }

    void announceResult(Form form, const QList<Kind>& kinds, const Checker::DetailedResult& result) const
    {
        if (kinds.contains(Audio)) {
            emit q->audioResultChanged(result.audioResult);
            if (form == Plain) emit q->audioCheckCompleted(result.audioResult);
        }
        if (kinds.contains(Video)) {
            emit q->videoResultChanged(result.videoResult);
            if (form == Plain) emit q->videoCheckCompleted(result.videoResult);
        }
        if (form == Detailed) emit q->detailedCheckCompleted(result);
    }

    Checker* const q;
    mutable std::mutex m_mutex; // for the members below; never held while a signal is emitted
    Checker::DetailedResult m_lastDetailed;
    QFuture<void> m_lastTask = QtFuture::makeReadyFuture(); // each task starts after the one before it
};

using enum RtxCapabilityCheckerPrivate::Form;

RtxCapabilityChecker::RtxCapabilityChecker(QObject* parent)
    : QObject(parent), d(std::make_unique<RtxCapabilityCheckerPrivate>(this))
{
    qRegisterMetaType<CheckResult>();
    qRegisterMetaType<DetailedResult>();
    qCDebug(category) << "RtxCapabilityChecker created";
}

RtxCapabilityChecker::~RtxCapabilityChecker()
{
    d->waitForTasks();
    qCDebug(category) << "RtxCapabilityChecker destroyed";
}

QString RtxCapabilityChecker::libraryVersion()
{
    return QString("%1.%2.%3")
        .arg(libraryVersionMajor())
        .arg(libraryVersionMinor())
        .arg(libraryVersionPatch());
}

QString RtxCapabilityChecker::resultToString(CheckResult result)
{
    switch (result) {
    case CheckResult::NotChecked:
        return "Not Checked";
    case CheckResult::NotNvidiaCard:
        return "No NVIDIA RTX Card";
    case CheckResult::NeedDownloadSdk:
        return "Need to Download SDK";
    case CheckResult::SupportSdk:
        return "RTX SDK Supported";
    }
    return "Unknown";
}

Checker::GpuInfo RtxCapabilityChecker::getGpuInfo()
{
    return detectGpu(Reporter());
}

Checker::SdkInfo RtxCapabilityChecker::getSdkInfo()
{
    return detectSdks(Reporter());
}

Checker::CheckResult RtxCapabilityChecker::audioCheckSync()
{
    return d->run(Plain, {Audio}).audioResult;
}

Checker::CheckResult RtxCapabilityChecker::videoCheckSync()
{
    return d->run(Plain, {Video}).videoResult;
}

void RtxCapabilityChecker::audioCheckAsync()
{
    d->runAsync(Plain, {Audio});
}

void RtxCapabilityChecker::videoCheckAsync()
{
    d->runAsync(Plain, {Video});
}

void RtxCapabilityChecker::checkAsync()
{
    d->runAsync(Plain, {Audio, Video});
}

Checker::DetailedResult RtxCapabilityChecker::audioCheckDetailedSync()
{
    return d->run(Detailed, {Audio});
}

Checker::DetailedResult RtxCapabilityChecker::videoCheckDetailedSync()
{
    return d->run(Detailed, {Video});
}

Checker::DetailedResult RtxCapabilityChecker::checkDetailedSync()
{
    return d->run(Detailed, {Audio, Video});
}

void RtxCapabilityChecker::audioCheckDetailedAsync()
{
    d->runAsync(Detailed, {Audio});
}

void RtxCapabilityChecker::videoCheckDetailedAsync()
{
    d->runAsync(Detailed, {Video});
}

void RtxCapabilityChecker::checkDetailedAsync()
{
    d->runAsync(Detailed, {Audio, Video});
}

bool RtxCapabilityChecker::isAudioChecking() const
{
    return d->audio.checks > 0;
}

bool RtxCapabilityChecker::isVideoChecking() const
{
    return d->video.checks > 0;
}

Checker::CheckResult RtxCapabilityChecker::lastAudioResult() const
{
    return d->audio.lastResult;
}

Checker::CheckResult RtxCapabilityChecker::lastVideoResult() const
{
    return d->video.lastResult;
}

Checker::DetailedResult RtxCapabilityChecker::lastDetailedResult() const
{
    return d->lastDetailed();
}

bool RtxCapabilityChecker::verboseLogging() const
{
    return d->verboseLogging;
}

void RtxCapabilityChecker::setVerboseLogging(bool verbose)
{
    if (d->verboseLogging.exchange(verbose) == verbose) return;
    emit verboseLoggingChanged(verbose);
    qCDebug(category) << "Verbose logging:" << verbose;
}
