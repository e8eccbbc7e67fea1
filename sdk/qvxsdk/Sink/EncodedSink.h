// What recordings and streams have in common: a pipeline of their own that takes encoded picture and sound.
//
//     RecordSink sink(name, param, true, true, report);
//     sink.createPipeline();  sink.runPipeline();
//     encoder.addOutput(sink.getOutput());
//     …
//     encoder.endOutput(*sink.getOutput());          // or the encoder itself ends
//     sink.waitForEnd(limit);  sink.destroyPipeline();
#pragma once
#include "qvxsdk/Encoder/EncodedOutput.h"
#include "qvxsdk/Pipeline/BasePipeline.h"
#include <chrono>
#include <memory>

namespace QVXSDK {
class Chain;
}

namespace QVXSDK::Sink {

class EncodedSink : public BasePipeline {
public:
    using Output = Encoder::EncodedOutput;

    const std::shared_ptr<Output>& getOutput() const { return mOutput; } // null until created
    // Until all that was sent is written. False when that takes too long, or the sink has failed.
    bool waitForEnd(std::chrono::milliseconds limit);

protected:
    EncodedSink(const std::string& name, bool video, bool audio, GstClockTime maxWaiting)
        : BasePipeline(name, false, false), mHasVideo(video), mHasAudio(audio), mMaxWaiting(maxWaiting)
    {
    }
    int implementPipeline() final;
    int predestroyPipeline() final;
    void onBusMessage(GstMessage* message) final;
    // Puts the elements behind the sources, one or both of which exist; false when something is missing.
    virtual bool addElements(GstElement* video, GstElement* audio) = 0;
    virtual void onFailed(const GError* error) = 0; // once, on the SDK thread; nothing is written any more
    virtual void onEncoderEvent(Output::Event event) {}

    // Links a source to a new pad of a muxer.
    static bool linkToMuxer(GstElement* source, GstElement* muxer, const char* pad);

private:
    const bool mHasVideo;
    const bool mHasAudio;
    const GstClockTime mMaxWaiting;
    std::shared_ptr<Output> mOutput;

    std::mutex mLock;
    std::condition_variable mChanged;
    bool mEnded = false;
    bool mFailed = false;
};

} // namespace QVXSDK::Sink
