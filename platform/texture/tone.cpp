#include "platform/texture/kernels/tone.h"
#include "platform/rows/rows.h"
#include "platform/texture/texture.h"
#include <algorithm>
#include <cmath>

namespace vc::texture {
namespace {

constexpr int codes = 1024, steps = ToneJob::steps;
constexpr double referenceWhite = 203; // nits: the HDR reference white

// PQ, between 0 to 1 and light of 10,000 nits.
constexpr double m1 = 2610. / 16384, m2 = 2523. / 32, c1 = 3424. / 4096, c2 = 2413. / 128, c3 = 2392. / 128;
double fromPq(double code)
{
    const double p = std::pow(code, 1 / m2);
    return std::pow(std::max(p - c1, 0.) / (c2 - c3 * p), 1 / m1);
}
double toPq(double light)
{
    const double p = std::pow(light, m1);
    return std::pow((c1 + c2 * p) / (1 + c3 * p), m2);
}

double fromSrgb(double code)
{
    return code <= .04045 ? code / 12.92 : std::pow((code + .055) / 1.055, 2.4);
}
double toSrgb(double light)
{
    return light <= .0031308 ? light * 12.92 : 1.055 * std::pow(light, 1 / 2.4) - .055;
}

constexpr float to709[9] = {1.6605f, -.5876f, -.0728f, -.1246f, 1.1329f, -.0083f, -.0182f, -.1006f, 1.1187f};
constexpr float to2020[9] = {.6274f, .3293f, .0433f, .0691f, .9195f, .0114f, .0164f, .0880f, .8956f};

} // namespace

// Luminance is relative to reference white. It is unchanged below the knee and compressed to 1 above it.
ToneCurve ToneCurve::toSdr(float most)
{
    ToneCurve curve;
    const double brightest = std::max(double(most), referenceWhite) / referenceWhite, knee = .7,
                 room = 1 - knee;
    const double bend = 1 - room / (brightest - knee);
    curve.brightest_ = float(brightest);
    for (int i = 0; i < codes; ++i)
        curve.decode_.push_back(float(fromPq(i / (codes - 1.)) * 10000 / referenceWhite));
    for (int i = 0; i <= steps; ++i) {
        const double light = std::pow(double(i) / steps, 2) * brightest;
        const double above = (light - knee) / room;
        const double squeezed = above <= 0 ? light : knee + room * above / (1 + above * bend);
        curve.squeeze_.push_back(float(light > 0 ? squeezed / light : 1));
        curve.encode_.push_back(uint32_t(std::lround(toSrgb(std::pow(double(i) / steps, 2)) * (codes - 1))));
    }
    std::copy(to709, to709 + 9, curve.colours_);
    return curve;
}

ToneCurve ToneCurve::toHdr(float white)
{
    ToneCurve curve;
    curve.steep_ = true;
    for (int i = 0; i < codes; ++i)
        curve.decode_.push_back(float(fromSrgb(i / (codes - 1.)) * std::clamp(white, 0.f, 10000.f) / 10000));
    for (int i = 0; i <= steps; ++i)
        curve.encode_.push_back(uint32_t(std::lround(toPq(std::pow(double(i) / steps, 4)) * (codes - 1))));
    std::copy(to2020, to2020 + 9, curve.colours_);
    return curve;
}

void ToneCurve::apply(const Picture& in, const Picture& out) const
{
    ToneJob job{decode_.data(),
                squeeze_.empty() ? nullptr : squeeze_.data(),
                encode_.data(),
                {},
                brightest_,
                steep_,
                in.format == Format::bgra,
                out.format == Format::bgra};
    std::copy(colours_, colours_ + 9, job.colours);
    static const auto tone = __builtin_cpu_supports("x86-64-v3") ? v3::tone : baseline::tone;
    rows::run(in.height, 8, [&](int first, int end) {
        for (int y = first; y < end; ++y)
            tone(job, reinterpret_cast<const uint32_t*>(in.data + long(y) * in.stride),
                 reinterpret_cast<uint32_t*>(out.data + long(y) * out.stride), in.width);
    });
}

} // namespace vc::texture
