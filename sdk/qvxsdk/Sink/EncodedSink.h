// The common interface of recordings and streams: a consumer of one encoder's video and audio.
//
//     RecordSink sink(name, param, true, true, report);
//     if (sink.start() == SUCCESS) encoder.addOutput(sink.getOutput());
#pragma once
#include "qvxsdk/Encoder/EncodedOutput.h"
#include <memory>
#include <qvxsdk/QvxResult.h>

namespace QVXSDK::Sink {

class EncodedSink {
public:
    using Output = Encoder::EncodedOutput;

    virtual ~EncodedSink() = default;
    // Returns at once. Failures of the file or the server are reported later.
    virtual QvxResult start() = 0;
    const std::shared_ptr<Output>& getOutput() const { return mOutput; }

protected:
    EncodedSink(bool video, bool audio, GstClockTime maxQueued)
        : mOutput(std::make_shared<Output>(video, audio, maxQueued))
    {
    }

private:
    const std::shared_ptr<Output> mOutput;
};

// Links each existing source to a request pad of the muxer.
[[nodiscard]] inline bool linkToMuxer(const EncodedSink::Output::Sources& sources, GstElement* muxer,
                                      const char* videoPad, const char* audioPad)
{
    return (!sources.video || gst_element_link_pads(sources.video, "src", muxer, videoPad)) &&
           (!sources.audio || gst_element_link_pads(sources.audio, "src", muxer, audioPad));
}

} // namespace QVXSDK::Sink
