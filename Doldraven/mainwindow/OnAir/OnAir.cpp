#include "Doldraven/mainwindow/OnAir/OnAir.h"
#include "Doldraven/Manager/CSceneManager.h"
#include "Doldraven/Manager/Camera/SourceRecordings.h"
#include "Doldraven/Manager/Output/GraphOutputs.h"
#include "Doldraven/mainwindow/OnAir/OnAirAnalytics.h"
#include "Doldraven/mainwindow/OnAir/OnAirBar.h"
#include "Doldraven/mainwindow/OnAir/OnAirLights.h"
#include "Doldraven/mainwindow/OnAir/OnAirMessages.h"
#include "Doldraven/mainwindow/OnAir/OutputGraphs.h"
#include "Doldraven/mainwindow/OnAir/RecordControl.h"
#include "Doldraven/mainwindow/OnAir/SnapshotControl.h"
#include "Doldraven/mainwindow/OnAir/StoredOutputSettings.h"
#include "Doldraven/mainwindow/OnAir/StreamControl.h"
#include "Doldraven/mainwindow/OnAir/StreamMonitor.h"
#include "ui/AutoLogger.h"

struct OnAir::Parts {
    Parts(OnAirBar* bar, QWidget* window) : bar(bar), messages(window), monitor(stream, window) {}

    OnAirBar* const bar;
    OnAirMessages messages;
    RecordControl record{messages};
    StreamControl stream{messages};
    SnapshotControl snapshot{messages};
    StreamMonitor monitor;
    OnAirLights lights{record, monitor, messages};
    OnAirAnalytics analytics;

    // What the signals last said.
    bool active = false;
    bool recording = false;
    bool streaming = false;

    bool ready = false;
    bool mayWarnOfOverload = false; // once per start
    QList<std::function<void()>> waitingForIdle;
};

OnAir::OnAir(OnAirBar* bar, QWidget* window) : QObject(window), m_parts(std::make_unique<Parts>(bar, window))
{
    RecordControl* record = &m_parts->record;
    connect(bar, &OnAirBar::recordClicked, record, &RecordControl::start);
    connect(bar, &OnAirBar::recordPauseToggled, record, &RecordControl::setPaused);
    connect(bar, &OnAirBar::recordStopClicked, record, &RecordControl::finish);
    connect(record, &RecordControl::timeChanged, bar, &OnAirBar::updateRecordTime);
    connect(record, &RecordControl::remainingTimeChanged, bar, &OnAirBar::setRemainingRecordTime);
    connect(record, &RecordControl::stateChanged, this, &OnAir::onRecordStateChanged);

    connect(record, &RecordControl::storageLevelChanged, this, &OnAir::updateDeviceDisplays);
    connect(&record->cards(), &CardSync::cardStateChanged, this, &OnAir::updateDeviceDisplays);

    const CSceneManager* scenes = CSceneManager::singleton();
    connect(scenes, &CSceneManager::deviceRecordingChanged, this, &OnAir::updateDeviceDisplays);
    connect(scenes, &CSceneManager::deviceVrrRecordStateChange, this,
            [this](const QString&, const QString&, bool started) { m_parts->mayWarnOfOverload |= started; });
    connect(scenes, &CSceneManager::emitSourceRecordFpsTooLow, this, &OnAir::showEncoderFpsTooLow);
    OnAirMessages* messages = &m_parts->messages;
    connect(messages, &OnAirMessages::folderOfferChanged, this, &OnAir::updateDeviceDisplays);
    const SourceRecordings* recordings = &scenes->sourceRecordings();
    connect(recordings, &SourceRecordings::aborted, messages,
            [messages] { messages->showFailure("LAB_RECORD_ABORTED"); });
    connect(recordings, &SourceRecordings::interrupted, messages, &OnAirMessages::showSourceRecordEnded);
    connect(recordings, &SourceRecordings::lostData, messages, &OnAirMessages::showDiskTooSlow);
    connect(recordings, &SourceRecordings::stillSaving, messages, &OnAirMessages::showStillSaving);
    connect(recordings, &SourceRecordings::saved, messages, &OnAirMessages::closeStillSaving);

    StreamControl* stream = &m_parts->stream;
    connect(bar, &OnAirBar::streamClicked, stream, &StreamControl::confirmAndStart);
    connect(bar, &OnAirBar::streamStopClicked, stream, [stream] { stream->stop(); });
    connect(stream, &StreamControl::stateChanged, this, &OnAir::onStreamStateChanged);
    connect(stream, &StreamControl::openMultiCdnPage, this, &OnAir::openMultiCdnPage);

    StreamMonitor* monitor = &m_parts->monitor;
    connect(bar, &OnAirBar::streamInfoClicked, monitor, &StreamMonitor::showStreamInfo);
    connect(monitor, &StreamMonitor::timeChanged, bar, &OnAirBar::updateStreamTime);
    connect(monitor, &StreamMonitor::qualityChanged, bar, &OnAirBar::setStreamLight);
    connect(monitor, &StreamMonitor::linkChanged, this, &OnAir::updateDeviceDisplays);

    connect(bar, &OnAirBar::snapshotClicked, &m_parts->snapshot, &SnapshotControl::take);
    connect(&m_parts->messages, &OnAirMessages::openSettingPage, this, &OnAir::openSettingPage);
    connect(&m_parts->messages, &OnAirMessages::openRecordPage, this, &OnAir::openRecordPage);
    connect(&m_parts->messages, &OnAirMessages::openMultiCdnPage, this, &OnAir::openMultiCdnPage);
}

