// One connection to an RTMP or RTMPS server. It starts connecting when its pipeline runs, and it is never
// reused: after a failure StreamSink creates a new one.
//
//     appsrc (video, padded) ! flvmux ! rtmp2sink
//     appsrc (audio)         !
//
// ExtendedVideoTags lets the muxer carry HEVC and AV1.
#pragma once
#include "qvxsdk/Encoder/EncodedOutput.h"
#include "qvxsdk/Pipeline/BasePipeline.h"
#include "qvxsdk/Sink/BitratePadding.h"
#include "qvxsdk/Sink/ExtendedVideoTags.h"
#include <optional>
#include <qvxsdk/QvxResult.h>

namespace QVXSDK::Sink {

class RtmpConnection final : public BasePipeline {
public:
    struct Target {
        std::string server;
        std::string key;          // a secret: never logged
        QvxMediaCodec videoCodec; // H.264, HEVC or AV1
        int videoKbits;
    };

    RtmpConnection(const std::string& name, const Target& target, const Encoder::EncodedOutput& output);
    ~RtmpConnection() override;

    static bool isAvailable(); // whether its elements are installed
    const Encoder::EncodedOutput::Sources& getSources() const { return mSources; }
    // Bytes handed to the network; 0 until the server has accepted the stream.
    std::uint64_t getSentBytes() const;
    std::string getError() const; // empty unless the connection has failed

private:
    QvxResult implementPipeline() override;
    void onBusMessage(GstMessage* message) override;
    void addPadding(GstElement* videoSource);

    std::string mServer; // with the application's name, if it has one
    std::string mKey;
    const Encoder::EncodedOutput& mOutput;
    Encoder::EncodedOutput::Sources mSources;
    GstElement* mRtmpSink = nullptr;
    BitratePadding mPadding; // used by the video streaming thread
    std::optional<ExtendedVideoTags> mExtendedTags;

    mutable std::mutex mErrorLock;
    std::string mError;
};

} // namespace QVXSDK::Sink
