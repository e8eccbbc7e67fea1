#include "platform/texture/kernels/tone.h"
#include <cmath>

namespace vc::texture::VC_KERNEL_SET {
namespace {

constexpr int block = 64; // fits the L1 cache and amortises the outer loops

inline float atMost(float value, float most)
{
    return value < most ? value : most;
}
inline float atLeast(float value, float least)
{
    return value > least ? value : least;
}

struct Pixels {
    float channel[3][block];
    uint32_t alpha[block]; // 0 to 3
};

void load(const ToneJob& job, const uint32_t* in, Pixels& p, int count)
{
    for (int i = 0; i < count; ++i) {
        const uint32_t x = in[i];
        const uint32_t r = job.inBgra ? ((x >> 16 & 255) * 1023 + 127) / 255 : x & 1023;
        const uint32_t g = job.inBgra ? ((x >> 8 & 255) * 1023 + 127) / 255 : x >> 10 & 1023;
        const uint32_t b = job.inBgra ? ((x & 255) * 1023 + 127) / 255 : x >> 20 & 1023;
        p.channel[0][i] = job.decode[r];
        p.channel[1][i] = job.decode[g];
        p.channel[2][i] = job.decode[b];
        p.alpha[i] = job.inBgra ? ((x >> 24) + 42) / 85 : x >> 30;
    }
}

void bend(const ToneJob& job, Pixels& p, int count)
{
    const float* m = job.colours;
    for (int i = 0; i < count; ++i) {
        const float r = p.channel[0][i], g = p.channel[1][i], b = p.channel[2][i];
        float x = atLeast(m[0] * r + m[1] * g + m[2] * b, 0), y = atLeast(m[3] * r + m[4] * g + m[5] * b, 0),
              z = atLeast(m[6] * r + m[7] * g + m[8] * b, 0);
        if (job.squeeze) {
            const float most = atMost(atLeast(atLeast(x, y), z) / job.brightest, 1);
            const float by = job.squeeze[int(std::sqrt(most) * ToneJob::steps + .5f)];
            x *= by, y *= by, z *= by;
        }
        p.channel[0][i] = x, p.channel[1][i] = y, p.channel[2][i] = z;
    }
}

void store(const ToneJob& job, Pixels& p, uint32_t* out, int count)
{
    uint32_t codes[3][block];
    const uint32_t* const encode = job.encode;
    for (int c = 0; c < 3; ++c) {
        float* const channel = p.channel[c];
        for (int i = 0; i < count; ++i) channel[i] = std::sqrt(atMost(channel[i], 1));
        if (job.steep)
            for (int i = 0; i < count; ++i) channel[i] = std::sqrt(channel[i]);
        uint32_t* const code = codes[c];
#pragma GCC ivdep
        for (int i = 0; i < count; ++i) code[i] = encode[int(channel[i] * ToneJob::steps + .5f)];
    }
    const auto byte = [](uint32_t code) { return (code * 255 + 511) / 1023; };
    if (job.outBgra)
        for (int i = 0; i < count; ++i)
            out[i] =
                byte(codes[2][i]) | byte(codes[1][i]) << 8 | byte(codes[0][i]) << 16 | p.alpha[i] * 85 << 24;
    else
        for (int i = 0; i < count; ++i)
            out[i] = codes[0][i] | codes[1][i] << 10 | codes[2][i] << 20 | p.alpha[i] << 30;
}

} // namespace

void tone(const ToneJob& job, const uint32_t* in, uint32_t* out, int count)
{
    Pixels pixels;
    for (int first = 0; first < count; first += block) {
        const int n = count - first < block ? count - first : block;
        load(job, in + first, pixels, n);
        bend(job, pixels, n);
        store(job, pixels, out + first, n);
    }
}

} // namespace vc::texture::VC_KERNEL_SET
