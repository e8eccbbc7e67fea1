#include "qvxAiDetector/image.h"
#include <algorithm>

namespace vc::detector {

float overlap(const Box& a, const Box& b)
{
    const float width = std::min(a.x + a.width, b.x + b.width) - std::max(a.x, b.x);
    const float height = std::min(a.y + a.height, b.y + b.height) - std::max(a.y, b.y);
    if (width <= 0 || height <= 0) return 0;
    return width * height / (a.width * a.height + b.width * b.height - width * height);
}

Turn turnOf(int rotationCode)
{
    if (rotationCode == 2 || rotationCode == 4) return Turn::half;
    if (rotationCode == 3 || rotationCode == -2) return Turn::clockwise;
    if (rotationCode == 5 || rotationCode == -1) return Turn::counterClockwise;
    return Turn::none;
}

Image Image::turned(Turn turn) const
{
    const long right = (width - 1) * stepX, bottom = (height - 1) * stepY;
    switch (turn) {
    case Turn::clockwise:
        return {origin + bottom, height, width, bgr, -stepY, stepX};
    case Turn::half:
        return {origin + bottom + right, width, height, bgr, -stepX, -stepY};
    case Turn::counterClockwise:
        return {origin + right, height, width, bgr, stepY, -stepX};
    default:
        return *this;
    }
}

Crop Crop::square(Point centre, float side, float angle, int size)
{
    const float cos = std::cos(angle) * side / float(size), sin = std::sin(angle) * side / float(size);
    Crop crop{centre, {cos, sin}, {-sin, cos}};
    crop.origin = crop(float(size) / -2, float(size) / -2);
    return crop;
}

void sample(const Image& image, const Crop& crop, float black, const infer::Tensor& input)
{
    const float scale = (1 - black) / 255, width = float(image.width), height = float(image.height);
    float* to = input.values.data();
    for (int row = 0; row < input.shape[1]; ++row)
        for (int column = 0; column < input.shape[2]; ++column, to += 3) {
            const Point at = crop(float(column) + .5f, float(row) + .5f);
            // Written so that NaN counts as outside.
            if (!(at.x >= 0 && at.y >= 0 && at.x < width && at.y < height)) {
                std::fill_n(to, 3, black);
                continue;
            }
            const float x = std::max(at.x - .5f, 0.f), y = std::max(at.y - .5f, 0.f);
            const int left = int(x), top = int(y);
            const float fx = x - float(left), fy = y - float(top);
            const long right = left + 1 < image.width ? image.stepX : 0;
            const long down = top + 1 < image.height ? image.stepY : 0;
            const uint8_t* from = image.origin + left * image.stepX + top * image.stepY;
            for (int channel = 0; channel < 3; ++channel, ++from) {
                const float upper = from[0] + fx * float(from[right] - from[0]);
                const float lower = from[down] + fx * float(from[down + right] - from[down]);
                to[image.bgr ? 2 - channel : channel] = (upper + fy * (lower - upper)) * scale + black;
            }
        }
}

} // namespace vc::detector
