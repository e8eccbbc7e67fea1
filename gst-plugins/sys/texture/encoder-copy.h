// The YUV copies that a mixer makes of its frames for an encoder, while their rows are in the cache.
//
// Every mixed frame tells the converters behind it, in whichever pipeline, how to ask for such copies. A
// d3d11colorconvert that turns them into YUV does so, and from then on finds its result attached to the
// frame. Soon after it has stopped, so do the copies.
#pragma once
#include "yuv-frame.h"

namespace vc::elements {

// For the converter: returns the copy of a mixed frame in this format. Otherwise asks the mixer for copies of
// later frames, and returns null.
GstPtr<GstBuffer> takeEncoderCopy(GstBuffer* mixed, const GstVideoInfo& info);

// For the mixer, one for each output. Mixing thread only.
class EncoderCopies {
public:
    // Prepares a copy of the next frame, if one was asked for. Pass the result to texture::Mixer::mix.
    const texture::YuvCopy* begin(const GstVideoInfo& mixed);
    // Attaches the filled copy, if any, to the mixed frame.
    void end(GstBuffer* mixed);
    // Frees the memory that waits for the next copies.
    void pause() { pool_.reset(); }

    class Demand;

private:
    const std::shared_ptr<Demand> demand_ = createDemand();
    static std::shared_ptr<Demand> createDemand();

    GstVideoInfo info_{};
    std::unique_ptr<const FramePool> pool_;
    GstPtr<GstBuffer> copy_;
    GstVideoFrame frame_{};
    texture::YuvCopy target_{};
};

} // namespace vc::elements
