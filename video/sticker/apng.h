// Decodes PNG and animated PNG files. Debian's libpng ignores animation chunks, so each frame is wrapped into
// a PNG file of its own, decoded, and composed here.
#pragma once
#include <cstdint>
#include <span>
#include <vector>

namespace vc::video {

struct Animation {
    struct Image {
        std::vector<uint32_t> pixels; // the whole canvas: RGBA in memory order, straight alpha
        double delay;                 // seconds
    };
    int width = 0, height = 0;
    std::vector<Image> frames; // at least one
};

// Throws std::runtime_error for a damaged file, or one larger than 4096 pixels a side or 1 GiB decoded.
Animation decodePng(std::span<const uint8_t> file);

} // namespace vc::video
