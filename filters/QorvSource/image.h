// BGRA images, and their conversion to a client's format.
#pragma once
#include "format.h"
#include "platform/texture/texture.h"

namespace vc::virtualcamera {

struct Image {
    Size size{0, 0};
    std::vector<uint32_t> pixels;

    void resize(Size to, uint32_t colour = 0xff000000)
    {
        size = to;
        pixels.resize(size_t(to.width) * to.height, colour);
    }
    texture::Picture view()
    {
        return {reinterpret_cast<uint8_t*>(pixels.data()), size.width * 4, size.width, size.height};
    }
};

// YUV is Rec. 601 in every size, as most programs read a webcam's video without looking at what its format
// announces. `from` has the format's size, and `to` has room for format.frameBytes().
VC_API void convert(const texture::Picture& from, const Format& format, uint8_t* to);

// What clients see while there is no video: the picture in the program folder that has the orientation of
// `size`, or a plain frame when that cannot be read.
VC_API Image placeholder(Size size);

} // namespace vc::virtualcamera
