// Sends a stream to an RTMP server. A server that takes nothing any more costs the stream whole groups of
// pictures, and nobody else anything.
#pragma once
#include "qvxsdk/Sink/EncodedSink.h"
#include <atomic>
#include <qvxsdk/Encoder/QvxEncoderParam.h>
#include <qvxsdk/Sink/QvxStreamParam.h>

namespace QVXSDK::Sink {

class StreamSink final : public EncodedSink {
public:
    StreamSink(const std::string& name, const QvxRTMPStreamParam& param, bool video, bool audio);
    ~StreamSink() override { destroyPipeline(); }

    int getStreamStatus(QvxStreamStatus& status); // NOT_READY before it runs

private:
    bool addElements(GstElement* video, GstElement* audio) override;
    void onFailed(const GError* error) override { mBroken = true; }

    const std::string mLocation; // holds the stream key: never logged
    GstElement* mServer = nullptr;
    std::atomic<bool> mBroken = false;
    guint64 mLastBytes = 0;
    gint64 mLastAsked = 0;
    std::int64_t mBitrate = 0;
};

} // namespace QVXSDK::Sink
