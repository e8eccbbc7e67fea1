// The inputs of the mixer's row kernels, in plain types: the file is compiled for two instruction sets, which
// would otherwise share inline functions from library headers.
#pragma once
#include "platform/texture/kernels/yuv.h"
#include <cstdint>

namespace vc::texture {

struct MixYuv {
    YuvFactors factors;
    YuvRow samples; // of the frame's first row, at the first column of the crop
    long lumaStride, chromaStride;
    int top; // of the crop
    bool halfHeight;
};

// The source pixels that make up each pixel of a scaled row or column: the first one, and the weights (of
// 256) of the next two, all in pixels of the source that was halved so many times.
struct MixAxis {
    const int32_t* first; // null when the mapping is one to one
    const int32_t* second;
    const int32_t* third; // null when all are 0
    int halvings;
};

struct MixLayer {
    const MixYuv* yuv;   // in place of `data`, only for BGRA and with `alpha` ignored
    const uint8_t* data; // the first row of the source, already rotated
    long stride;
    int width, height;                         // of the source
    int left, right;                           // columns of the output that it covers
    int top, bottom;                           // rows of the output that it covers
    MixAxis across, down;                      // for each of these columns and rows
    int first;                                 // source column of `left` when it is one to one
    int opacity;                               // of 256
    enum { straight, premultiplied, ignored }; // texture::Alpha
    int alpha;
};

constexpr int scratchRows = 6; // of each thread

struct MixJob {
    uint8_t* data;
    long stride;
    int width;
    uint32_t colour;        // of the background, packed as the output is
    const uint8_t* picture; // or an image of the output's size
    long pictureStride;
    const MixLayer* layers;
    int count;
    long scratchRow; // bytes per scratch row
};

#define VC_MIX_KERNELS(set)                                                                                  \
    namespace set {                                                                                          \
    void mixBgra(const MixJob& job, int first, int end, uint8_t* scratch);                                   \
    void mixRgb10(const MixJob& job, int first, int end, uint8_t* scratch);                                  \
    void transpose(const uint32_t* in, long inStride, uint32_t* out, int width, int first, int end);         \
    void bgraToRgb10(const uint32_t* in, uint32_t* out, int count);                                          \
    void rgb10ToBgra(const uint32_t* in, uint32_t* out, int count);                                          \
    }
VC_MIX_KERNELS(v3)
VC_MIX_KERNELS(baseline)

} // namespace vc::texture
