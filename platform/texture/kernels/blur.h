// The two passes of a separable blur, in plain types like the other row kernels.
#pragma once
#include <cstdint>

namespace vc::texture {

struct BlurJob {
    uint8_t* data; // premultiplied; written by the second pass
    long stride;
    int width, height;
    bool ten;             // rgb10a2
    const float* weights; // of the pixel itself, of the next one on each side, and so on
    int radius;
    float* between; // 4 * width * height: the intermediate result
};

// Rows first to end. `line` has room for 4 * (width + 2 * radius) values.
#define VC_BLUR_KERNELS(set)                                                                                 \
    namespace set {                                                                                          \
    void blurAcross(const BlurJob& job, int first, int end, float* line);                                    \
    void blurDown(const BlurJob& job, int first, int end, float* line);                                      \
    }
VC_BLUR_KERNELS(v3)
VC_BLUR_KERNELS(baseline)

} // namespace vc::texture
