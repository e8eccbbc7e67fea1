#include "qvxsdk/Sink/StreamSink.h"
#include "qvxsdk/Log/Logger.h"
#include "qvxsdk/Pipeline/Chain.h"
#include <qvxsdk/QvxResult.h>

namespace QVXSDK::Sink {
namespace {

const char logTag[] = "StreamSink";
constexpr GstClockTime maxWaiting = 5 * GST_SECOND;
constexpr gint64 shortestMeasure = G_USEC_PER_SEC / 2;

} // namespace

StreamSink::StreamSink(const std::string& name, const QvxRTMPStreamParam& param, bool video, bool audio)
    : EncodedSink(name, video, audio, maxWaiting),
      mLocation(std::string(param.mServer.getString()) + "/" + param.mPath.getString())
{
    setSecret(param.mPath.getString());
}

bool StreamSink::addElements(GstElement* video, GstElement* audio)
{
    Chain chain(getPipeline());
    GstElement* const mux = chain.add("flvmux");
    mServer = chain.add("rtmp2sink");
    if (!chain.isComplete()) return false;
    g_object_set(mux, "streamable", TRUE, "encoder", "Quorvane", "metadatacreator", "Quorvane", nullptr);
    g_object_set(mServer, "location", mLocation.c_str(), "sync", FALSE, "async", FALSE, "enable-last-sample",
                 FALSE, nullptr);
    return linkToMuxer(video, mux, "video") && linkToMuxer(audio, mux, "audio");
}

int StreamSink::getStreamStatus(QvxStreamStatus& status)
{
    if (getState() != Running) {
        QVX_LOG(WARNING, "Pipeline is not running");
        return NOT_READY;
    }
    GstStructure* stats = nullptr;
    g_object_get(mServer, "stats", &stats, nullptr);
    guint64 bytes = 0;
    if (stats) {
        gst_structure_get_uint64(stats, "out-bytes-total", &bytes);
        gst_structure_free(stats);
    }
    const gint64 now = g_get_monotonic_time();
    if (now - mLastAsked >= shortestMeasure) {
        mBitrate = mLastAsked && bytes > mLastBytes
                       ? (bytes - mLastBytes) * 8 * G_USEC_PER_SEC / (now - mLastAsked)
                       : 0;
        mLastAsked = now;
        mLastBytes = bytes;
    }
    status.mSentBitrate = mBitrate;
    if (mBroken || !bytes)
        status.mState = STREAM_STATE_OTHER;
    else
        status.mState = getOutput()->isDropping() ? STREAM_STATE_DROPPING : STREAM_STATE_PUBLISHING;
    return SUCCESS;
}

} // namespace QVXSDK::Sink
