// Smooths and brightens skin. One object per stream: it keeps scratch memory. Works on all threads.
#pragma once
#include "video/frame.h"
#include "video/kernelset.h"
#include <vector>

namespace vc::video {

class SkinFilter {
public:
    // Two different frames of the same size and format. Both levels run from 0 (off) to 100.
    void apply(const Frame& in, const Frame& out, int soften, int brighten, KernelSet set = bestKernelSet());

private:
    std::vector<int16_t> planes_;
};

} // namespace vc::video
