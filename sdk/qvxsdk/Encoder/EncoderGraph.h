// The pipeline behind one encoder of a graph, which any number of recordings and streams share:
//
//     proxysrc ! convert, scale ! appsink -> VideoLine -> appsrc ! encoder ! parser ! appsink -> outputs
//     proxysrc ! convert        ! appsink -> SoundLine -> appsrc ! encoder ! parser ! appsink -> outputs
//
//     EncoderGraph encoder(name, param, false);
//     encoder.setInput(input);
//     encoder.createPipeline();  encoder.setInputProxySinks(video, audio);
//     encoder.followClock(graph);  encoder.runPipeline();
//     encoder.addOutput(output);                  // at any time; it begins with a key frame
//
// It ends when its proxysinks pass the end of the stream on: what the encoder still holds comes out first.
// The life-cycle operations follow each other; the others may be called from any thread.
#pragma once
#include "qvxsdk/Encoder/EncodedOutput.h"
#include "qvxsdk/Encoder/InputLines.h"
#include "qvxsdk/Pipeline/BasePipeline.h"
#include <memory>
#include <optional>
#include <qvxsdk/Encoder/QvxEncoderParam.h>
#include <qvxsdk/QvxFormat.h>
#include <qvxsdk/QvxResolution.h>
#include <thread>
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
        std::string format; // of the picture, in ordinary memory: "I420"
        QvxResolution size;
        QvxFrameRate rate;
    };

    EncoderGraph(const std::string& name, const QvxEncoderParam& param, bool tenBit);
    // The same encoder once more, while the one before finishes what it has. They count together.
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
    // Waits until what the graph has shown up to now is here, and answers that moment. Takes some 50 ms, so
    // no lock should be held that others want.
    GstClockTime catchUp();
    // The output ends by itself with the last picture and sound before `moment`, which must have been caught
    // up with. `goesOn`: the encoder has other outputs.
    void endOutput(EncodedOutput& output, GstClockTime moment, bool goesOn);

    void setPaused(bool paused); // for all outputs
    bool isPaused() const { return mPaused; }
    void getStats(QvxEncoderStats& stats) const;
    bool hasFailed() const { return mFailed; } // its outputs have ended; only a new one helps

private:
    int implementPipeline() override;
    int postrunPipeline() override;
    int predestroyPipeline() override;
    int postdestroyPipeline() override;
    void onBusMessage(GstMessage* message) override;

    int createVideoBranch();
    int createAudioBranch();
    void addScaler(Chain& chain) const;
    int finishBranch(Chain& chain, GstElement* encoder, QvxMediaCodec codec, const std::string& fields,
                     Stream stream);
    void deliver(Stream stream, GstSample* sample);
    GstClockTime requestKeyFrame(GstClockTime from); // answers when it comes; with mLock
    void onPicture(GstClockTime time);               // is about to be encoded
    void watch();
    GstClockTime getRunningTime() const;
    std::vector<std::shared_ptr<EncodedOutput>> outputs() const;

    const QvxEncoderParam mParam;
    const bool mTenBit;
    std::optional<QvxAdvancedNVENCParam> mAdvanced;
    bool mPaused = false; // maybe before it runs
    std::atomic<bool> mFailed = false;
    Input mInput;
    std::shared_ptr<Counters> mCounters = std::make_shared<Counters>();
    std::unique_ptr<PauseCuts> mCuts; // these three exist while the pipeline does
    std::unique_ptr<InputLine> mVideoLine;
    std::unique_ptr<InputLine> mAudioLine;

    GstElement* mVideoInput = nullptr;
    GstElement* mAudioInput = nullptr;
    GstElement* mVideoEncoder = nullptr;
    GstClockTime mAudioDelay = 0;

    mutable std::mutex mLock; // guards what follows; held for a look at it only
    std::vector<std::shared_ptr<EncodedOutput>> mOutputs;
    GstClockTime mKeyFrame = GST_CLOCK_TIME_NONE; // that was asked for and has not come out yet
    bool mKeyFrameEntered = false;
    std::condition_variable mStopped;
    bool mStop = false;
    std::thread mWatcher;
};

} // namespace QVXSDK::Encoder
