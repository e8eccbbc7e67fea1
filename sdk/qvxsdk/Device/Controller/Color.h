// The colour conversion that scales the brightness of a card's light. The hue is in degrees, everything else
// runs from 0 to 255, and results are truncated.
#pragma once
#include <algorithm>

namespace QVXSDK::Device::Controller {

struct Rgb {
    int red, green, blue;
};

struct Hsv {
    int hue, saturation, value;
};

inline Hsv rgbToHsv(const Rgb& color)
{
    const float r = float(color.red) / 255, g = float(color.green) / 255, b = float(color.blue) / 255;
    const float max = std::max({r, g, b}), spread = max - std::min({r, g, b});
    const float hue = spread == 0 ? 0
                      : max == r  ? 60 * (g - b) / spread + (b > g ? 360.0f : 0.0f)
                      : max == g  ? 60 * (b - r) / spread + 120
                                  : 60 * (r - g) / spread + 240;
    return {int(hue), max == 0 ? 0 : int(spread / max * 255), int(max * 255)};
}

inline Rgb hsvToRgb(const Hsv& color)
{
    if (!color.saturation) return {color.value, color.value, color.value};
    const float h = float(std::min(color.hue, 359)) / 60, f = h - float(int(h));
    const float s = float(color.saturation) / 255, v = float(color.value) / 255;
    const auto scaled = [](float component) { // out of range, it wraps around in steps of 255
        const auto level = static_cast<long long>(component * 255);
        return int(level > 255 ? (level - 1) % 255 + 1 : level < 0 ? (level % 255 + 255) % 255 : level);
    };
    const int top = scaled(v), p = scaled((1 - s) * v), q = scaled((1 - f * s) * v),
              t = scaled((1 - (1 - f) * s) * v);
    const Rgb sectors[] = {{top, t, p}, {q, top, p}, {p, top, t}, {p, q, top}, {t, p, top}, {top, p, q}};
    return sectors[int(h)];
}

} // namespace QVXSDK::Device::Controller
