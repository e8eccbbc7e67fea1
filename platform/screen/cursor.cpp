#include "platform/screen/cursor.h"
#include <algorithm>

namespace vc::screen {

void draw(const CursorImage& cursor, std::uint8_t* frame, int width, int height)
{
    for (int row = 0; row < cursor.height; ++row) {
        for (int column = 0; column < cursor.width; ++column) {
            const int x = cursor.x + column, y = cursor.y + row;
            if (x < 0 || y < 0 || x >= width || y >= height) continue;
            const std::uint32_t over = cursor.pixels[row * cursor.width + column];
            std::uint8_t* pixel = frame + (std::size_t(y) * width + x) * 4;
            for (int channel = 0; channel < 3; ++channel)
                pixel[channel] = std::uint8_t(std::min(
                    255U, (over >> (8 * channel) & 255) + pixel[channel] * (255 - (over >> 24)) / 255));
        }
    }
}

} // namespace vc::screen
