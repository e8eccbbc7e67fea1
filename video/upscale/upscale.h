// Scales frames with a three-lobed Lanczos filter after sharpening them. The sharpening never takes a value
// beyond those of its four neighbours, so it steepens edges without halos and leaves isolated noise alone.
// Runs on all threads. One object serves one stream, on one thread at a time.
#pragma once
#include "platform/api.h"
#include "video/frame.h"
#include "video/kernelset.h"
#include <vector>

namespace vc::video {

class Upscaler {
public:
    // Both frames have the same format. `quality` sets the sharpening, from 1 (light) to 4; more counts as 4.
    VC_API void scale(const Frame& in, const Frame& out, unsigned quality, KernelSet set = bestKernelSet());

private:
    // The filter for one direction: for each output position, the first of `taps` inputs and their weights.
    struct Axis {
        int from = 0, to = 0, taps = 0;
        std::vector<int> first;
        std::vector<float> weights;
        void prepare(int inputs, int outputs);
    };
    Axis across_, down_;
};

} // namespace vc::video
