// Renders a text to premultiplied BGRA on a transparent background.
#pragma once
#include <cstdint>
#include <qvxsdk/Source/QvxTextParam.h>
#include <vector>

namespace QVXSDK::Source {

// The largest size that a mixer accepts.
constexpr int maxTextSide = 16384;
inline bool canDraw(const QvxResolution& size)
{
    return size.mWidth > 0 && size.mHeight > 0 && size.mWidth <= maxTextSide && size.mHeight <= maxTextSide;
}

// `pixels` has room for text.mSize, which must be a drawable size. `hdr` selects the colours of an HDR mix.
void drawText(const QvxTextParam& text, std::uint8_t* pixels, bool hdr = false);

} // namespace QVXSDK::Source
