#include "Doldraven/Manager/Output/GraphOutputs.h"
#include "Doldraven/Manager/Output/GraphRecording.h"
#include "Doldraven/Manager/Output/GraphStreams.h"
#include "Doldraven/Manager/SerialWorker.h"
#include "ui/AutoLogger.h"
#include <QDeadlineTimer>
#include <QTimer>

using namespace std::chrono_literals;

struct GraphOutputs::Parts {
    explicit Parts(GraphRecording::Callbacks callbacks) : recording(std::move(callbacks)) {}

    QVXSDK::Graph::QvxGraph* graph = nullptr;
    GraphRecording recording;
    GraphStreams streams;
    // One each, so that a stream that is slow to close never delays a pause or the end of a file.
    SerialWorker recordWorker;
    SerialWorker streamWorker;
    QTimer checkTimer;
    bool lagCheckDue = false; // every other tick
};

GraphOutputs::GraphOutputs(QObject* parent) : QObject(parent)
{
    // From an SDK thread.
    const auto later = [this](auto signal) {
        return [this, signal](auto... values) {
            QMetaObject::invokeMethod(
                this, [=, this] { emit(this->*signal)(values...); }, Qt::QueuedConnection);
        };
    };
    m_parts = std::make_unique<Parts>(
        GraphRecording::Callbacks{.aborted = later(&GraphOutputs::recordAborted),
                                  .lostData = later(&GraphOutputs::recordLostData),
                                  .continuesIn = later(&GraphOutputs::recordContinuesIn)});
    m_parts->checkTimer.setInterval(500ms);
    connect(&m_parts->checkTimer, &QTimer::timeout, this, &GraphOutputs::checkOutputs);
}

GraphOutputs::~GraphOutputs()
{
    detach();
}

void GraphOutputs::attach(QVXSDK::Graph::QvxGraph* graph)
{
    detach();
    m_parts->graph = graph;
}

void GraphOutputs::detach()
{
    m_parts->recordWorker.wait();
    m_parts->recording.stop();
    m_parts->streamWorker.wait();
    m_parts->streams.stop();
    m_parts->graph = nullptr;
}

bool GraphOutputs::isIdle() const
{
    return m_parts->recordWorker.isIdle() && m_parts->streamWorker.isIdle() && !isRecording() &&
           !isMultiStreaming();
}

void GraphOutputs::startRecord(const QString& path, const RecordSettings& settings, Started started)
{
    AutoLogger trace("GraphOutputs::startRecord");
    m_parts->recordWorker.post([&recording = m_parts->recording, graph = m_parts->graph, path,
                                settings] { return recording.start(graph, path, settings); },
                               started);
    if (!m_parts->checkTimer.isActive()) m_parts->checkTimer.start();
}

void GraphOutputs::pauseRecord(Done done)
{
    AutoLogger trace("GraphOutputs::pauseRecord");
    m_parts->recordWorker.post([&recording = m_parts->recording] { return recording.setPaused(true); }, done);
}

void GraphOutputs::resumeRecord(Done done)
{
    AutoLogger trace("GraphOutputs::resumeRecord");
    m_parts->recordWorker.post([&recording = m_parts->recording] { return recording.setPaused(false); },
                               done);
}

void GraphOutputs::stopRecord(Done done)
{
    AutoLogger trace("GraphOutputs::stopRecord");
    m_parts->recordWorker.post([&recording = m_parts->recording] { return recording.stop(); }, done);
}

bool GraphOutputs::isRecording() const
{
    return m_parts->recording.isRecording();
}

bool GraphOutputs::isRecordPausing() const
{
    return m_parts->recording.isPaused();
}

void GraphOutputs::startMultiStream(const QList<StreamTargetInfo>& targets, const StreamSettings& settings,
                                    Started started)
{
    AutoLogger trace("GraphOutputs::startMultiStream");
    m_parts->streamWorker.post([&streams = m_parts->streams, graph = m_parts->graph, targets,
                                settings] { return streams.start(graph, targets, settings); },
                               started);
    if (!m_parts->checkTimer.isActive()) m_parts->checkTimer.start();
}

void GraphOutputs::stopMultiStream(Done done)
{
    AutoLogger trace("GraphOutputs::stopMultiStream");
    m_parts->streamWorker.post([&streams = m_parts->streams] { return streams.stop(); }, done);
}

bool GraphOutputs::isMultiStreaming() const
{
    return !streamTargets().isEmpty();
}

QList<StreamTargetInfo> GraphOutputs::streamTargets() const
{
    return m_parts->streams.targets();
}

// Runs twice a second while there are outputs. It skips a worker that is busy: a check must not queue up
// behind a stop, whose callback expects isIdle().
void GraphOutputs::checkOutputs()
{
    Parts& parts = *m_parts;
    if (isIdle()) parts.checkTimer.stop();
    parts.lagCheckDue = !parts.lagCheckDue;
    const auto report = [this](bool lags) {
        if (lags) reportLag();
    };
    if (isRecording() && parts.recordWorker.isIdle() && parts.lagCheckDue)
        parts.recordWorker.post([&recording = parts.recording] { return recording.checkLag(); }, report);
    if (isMultiStreaming() && parts.streamWorker.isIdle())
        parts.streamWorker.post(
            [&streams = parts.streams, checkLag = parts.lagCheckDue] {
                streams.pollStatus();
                return checkLag && streams.checkLag();
            },
            report);
}

void GraphOutputs::reportLag()
{
    // Shared by all graphs: one overloaded computer gives one warning.
    static QDeadlineTimer quietUntil;
    if (!quietUntil.hasExpired()) return;
    quietUntil.setRemainingTime(3s);
    emit emitEncoderFpsTooLow();
}