OnAir::~OnAir() = default;

void OnAir::setReady(bool ready)
{
    m_parts->ready = ready;
    m_parts->bar->setReady(ready);
}

bool OnAir::isReady() const
{
    return m_parts->ready;
}

void OnAir::setNoticeAnchor(QWidget* previewArea)
{
    m_parts->messages.setNoticeAnchor(previewArea);
}

bool OnAir::canStream() const
{
    return isReady() && !storedRecordSettings(false).audioOnly;
}

bool OnAir::isRecording() const
{
    return m_parts->record.isRunning();
}

bool OnAir::isStreaming() const
{
    return m_parts->stream.isRunning();
}

bool OnAir::isActive() const
{
    return m_parts->record.state() != OutputState::Idle || m_parts->stream.state() != OutputState::Idle;
}

void OnAir::finishAll(std::function<void()> done)
{
    AutoLogger trace("OnAir::finishAll");
    m_parts->messages.dismissAll();
    m_parts->waitingForIdle.append(std::move(done));
    m_parts->record.stop();
    m_parts->stream.stop();
    updateActive();
}

void OnAir::toggleRecording()
{
    isRecording() ? record().finish() : record().startWithoutQuestion();
}

void OnAir::toggleStream()
{
    if (isStreaming())
        stream().stop();
    else if (canStream())
        stream().checkStreamPlatformAndStartQuickly();
}

RecordControl& OnAir::record()
{
    return m_parts->record;
}

StreamControl& OnAir::stream()
{
    return m_parts->stream;
}

SnapshotControl& OnAir::snapshot()
{
    return m_parts->snapshot;
}

void OnAir::onRecordStateChanged(OutputState state)
{
    m_parts->bar->setRecordState(state);
    const bool recording = isRecording();
    const bool wasRecording = std::exchange(m_parts->recording, recording);
    if (recording && !wasRecording) {
        armOverloadWarning();
        m_parts->analytics.recordStarted(m_parts->record.cards().isActive());
    } else if (wasRecording && !recording) {
        m_parts->analytics.recordStopped();
    }
    if (recording || wasRecording) emit recordStateChanged(recording, state == OutputState::Paused);
    updateActive();
}

void OnAir::onStreamStateChanged(OutputState state)
{
    m_parts->bar->setStreamState(state);
    const bool streaming = isStreaming();
    if (std::exchange(m_parts->streaming, streaming) != streaming) {
        if (streaming) {
            armOverloadWarning();
            m_parts->analytics.streamStarted(m_parts->stream.targets());
        } else {
            m_parts->analytics.streamStopped();
        }
        emit streamStateChanged(streaming);
    }
    updateActive();
}

void OnAir::updateDeviceDisplays()
{
    DeviceRecordStatus cards;
    QMap<QString, int> remainingSeconds;
    CSceneManager::singleton()->checkOutputGraphDeviceStatus(cards, remainingSeconds);
    m_parts->bar->showCardSync(m_parts->record.cards().isActive(), remainingSeconds);
    m_parts->lights.update(cards, remainingSeconds.values());
}

void OnAir::updateActive()
{
    updateDeviceDisplays();
    const bool active = isActive();
    if (std::exchange(m_parts->active, active) != active) emit activeChanged(active);
    if (active) return;
    for (const auto& done : std::exchange(m_parts->waitingForIdle, {}))
        if (done) QMetaObject::invokeMethod(this, done, Qt::QueuedConnection);
}

void OnAir::armOverloadWarning()
{
    m_parts->mayWarnOfOverload = true;
    for (CGraphManager* graph : OutputGraphs::all())
        connect(&graph->outputs(), &GraphOutputs::emitEncoderFpsTooLow, this, &OnAir::showEncoderFpsTooLow,
                Qt::UniqueConnection);
}

void OnAir::showEncoderFpsTooLow()
{
    if (std::exchange(m_parts->mayWarnOfOverload, false)) m_parts->messages.warn("LAB_ENC_OVERLOADED");
}
