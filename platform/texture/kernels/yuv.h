// The row loops of yuv.cpp; see mix.h for why they have plain types only.
#pragma once
#include <cstdint>

namespace vc::texture {

// Fixed-point factors with 15 fractional bits; yuv.cpp explains their scaling.
struct YuvFactors {
    int16_t lumaOffset;
    int16_t luma, redV, greenU, greenV, blueU; // to RGB
    int16_t y[3], u[3], v[3];                  // from blue, green, red
};

struct YuvRow {
    uint8_t *luma, *u, *v;
    int lumaStep, chromaStep;
};

#define VC_YUV_KERNELS(set)                                                                                  \
    namespace set {                                                                                          \
    void fromYuv(const YuvFactors& factors, const YuvRow& in, uint32_t* out, int width);                     \
    /* Blends two rows, with b weighted share/256. The result has their layout and lies in `store`, where a  \
       may lie already. Four bytes a pixel and 128 more are enough. */                                       \
    YuvRow blendYuv(const YuvRow& a, const YuvRow& b, int share, uint8_t* store, int width);                 \
    /* One or two rows of pixels (the same twice for one), which share their chroma. */                      \
    void toYuv(const YuvFactors& factors, const uint32_t* first, const uint32_t* second, const YuvRow& out,  \
               uint8_t* secondLuma, int width);                                                              \
    }
VC_YUV_KERNELS(v3)
VC_YUV_KERNELS(baseline)

} // namespace vc::texture
