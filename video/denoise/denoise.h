// Noise reduction over time and within one frame. Both run on all threads. Input and output have the same
// size and format, and do not overlap.
#pragma once
#include "platform/api.h"
#include "video/denoise/kernels/jobs.h"
#include <deque>
#include <memory>

namespace vc::video {

// A mean over similar pixels nearby, then a luma step towards the four neighbours, then sharpening along
// edges. Alpha is kept.
VC_API void denoise(const Frame& in, const Frame& out, const SpatialSettings& settings,
                    KernelSet set = bestKernelSet());

// Replaces each pixel by its weighted mean over those of the last eight frames in which it was nearly the
// same. The output is opaque. One object serves one stream, on one thread at a time.
class TemporalDenoiser {
public:
    // `owner` keeps the pixels of `in` alive and unchanged; it is held for eight more frames.
    VC_API void process(const Frame& in, std::shared_ptr<const void> owner, const Frame& out,
                        KernelSet set = bestKernelSet());
    void reset() { history_.clear(); }

private:
    struct Entry {
        Frame frame;
        std::shared_ptr<const void> owner;
    };
    void adaptHistory(const Frame& in);

    std::deque<Entry> history_; // the most recent first
};

} // namespace vc::video
