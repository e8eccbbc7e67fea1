#include "Doldraven/Manager/Output/GraphRecording.h"
#include "ui/AutoLogger.h"

using namespace QVXSDK;

OutputResult GraphRecording::start(Graph::QvxGraph* graph, const QString& path,
                                   const RecordSettings& settings)
{
    if (!graph) return {OutputResult::NoGraph, OutputResult::unknownError};
    if (isRecording()) return {OutputResult::AlreadyRunning, OutputResult::unknownError};

    auto encoder = std::make_unique<GraphEncoder>(*graph);
    const OutputResult created = encoder->create(planRecordEncoder(SupportedEncoders::query(), settings));
    if (!created.ok()) return created;

    Sink::QvxRecordParam file;
    file.mFileFormat = settings.audioOnly ? Sink::RECORD_FORMAT_MP3 : Sink::RECORD_FORMAT_MP4;
    file.mOutputPath.setString(path.toStdWString().c_str());
    UI_LOG(Info) << "Recording to" << path;
    m_failed = false;
    int recordId = -1;
    if (const int result = graph->addRecord(file, encoder->id(), recordId)) {
        UI_LOG(Error) << "addRecord fail, result =" << result;
        return {result, OutputResult::createRecordError};
    }
    m_graph = graph;
    if (const int result = graph->setRecordCallback(recordId, &onRecordEvent, this))
        UI_LOG(Error) << "setRecordCallback fail, result =" << result;
    m_encoder = std::move(encoder);
    m_recordId = recordId;
    return {};
}

bool GraphRecording::setPaused(bool paused)
{
    if (!isRecording()) return false;
    if (const int result = paused ? m_graph->pauseRecord(m_recordId) : m_graph->resumeRecord(m_recordId)) {
        UI_LOG(Error) << (paused ? "pauseRecord" : "resumeRecord") << "fail, result =" << result;
        return false;
    }
    m_paused = paused;
    return true;
}

bool GraphRecording::stop()
{
    if (!isRecording()) return true;
    // removeRecord only fails for an unknown id. A failed write arrives as an event before it returns.
    const int result = m_graph->removeRecord(m_recordId);
    if (result != SUCCESS) UI_LOG(Error) << "removeRecord fail, result =" << result;
    m_encoder.reset();
    m_graph = nullptr;
    m_paused = false;
    m_recordId = -1;
    return result == SUCCESS && !m_failed;
}

bool GraphRecording::checkLag()
{
    return m_encoder && m_encoder->checkLag();
}

void GraphRecording::onRecordEvent(int recordId, Graph::QvxRecordEvent event, void* self)
{
    if (event == Graph::RECORD_INPUT_STALLED)
        UI_LOG(Warning) << "An input of recording" << recordId << "has stalled";
    auto& recording = *static_cast<GraphRecording*>(self);
    if (event == Graph::RECORD_DATA_LOST) {
        UI_LOG(Error) << "Parts of recording" << recordId << "are missing";
        recording.m_callbacks.lostData();
    }
    QvxWString path;
    if (event == Graph::RECORD_CONTINUED && recording.m_graph->getRecordPath(recordId, path) == SUCCESS) {
        const QString next = QString::fromWCharArray(path.getString());
        UI_LOG(Info) << "Recording" << recordId << "continues in" << next;
        recording.m_callbacks.continuesIn(next);
    }
    if (event != Graph::RECORD_DISK_FULL && event != Graph::RECORD_FAILED) return;
    UI_LOG(Error) << "Recording" << recordId << "was ended early, event =" << event;
    recording.m_failed = true;
    recording.m_callbacks.aborted(event == Graph::RECORD_DISK_FULL);
}
