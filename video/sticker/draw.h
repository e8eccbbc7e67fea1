// Blends a scaled and rotated image over a frame, with bilinear sampling.
#pragma once
#include "video/frame.h"
#include <span>

namespace vc::video {

// RGBA in memory order with premultiplied alpha, so that transparent pixels do not tint their neighbours.
struct Sprite {
    const uint32_t* pixels;
    int width, height;
};
void premultiply(std::span<uint32_t> pixels);

// A rectangle relative to a pivot, turned counter-clockwise around it. Pixels of the frame; a negative width
// or height mirrors.
struct Placement {
    double pivotX, pivotY;
    double left, top, width, height;
    double degrees = 0;
};

void draw(const Sprite& sprite, const Placement& placement, const Frame& frame);

} // namespace vc::video
