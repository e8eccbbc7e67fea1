// A synthetic green screen, and a subject of known alpha in front of it.
#pragma once
#include "tests/harness/frames.h"

namespace vc::harness {

struct Scene {
    int width, height;

    // Unevenly lit; it leans towards yellow on the left and towards cyan on the right.
    Rgba screen(int x, int y) const
    {
        const double u = double(x) / width, light = 0.8 - 0.15 * y / height;
        return {light * (0.3 - 0.2 * u), light, light * (0.1 + 0.3 * u), 1};
    }

    bool inHair(int x, int y) const
    {
        return std::abs(x - width / 2) < width / 6 && y > height / 10 && y < height * 3 / 10;
    }

    // A body with hard edges, and above it strands of hair with soft ones.
    Rgba subject(int x, int y) const
    {
        if (inHair(x, y))
            return {0.3, 0.2, 0.12, std::clamp(2.5 - std::abs((x + y / 4) % 16 - 8.), 0., 2.) / 2};
        if (std::hypot((x - width / 2.) / width, (y - height * 0.75) / height / 2) > 0.2) return {};
        constexpr Rgba clothes[] = {{0.87, 0.66, 0.55, 1},
                                    {0.15, 0.2, 0.6, 1},
                                    {0.95, 0.95, 0.95, 1},
                                    {0.7, 0.1, 0.12, 1},
                                    {0.1, 0.1, 0.1, 1}};
        return clothes[y * 8 / height % 5];
    }

    TestFrame plate() const
    {
        return {width, height, video::Format::bgra, [&](int x, int y) { return screen(x, y); }};
    }
    TestFrame frame(video::Format format = video::Format::bgra, double grain = 0) const
    {
        return {width, height, format, [&](int x, int y) {
                    Rgba colour = screen(x, y);
                    const Rgba front = subject(x, y);
                    for (int c = 0; c < 3; ++c)
                        colour[c] = std::lerp(colour[c], front[c], front[3]) + grain * noise();
                    return colour;
                }};
    }

    // Adds what makes keying hard, in patches down the left and right: shadow, smoke, glare, and green props.
    TestFrame busyFrame(double grain) const
    {
        TestFrame result = frame(video::Format::bgra, grain);
        for (int y = 0; y < height; ++y)
            for (int x = 0; x < width; ++x) {
                Rgba c = result.at(x, y);
                const double across = std::abs(x - width / 2.) / width, ramp = (across - 0.2) / 0.2;
                const int patch = ramp > 0 && ramp < 1 ? y * 7 / height : -1;
                for (int i = 0; i < 3; ++i) {
                    if (patch == 0 || patch == 6) c[i] *= 1 - 0.6 * ramp + 0.1 * noise();
                    if (patch == 1) c[i] += i == 1 ? 0.02 : 0.25 * ramp * c[1];
                    if (patch == 2) c[i] = Rgba{0.55 - 0.2 * ramp, 0.6, 0.2}[i];
                    if (patch == 3) c[i] = Rgba{0.2, 0.6, 0.4 + 0.25 * ramp}[i];
                    if (patch == 4) c[i] = std::lerp(c[i], Rgba{0.5, 1, 0.6}[i], ramp);
                    if (patch == 5 && x % 9 < 4) c[i] = 0.5 + 0.5 * noise();
                }
                result.set(x, y, c);
            }
        return result;
    }
};

} // namespace vc::harness
