// The conversions of yuv.h for some rows, on the calling thread. Inside the library only.
#pragma once
#include "platform/texture/kernels/yuv.h"
#include "platform/texture/texture.h"

namespace vc::texture {

YuvFactors factorsOf(const YuvColours& colours);

// `first` is even if pairs of rows share their chroma.
void toYuvRows(const Picture& bgra, const YuvFactors& factors, const Yuv& out, int first, int end);

} // namespace vc::texture
