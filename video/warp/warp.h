// Resamples a frame through a projective matrix, with bilinear filtering. Runs on all threads; has no state.
//
//     video::warp(in, out, {1920, 1080, {1, 0.1, 0, 0, 1, 0, 0, 0, 1}});
#pragma once
#include "platform/api.h"
#include "video/frame.h"
#include "video/kernelset.h"

namespace vc::video {

struct Perspective {
    double width = 0, height = 0; // the units of the matrix: both frames count as having this size
    double matrix[9] = {}; // row by row; maps a point of the output to the point of the input shown there
};

// Points outside the input become transparent black. Both frames have the same format.
VC_API void warp(const Frame& in, const Frame& out, const Perspective& perspective,
                 KernelSet set = bestKernelSet());

// Stretches `in` over the whole of `out`.
inline void stretch(const Frame& in, const Frame& out)
{
    warp(in, out, {1, 1, {1, 0, 0, 0, 1, 0, 0, 0, 1}});
}

} // namespace vc::video
