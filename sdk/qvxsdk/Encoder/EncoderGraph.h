// The pipeline of one encoder, shared by any number of recordings and streams:
//
//     proxysrc ! convert, scale ! appsink -> VideoLine -> appsrc ! encoder ! parser ! appsink -> outputs
//     proxysrc ! convert        ! appsink -> AudioLine -> appsrc ! encoder ! parser ! appsink -> outputs
//
//     EncoderGraph encoder(name, param, false);
//     encoder.setInput(input);
//     encoder.createPipeline();  encoder.setInputProxySinks(video, audio);
//     encoder.followClock(graph);  encoder.runPipeline();
//     encoder.addOutput(output);                  // at any time; it starts with a key frame
//
// EOS from the proxysinks drains the encoder and ends its outputs.
// Life-cycle operations and setPaused must not overlap; the others may be called from any thread.
#pragma once
#include "platform/tasks/queue.h"
#include "qvxsdk/Encoder/EncodedOutput.h"
#include "qvxsdk/Encoder/InputLines.h"
#include "qvxsdk/Pipeline/BasePipeline.h"
#include <memory>
#include <optional>
#include <qvxsdk/Encoder/QvxEncoderParam.h>
#include <qvxsdk/QvxFormat.h>
#include <qvxsdk/QvxResolution.h>
#include <qvxsdk/QvxResult.h>
#include <vector>

namespace QVXSDK {
class Chain;
}

namespace QVXSDK::Encoder {

class EncoderGraph final : public BasePipeline {
public:
    struct Input {
        bool video = false;
        bool audio = false;
        std::string format; // of the raw video, in system memory: "I420"
        QvxResolution size;
        QvxFrameRate rate;
        int channels = 2;     // of the audio
        bool isSteady = true; // else fewer frames may arrive, and those missing do not count as dropped
    };

    EncoderGraph(const std::string& name, const QvxEncoderParam& param, bool tenBit);
    // An idle copy that replaces this one while it drains. It reports the same counters until it runs.
    std::unique_ptr<EncoderGraph> renew() const;
    ~EncoderGraph() override;

    const QvxEncoderParam& getEncoderParam() const { return mParam; }
    void setAdvancedParam(const QvxAdvancedNVENCParam& param); // for the next createPipeline
    void setInput(const Input& input) { mInput = input; }
    bool hasVideo() const { return mInput.video; }
    bool hasAudio() const { return mInput.audio; }
    void setInputProxySinks(GstElement* video, GstElement* audio); // once created; either may be null

    void addOutput(const std::shared_ptr<EncodedOutput>& output);
    void removeOutput(const std::shared_ptr<EncodedOutput>& output);
    // Lets these outputs end at the current running time, which it returns, and waits until the input has
    // reached it. Takes about 50 ms, or as long as the latency of a mixer or camera, so avoid holding a
    // contended lock.
    GstClockTime catchUp(const std::vector<std::shared_ptr<EncodedOutput>>& ending);
    // Makes the output end with the last frame and audio before `moment`, a result of catchUp(), even if the
    // input has stalled.
    // `keepsRunning`: the encoder has other outputs.
    void endOutput(EncodedOutput& output, GstClockTime moment, bool keepsRunning);

    void setPaused(bool paused); // for all outputs
    bool isPaused() const { return mPaused; }
    void getStats(QvxEncoderStats& stats) const;
    bool hasFailed() const { return mFailed; } // its outputs have ended; it must be replaced

private:
    QvxResult implementPipeline() override;
    QvxResult postrunPipeline() override;
    QvxResult predestroyPipeline() override;
    QvxResult postdestroyPipeline() override;
    void onBusMessage(GstMessage* message) override;

    QvxResult createVideoBranch();
    QvxResult createAudioBranch();
    void addScaler(Chain& chain) const;
    QvxResult finishBranch(Chain& chain, GstElement* encoder, QvxMediaCodec codec, const std::string& fields,
                           Stream stream);
    void deliver(Stream stream, GstSample* sample);
    void endWhilePaused(EncodedOutput& output);
    GstClockTime requestKeyFrame(GstClockTime from); // returns its earliest time; needs mLock
    void onFrame(GstClockTime time);                 // a frame is about to be encoded
    void fillStalledInput();
    void failOutputsOnError();
    GstClockTime getRunningTime() const;
    std::vector<std::shared_ptr<EncodedOutput>> outputs() const;

    const QvxEncoderParam mParam;
    const bool mTenBit;
    std::optional<QvxAdvancedNVENCParam> mAdvanced;
    bool mPaused = false; // can be set before the pipeline runs
    std::atomic<bool> mFailed = false;
    Input mInput;
    std::shared_ptr<Counters> mCounters = std::make_shared<Counters>();
    std::unique_ptr<PauseCuts> mCuts; // these three exist while the pipeline does
    std::unique_ptr<VideoLine> mVideoLine;
    std::unique_ptr<InputLine> mAudioLine;

    GstElement* mVideoInput = nullptr;
    GstElement* mAudioInput = nullptr;
    GstElement* mVideoEncoder = nullptr;
    GstClockTime mAudioDelay = 0;

    mutable std::mutex mLock; // guards what follows
    std::vector<std::shared_ptr<EncodedOutput>> mOutputs;
    GstClockTime mKeyFrame = GST_CLOCK_TIME_NONE; // requested and not yet delivered
    bool mKeyFrameEntered = false;                // the request has reached the encoder
    GstClockTimeDiff mDelivered = 0;              // the time of the last frame from the encoder

    std::optional<vc::tasks::Queue> mStallTimer; // while the pipeline runs
};

} // namespace QVXSDK::Encoder
