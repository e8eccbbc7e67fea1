#include "Doldraven/mainwindow/Remote/RemoteOutputs.h"
#include "Doldraven/Util/Settings/GlobalSettingController.h"
#include "Doldraven/Util/Tool.h"
#include "Doldraven/mainwindow/OnAir/OnAir.h"
#include "Doldraven/mainwindow/OnAir/RecordControl.h"
#include "Doldraven/mainwindow/OnAir/StoredOutputSettings.h"
#include "Doldraven/mainwindow/OnAir/StreamControl.h"

namespace {

constexpr int defaultBitRate = 2500; // kbit/s

// Calls `done` when the output neither starts nor stops; at once if that is so already.
void whenSettled(const OutputControl& output, const std::function<void()>& done)
{
    const auto isSettled = [&output] {
        return output.state() != OutputState::Starting && output.state() != OutputState::Stopping;
    };
    if (isSettled()) return done();
    auto* const wait = new QObject;
    QObject::connect(&output, &QObject::destroyed, wait, &QObject::deleteLater);
    QObject::connect(&output, &OutputControl::stateChanged, wait, [&output, wait, isSettled, done] {
        if (!isSettled()) return;
        QObject::disconnect(&output, nullptr, wait, nullptr);
        wait->deleteLater();
        done();
    });
}

} // namespace

RemoteOutputs::RemoteOutputs(OnAir& onAir) : m_onAir(onAir)
{
    connect(&onAir.stream(), &OutputControl::stateChanged, this, [this](OutputState state) {
        state == OutputState::Running ? m_streamClock.start() : m_streamClock.invalidate();
    });
}

void RemoteOutputs::startStream(const Done& done)
{
    StreamControl& stream = m_onAir.stream();
    if (!m_onAir.canStream() || stream.state() != OutputState::Idle ||
        !Tool::getInstance()->checkAv1EncoderSupported(false))
        return done(false);
    stream.setUnattended(true);
    const QList<StreamTargetInfo> targets = buildStreamTargetList();
    if (!(targets.isEmpty() ? startLastTarget() : stream.startMultiStream(targets))) {
        stream.setUnattended(false);
        return done(false);
    }
    whenSettled(stream, [&stream, done] { done(stream.isRunning()); });
}

bool RemoteOutputs::startLastTarget()
{
    auto* const settings = GlobalSettingController::getInstance();
    for (const QString& id :
         QStringList{settings->getCurrentStreamProfile()} + settings->getVerticalProfileList(false)) {
        QString channel, url, key;
        int bitRate = 0;
        settings->getStreamProfileInfo(id, channel, url, key, bitRate);
        if (id.isEmpty() || url.isEmpty()) continue;
        if (!m_onAir.stream().startStream(url, key, bitRate > 0 ? bitRate : defaultBitRate)) return false;
        settings->setCurrentStreamProfile(id);
        return true;
    }
    emit m_onAir.openMultiCdnPage();
    return false;
}

void RemoteOutputs::stopStream(const Done& done)
{
    StreamControl& stream = m_onAir.stream();
    const bool wasIdle = stream.state() == OutputState::Idle;
    stream.stop();
    whenSettled(stream, [&stream, wasIdle, done] { done(wasIdle || !stream.lastStopFailed()); });
}

void RemoteOutputs::startRecord(const Done& done)
{
    RecordControl& record = m_onAir.record();
    if (!m_onAir.isReady() || record.state() != OutputState::Idle) return done(false);
    record.startUnattended();
    whenSettled(record, [&record, done] { done(record.isRunning()); });
}

void RemoteOutputs::stopRecord(const Done& done)
{
    RecordControl& record = m_onAir.record();
    if (record.state() == OutputState::Idle) return done(true);
    const bool wasStarting = record.state() == OutputState::Starting;
    wasStarting ? record.stop() : record.finish();
    whenSettled(record, [&record, wasStarting, done] {
        if (wasStarting || record.lastStopFailed()) return done(wasStarting);
        record.findFile(done);
    });
}

void RemoteOutputs::setRecordPaused(bool paused, const Done& done)
{
    RecordControl& record = m_onAir.record();
    if (record.state() != (paused ? OutputState::Running : OutputState::Paused)) return done(false);
    connect(&record, &RecordControl::pauseApplied, this, done, Qt::SingleShotConnection);
    record.setPaused(paused);
}

RemoteOutputStatus RemoteOutputs::streamStatus() const
{
    const auto isInterrupted = [](const StreamTargetInfo& target) {
        return target.nStatus == StreamTargetInfo::Failed;
    };
    return {.active = m_onAir.isStreaming(),
            .reconnecting =
                m_onAir.isStreaming() && std::ranges::any_of(m_onAir.stream().targets(), isInterrupted),
            .elapsedMs = m_streamClock.isValid() ? m_streamClock.elapsed() : 0};
}

RemoteOutputStatus RemoteOutputs::recordStatus() const
{
    const RecordControl& record = m_onAir.record();
    return {.active = record.isRunning(),
            .paused = record.state() == OutputState::Paused,
            .elapsedMs = record.isRunning() ? record.elapsedMs() : 0,
            .path = record.path()};
}
