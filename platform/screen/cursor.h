// Draws the mouse pointer into a frame.
#pragma once
#include <cstdint>

namespace vc::screen {

struct CursorImage {
    const std::uint32_t* pixels = nullptr; // BGRA, premultiplied
    int x = 0, y = 0;                      // its place in the frame, which may be partly outside
    int width = 0, height = 0;
};

void draw(const CursorImage& cursor, std::uint8_t* frame, int width, int height);

} // namespace vc::screen
