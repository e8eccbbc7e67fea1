// Between camera and encoder formats and the BGRA of the mix: 8 bits, chroma at half the width.
//
//   texture::fromYuv(frame, colours, picture);   // on all threads
//
// Chroma is repeated on the way in and averaged on the way out. That is exact for a frame that passes
// through both; anything smoother would blur its colours a little more each time.
#pragma once
#include "platform/texture/texture.h"

namespace vc::texture {

// A non-owning view. `step` is the distance between samples in bytes: 1 planar, 2 interleaved (chroma of
// NV12, luma of YUY2), or 4.
struct Yuv {
    uint8_t *luma, *u, *v;
    int lumaStride, chromaStride;
    int lumaStep, chromaStep;
    int width, height;
    bool halfHeight; // chroma has half the rows, too
};

// The luma weights of red and blue, and whether the range is full (0 to 255) or limited (16 to 235).
struct YuvColours {
    double red = .2126, blue = .0722;
    bool full = false;
    bool operator==(const YuvColours&) const = default;
};

VC_API void fromYuv(const Yuv& in, const YuvColours& colours, const Picture& bgra);
VC_API void toYuv(const Picture& bgra, const YuvColours& colours, const Yuv& out);

} // namespace vc::texture
