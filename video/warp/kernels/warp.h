#pragma once
#include "video/frame.h"
#include "video/kernelset.h"

namespace vc::video {

struct WarpJob {
    Frame in, out;
    float matrix[9] = {}; // from pixels of the output to pixels of the input
};

VC_DECLARE_KERNEL(void warpRows(const WarpJob& job, int first, int end))

} // namespace vc::video
