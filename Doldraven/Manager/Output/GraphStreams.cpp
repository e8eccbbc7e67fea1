#include "Doldraven/Manager/Output/GraphStreams.h"
#include "Doldraven/Util/Settings/StreamTargetStore.h"
#include "ui/AutoLogger.h"

using namespace QVXSDK;

namespace {

constexpr int toleratedUnhealthyPolls = 3;
// Until a stream was live, it has 8 s: the system waits 5 s for a name server that is silent, as a VPN leaves
// one behind.
constexpr int pollsToConnect = 12;
constexpr int restartPauseMs = 3000;

OutputResult of(const StreamTargetInfo& target, OutputResult result)
{
    result.target = cdnName(target.nType);
    if (!target.strChannel.isEmpty()) result.target += '(' + target.strChannel + ')';
    return result;
}

} // namespace

OutputResult GraphStreams::start(Graph::QvxGraph* graph, const QList<StreamTargetInfo>& targets,
                                 const StreamSettings& settings)
{
    if (!graph) return {OutputResult::NoGraph, OutputResult::unknownError};
    if (!m_streams.empty()) return {OutputResult::AlreadyRunning, OutputResult::unknownError};

    // All encoders first: a target that cannot be encoded must not put the others on air for a moment.
    const SupportedEncoders supported = SupportedEncoders::query();
    std::vector<Stream> streams;
    for (const StreamTargetInfo& target : targets) {
        if (!target.hasAddress()) continue;
        streams.push_back({.target = target,
                           .encoder = std::make_unique<GraphEncoder>(*graph),
                           .unhealthyPolls = -pollsToConnect});
        const OutputResult result =
            streams.back().encoder->create(planStreamEncoder(supported, target, settings));
        if (!result.ok()) return of(target, result);
    }
    if (streams.empty()) {
        UI_LOG(Error) << "No stream target has a server URL and a key";
        return {INVALID_PARAMETER, OutputResult::createStreamError};
    }

    m_graph = graph;
    m_streams = std::move(streams);
    for (Stream& stream : m_streams) {
        const OutputResult result = connectStream(stream);
        if (result.ok()) continue;
        const StreamTargetInfo target = stream.target;
        stop();
        return of(target, result);
    }
    publishTargets();
    return {};
}

OutputResult GraphStreams::connectStream(Stream& stream)
{
    Sink::QvxRTMPStreamParam address;
    address.mServer.setString(serverUrlIn(stream.target.strServerUrl).toUtf8().constData());
    address.mPath.setString(streamKeyIn(stream.target.strKey).toUtf8().constData());

    int id = -1;
    const int result = m_graph->addStream(address, stream.encoder->id(), id);
    if (result != SUCCESS) {
        UI_LOG(Error) << "addStream fail, result =" << result;
        return {result, OutputResult::createStreamError};
    }
    stream.id = id;
    return {};
}

bool GraphStreams::stop()
{
    bool ok = true;
    for (const Stream& stream : m_streams) {
        if (stream.id < 0) continue;
        if (const int result = m_graph->removeStream(stream.id)) {
            UI_LOG(Error) << "removeStream fail, result =" << result;
            ok = false;
        }
    }
    m_streams.clear();
    m_graph = nullptr;
    publishTargets();
    return ok;
}

void GraphStreams::pollStatus()
{
    for (Stream& stream : m_streams) pollStatus(stream);
    publishTargets();
}

void GraphStreams::pollStatus(Stream& stream)
{
    StreamTargetInfo& target = stream.target;
    Sink::QvxStreamStatus status;
    const int result = stream.id < 0 ? UNKNOWN_STREAM_ID : m_graph->getStreamStatus(stream.id, status);
    const bool refused = status.mState == Sink::STREAM_STATE_REFUSED;
    const bool encoderFailed = stream.id < 0 || status.mState == Sink::STREAM_STATE_ENCODER_FAILED;
    const bool healthy = result == SUCCESS && (status.mState == Sink::STREAM_STATE_PUBLISHING ||
                                               status.mState == Sink::STREAM_STATE_DROPPING);
    if (healthy) {
        if (target.nStatus == StreamTargetInfo::Failed) UI_LOG(Info) << "Stream" << stream.id << "is back";
        stream.unhealthyPolls = 0;
        target.nStatus = StreamTargetInfo::Ok;
        target.cause = StreamTargetInfo::Cause::Unknown;
        target.dCurrentRate = double(status.mSentBitrate);
    } else if (target.nStatus != StreamTargetInfo::Failed) { // which it stays until it is live
        const bool tolerated = ++stream.unhealthyPolls <= toleratedUnhealthyPolls && result == SUCCESS &&
                               !refused && !encoderFailed;
        target.nStatus = tolerated ? StreamTargetInfo::Unstable : StreamTargetInfo::Failed;
        if (!tolerated) {
            UI_LOG(Error) << "Stream" << stream.id << "is interrupted, result =" << result
                          << "state =" << status.mState;
            target.dCurrentRate = 0;
        }
    }
    if (refused) target.cause = StreamTargetInfo::Cause::Refused;
    if (encoderFailed) restart(stream);
}

// The SDK replaces a failed encoder when a stream is added to it.
void GraphStreams::restart(Stream& stream)
{
    stream.target.cause = StreamTargetInfo::Cause::Encoder;
    if (!stream.restartPause.hasExpired()) return;
    stream.restartPause.setRemainingTime(restartPauseMs);
    UI_LOG(Warning) << "Restarting stream" << stream.id << "with a new encoder";
    if (const int id = std::exchange(stream.id, -1); id >= 0)
        if (const int result = m_graph->removeStream(id))
            UI_LOG(Error) << "removeStream fail, result =" << result;
    std::ignore = connectStream(stream); // tried again after the pause
}

bool GraphStreams::checkLag()
{
    bool lags = false;
    for (const Stream& stream : m_streams) lags |= stream.encoder->checkLag();
    return lags;
}

void GraphStreams::publishTargets()
{
    QList<StreamTargetInfo> targets;
    for (const Stream& stream : m_streams) targets.append(stream.target);
    const std::lock_guard lock(m_mutex);
    m_published = std::move(targets);
}

QList<StreamTargetInfo> GraphStreams::targets() const
{
    const std::lock_guard lock(m_mutex);
    return m_published;
}
