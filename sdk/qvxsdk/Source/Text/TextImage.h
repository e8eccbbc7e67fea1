// A text as a picture: BGRA, premultiplied, transparent where nothing is written.
#pragma once
#include <cstdint>
#include <qvxsdk/Source/QvxTextParam.h>
#include <vector>

namespace QVXSDK::Source {

// Larger ones no mixer takes.
constexpr int maxTextSide = 16384;
inline bool canDraw(const QvxResolution& size)
{
    return size.mWidth > 0 && size.mHeight > 0 && size.mWidth <= maxTextSide && size.mHeight <= maxTextSide;
}

// `pixels` has room for text.mSize, which must be one that can be drawn. `hdr`: in the colours of an HDR mix.
void drawText(const QvxTextParam& text, std::uint8_t* pixels, bool hdr = false);

} // namespace QVXSDK::Source
