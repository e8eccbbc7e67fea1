// Between camera and encoder formats and the BGRA of the mix: 8 bits, chroma at half the width.
//
//   texture::fromYuv(frame, colours, picture);   // on all threads
//
// Chroma is repeated on the way in and averaged on the way out. That is exact for a frame that passes
// through both; anything smoother would blur its colours a little more each time.
#pragma once
#include "platform/texture/texture.h"

namespace vc::texture {

VC_API void fromYuv(const Yuv& in, const YuvColours& colours, const Picture& bgra);
VC_API void toYuv(const Picture& bgra, const YuvColours& colours, const Yuv& out);

} // namespace vc::texture
