#pragma once
#include "video/frame.h"
#include "video/kernelset.h"

namespace vc::video {

struct UpscaleJob {
    struct Filter {
        int taps;
        const int* first;
        const float* weights;
    };
    Frame in, out;
    Filter across, down;
    float sharpening;
    long rowLength; // floats in a scratch row: four per input pixel, a pixel on each side, in whole vectors
};

// `scratch` has room for down.taps + 4 rows.
VC_DECLARE_KERNEL(void upscaleRows(const UpscaleJob& job, int first, int end, float* scratch))

} // namespace vc::video
