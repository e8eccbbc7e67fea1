#include "video/skin/kernels/kernels.h"

namespace vc::video::skin::VC_KERNEL_SET {
namespace {

constexpr float unit = 64, white = 255 * unit;

struct Layout {
    int shift[3];
    uint32_t max, alphaMask;
};

Layout layoutOf(Format format)
{
    if (format == Format::rgb10a2) return {{0, 10, 20}, 1023, 0xc0000000};
    return {{format == Format::bgra ? 16 : 0, 8, format == Format::bgra ? 0 : 16}, 255, 0xff000000};
}

// Evaluates every term, so that the loops around it have no branches.
[[gnu::always_inline]] inline bool looksLikeSkin(float r, float g, float b)
{
    const bool usual = (r > 50 * unit) & (g > 40 * unit) & (b > 20 * unit) & (r - g > 10 * unit);
    const bool bright = (r > 220 * unit) & (g > 210 * unit) & (b > 170 * unit) &
                        (__builtin_fabsf(r - g) <= 15 * unit) & (g > b);
    return (r > b) & (usual | bright);
}

// A third of the exponent as the first guess, then one step of Halley's method.
[[gnu::always_inline]] inline float cubeRoot(float value)
{
    value += 1e-9f;
    const float guess =
        __builtin_bit_cast(float, int(float(__builtin_bit_cast(int, value)) / 3) + 0x2a5137a0);
    const float cube = guess * guess * guess;
    return guess * (cube + 2 * value) / (2 * cube + value);
}

void split(const uint32_t* in, int width, Format format, Planes planes)
{
    const Layout layout = layoutOf(format);
    const float scale = white / float(layout.max);
    int16_t* const to = planes.origin;
    const long stride = planes.planeStride;
#pragma GCC ivdep
    for (int x = 0; x < width; ++x) {
        const float r = float(int(in[x] >> layout.shift[0] & layout.max)) * scale;
        const float g = float(int(in[x] >> layout.shift[1] & layout.max)) * scale;
        const float b = float(int(in[x] >> layout.shift[2] & layout.max)) * scale;
        to[red * stride + x] = int16_t(r + .5f);
        to[green * stride + x] = int16_t(g + .5f);
        to[blue * stride + x] = int16_t(b + .5f);
        to[luma * stride + x] = int16_t(0.2126f * r + 0.7152f * g + 0.0722f * b + .5f);
        to[isSkin * stride + x] = looksLikeSkin(r, g, b);
    }
    for (int16_t* row = to; row < to + planeCount * stride; row += stride)
        for (int i = 1; i <= margin; ++i) row[-i] = row[0], row[width - 1 + i] = row[width - 1];
}

// The sums of four samples: at (±x, ±y), and at distance d on both axes. Four samples fit in 16 bits.
[[gnu::always_inline]] inline uint16_t corners(const int16_t* at, long down, int x, int y)
{
    return uint16_t(at[-y * down - x] + at[-y * down + x] + at[y * down - x] + at[y * down + x]);
}
[[gnu::always_inline]] inline uint16_t cross(const int16_t* at, long down, int d)
{
    return uint16_t(at[-d * down] + at[d * down] + at[-d] + at[d]);
}

// The stages below work on short runs that stay in the cache; each is one vectorised loop.
constexpr int run = 256;

void blur(const int16_t* at, long down, int spacing, int count, float* __restrict to)
{
    for (int x = 0; x < count; ++x)
        to[x] = 0.2042f * at[x] + 0.1238f * cross(at + x, down, spacing) +
                0.075f * corners(at + x, down, spacing, spacing);
}

// The high-pass of green around 0.5, steepened by five hard-light curves: near 0 on dark blemishes.
void highPass(const int16_t* green, long down, int count, float* __restrict to)
{
    for (int x = 0; x < count; ++x) {
        const int16_t* const at = green + x;
        const int ring = cross(at, down, 10) + corners(at, down, 5, 8) + corners(at, down, 8, 5) +
                         2 * (cross(at, down, 6) + corners(at, down, 4, 4)) + 3 * corners(at, down, 2, 2);
        to[x] = float(40 * at[0] - ring) / (62 * white);
    }
    for (int x = 0; x < count; ++x) {
        // The curve is symmetric around 0.5; this is the distance from the nearer end.
        float rest = .5f - __builtin_fabsf(to[x]);
        for (int i = 0; i < 5; ++i) rest = 2 * rest * rest;
        to[x] = (to[x] <= 0 ? rest : 1 - rest) * white;
    }
}

// Pixels with a neighbour of their own kind at the probe distance are lightened less. Diagonal probes would
// be too far away to lower the weight.
void lightWeight(const int16_t* skin, long down, float nearWeight, int count, float* __restrict to)
{
    for (int x = 0; x < count; ++x) to[x] = cross(skin + x, down, margin) == 4 - 4 * skin[x] ? 1 : nearWeight;
}

void filter(Planes planes, Strength strength, const uint32_t* in, uint32_t* out, int width, Format format)
{
    const Layout layout = layoutOf(format);
    const float max = float(layout.max);
    const long stride = planes.planeStride, down = planes.rowStride;
    for (int start = 0; start < width; start += run) {
        const int count = width - start < run ? width - start : run;
        const int16_t* const at = planes.origin + start;
        float high[run], weight[run], brightness[run], blurred[3][run];
        highPass(at + green * stride, down, count, high);
        lightWeight(at + isSkin * stride, down, strength.nearWeight, count, weight);
        blur(at + luma * stride, down, 4, count, brightness);
        for (int i = 0; i < 3; ++i) blur(at + i * stride, down, 1, count, blurred[i]);
#pragma GCC ivdep
        for (int x = 0; x < count; ++x) {
            const float r = at[red * stride + x], g = at[green * stride + x], b = at[blue * stride + x];
            const float gain = strength.smooth * cubeRoot((0.299f * r + 0.587f * g + 0.114f * b) / white);
            const auto smoothed = [&](float colour, float share) {
                return colour + (colour - high[x]) * share;
            };
            const float otherGain = gain * strength.otherShare;
            const float kept =
                looksLikeSkin(smoothed(r, gain), smoothed(g, gain), smoothed(b, gain)) ? gain : otherGain;
            const float otherLight = strength.otherLight * weight[x];
            const bool skin = looksLikeSkin(smoothed(r, kept), smoothed(g, kept), smoothed(b, kept));
            const float light = (skin ? strength.skinLight : otherLight) * brightness[x] / white;
            const auto finish = [&](float colour, int channel) {
                const float smooth = smoothed(colour, kept);
                const float value =
                    (smooth + (white - smooth) * light + strength.detail * (colour - blurred[channel][x])) *
                    max / white;
                return uint32_t(int(__builtin_fminf(__builtin_fmaxf(value, 0), max) + .5f))
                       << layout.shift[channel];
            };
            out[start + x] = finish(r, 0) | finish(g, 1) | finish(b, 2) | (in[start + x] & layout.alphaMask);
        }
    }
}

} // namespace

const Kernels kernels{split, filter};

} // namespace vc::video::skin::VC_KERNEL_SET
