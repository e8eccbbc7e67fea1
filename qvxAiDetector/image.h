// Geometry, and the step from a caller's pixels to a model's input.
#pragma once
#include "platform/infer/infer.h"
#include <cmath>

namespace vc::detector {

// Pixel (0, 0) covers the coordinates 0 to 1.
struct Point {
    float x = 0, y = 0;
};

inline float distance(Point a, Point b)
{
    return std::hypot(a.x - b.x, a.y - b.y);
}

struct Box {
    float x = 0, y = 0, width = 0, height = 0;
};

// The intersection over the union.
float overlap(const Box& a, const Box& b);

inline float sigmoid(float logit)
{
    return 1 / (1 + std::exp(-logit));
}

enum class Turn { none, clockwise, half, counterClockwise };
Turn turnOf(int rotationCode);

// A view of pixels of three bytes. The steps are in bytes and may be negative, so turning copies nothing.
struct Image {
    const uint8_t* origin;
    int width, height;
    bool bgr;
    long stepX = 3, stepY = 3L * width;

    Image turned(Turn turn) const;
};

// Maps the coordinates of a model's input to those of an image.
struct Crop {
    Point origin, alongX, alongY;

    Point operator()(float x, float y) const
    {
        return {origin.x + x * alongX.x + y * alongY.x, origin.y + x * alongX.y + y * alongY.y};
    }
    // A square of the image, turned clockwise by `angle` radians, for an input of `size` pixels.
    static Crop square(Point centre, float side, float angle, int size);
};

// Fills a 1 x height x width x 3 tensor with RGB from `black` to 1. What lies outside the image is black.
void sample(const Image& image, const Crop& crop, float black, const infer::Tensor& input);

} // namespace vc::detector
