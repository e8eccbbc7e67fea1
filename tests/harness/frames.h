// Frames for the tests of video kernels, with pixel access in double precision. Header-only.
#pragma once
#include "video/frame.h"
#include "video/kernelset.h"
#include <algorithm>
#include <array>
#include <cmath>
#include <random>
#include <vector>

namespace vc::harness {

using Rgba = std::array<double, 4>; // each from 0 to 1

class TestFrame {
public:
    // Rows are padded, as those of a buffer pool may be.
    TestFrame(int width, int height, video::Format format = video::Format::bgra)
        : width(width), height(height), format(format), pixels((width + 3) * height - 3)
    {
    }
    // paint(x, y) returns an Rgba.
    TestFrame(int width, int height, video::Format format, const auto& paint)
        : TestFrame(width, height, format)
    {
        for (int y = 0; y < height; ++y)
            for (int x = 0; x < width; ++x) set(x, y, paint(x, y));
    }

    operator video::Frame() const
    {
        return {reinterpret_cast<uint8_t*>(const_cast<uint32_t*>(pixels.data())), (width + 3) * 4L, width,
                height, format};
    }

    // Outside, the edge repeats.
    Rgba at(int x, int y) const
    {
        const uint32_t pixel =
            pixels[std::clamp(y, 0, height - 1) * (width + 3) + std::clamp(x, 0, width - 1)];
        Rgba result;
        for (int c = 0; c < 4; ++c) result[c] = double(pixel >> shift(c) & top(c)) / top(c);
        return result;
    }
    void set(int x, int y, const Rgba& colour)
    {
        uint32_t& pixel = pixels[y * (width + 3) + x] = 0;
        for (int c = 0; c < 4; ++c) pixel |= code(colour[c], c) << shift(c);
    }
    // The largest difference in steps of the format between the frame and reference(x, y).
    int stepsFrom(const auto& reference) const
    {
        int most = 0;
        for (int y = 0; y < height; ++y)
            for (int x = 0; x < width; ++x) {
                const Rgba expected = reference(x, y), found = at(x, y);
                for (int c = 0; c < 4; ++c)
                    most = std::max(most, std::abs(int(code(expected[c], c) - code(found[c], c))));
            }
        return most;
    }
    int tolerance() const { return ten() ? 4 : 1; }

    int width, height;
    video::Format format;
    std::vector<uint32_t> pixels;

private:
    bool ten() const { return format == video::Format::rgb10a2; }
    uint32_t top(int c) const { return !ten() ? 255 : c < 3 ? 1023 : 3; }
    int shift(int c) const
    {
        return ten() ? 10 * c : format == video::Format::bgra && c % 2 == 0 ? 16 - 8 * c : 8 * c;
    }
    uint32_t code(double value, int c) const
    {
        return uint32_t(std::lround(std::clamp(value, 0., 1.) * top(c)));
    }
};

// From -1 to 1, the same in every run.
inline double noise()
{
    static std::mt19937 generator(1);
    return double(generator()) / 0x80000000 - 1;
}

// Flat areas with edges between them, and noise of this amplitude.
inline TestFrame patchwork(int width, int height, video::Format format, double amplitude)
{
    return {width, height, format, [&](int x, int y) {
                Rgba colour;
                for (int c = 0; c < 4; ++c)
                    colour[c] =
                        0.5 + 0.45 * std::sin(x / 13 * (c + 1) + y / 9 * (3 - c)) + amplitude * noise();
                return colour;
            }};
}

// Calls check(format, set) for every format and every kernel set that this processor can run.
inline void forEachVariant(const auto& check)
{
    for (const auto format : {video::Format::bgra, video::Format::rgba, video::Format::rgb10a2})
        for (const auto set : {video::KernelSet::baseline, video::bestKernelSet()}) check(format, set);
}

} // namespace vc::harness
