// The layout of a frame in the video channel: planes follow each other, rows run from the top, and nothing is
// padded except that YUV sizes are rounded up to whole chroma samples.
#pragma once
#include "platform/channel/stream.h"

namespace vc::virtualcamera {

struct FrameLayout {
    size_t stride = 0; // of both planes
    size_t rows[2] = {};

    // Empty for an unknown format or an implausible size.
    static FrameLayout of(const SharedMemoryVideoHeader& header)
    {
        constexpr int largest = 16384;
        if (header.width < 1 || header.width > largest || header.height < 1 || header.height > largest)
            return {};
        const size_t width = header.width, height = header.height, evenWidth = width + width % 2;
        switch (header.format) {
        case SharedVideoFormat::BGRA:
            return {width * 4, {height, 0}};
        case SharedVideoFormat::YUY2:
            return {evenWidth * 2, {height, 0}};
        case SharedVideoFormat::NV12:
            return {evenWidth, {height, (height + 1) / 2}};
        default:
            return {};
        }
    }

    size_t size() const { return stride * (rows[0] + rows[1]); }
};

} // namespace vc::virtualcamera
