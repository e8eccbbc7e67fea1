#include "video/lut/lut.h"
#include "platform/text/text.h"
#include <algorithm>
#include <cmath>
#include <cstdio>
#include <numbers>
#include <opencv2/imgcodecs.hpp>
#include <optional>

struct ColorAdjustmentLUT {
    std::optional<cv::Matx33d> matrix;
    std::optional<WhiteBalanceParams> whiteBalance;
    std::optional<CommonAdjustmentParams> common;
    std::optional<LiftGammaGainParams> liftGammaGain;
    cv::Mat3b custom;
    float intensity = 0;
};

namespace {

constexpr int levels = 64, tiles = 8, side = levels * tiles;
enum { blue, green, red };
using Colour = cv::Vec3d;

double saturate(double value)
{
    return value > 0 ? std::min(value, 1.) : 0;
} // NaN becomes 0
double lowest(const Colour& c)
{
    return std::min({c[0], c[1], c[2]});
}
double highest(const Colour& c)
{
    return std::max({c[0], c[1], c[2]});
}

Colour correct(Colour c, const cv::Matx33d& matrix)
{
    for (double& value : c.val) value = std::pow(value, 2.4);
    c = matrix.t() * c;
    for (double& value : c.val) value = std::pow(saturate(value), 1 / 2.4);
    return c;
}

// Takes the hue and saturation of the shifted colour and keeps the lightness.
Colour balance(const Colour& c, const WhiteBalanceParams& params)
{
    const double warmth = params.temperature / 25500.;
    const Colour shifted(saturate(c[blue] - warmth), saturate(c[green] + params.tint / 25500.),
                         saturate(c[red] + warmth));
    const double before = (lowest(c) + highest(c)) / 2, after = (lowest(shifted) + highest(shifted)) / 2;
    if (highest(shifted) == lowest(shifted)) return Colour::all(before);
    return Colour::all(before) +
           (shifted - Colour::all(after)) * ((1 - std::abs(2 * before - 1)) / (1 - std::abs(2 * after - 1)));
}

// In BT.601 studio-range YCbCr.
Colour adjust(const Colour& c, const CommonAdjustmentParams& params)
{
    const double cos = params.saturation * std::cos(params.hue * std::numbers::pi);
    const double sin = params.saturation * std::sin(params.hue * std::numbers::pi);
    const double cb0 = c.dot({0.439266, -0.29102, -0.148246}), cr0 = c.dot({-0.071438, -0.367833, 0.439271});
    const double y = saturate(params.contrast * (c.dot({0.0979137, 0.504154, 0.256816}) - 0.4375) +
                              params.brightness + 0.5) -
                     0.0625;
    const double cb = saturate(cos * cb0 + sin * cr0 + 0.5) - 0.5,
                 cr = saturate(cos * cr0 - sin * cb0 + 0.5) - 0.5;
    return {1.164 * y + 2.018 * cb, 1.164 * y - 0.391 * cb - 0.813 * cr, 1.164 * y + 1.596 * cr};
}

Colour grade(const Colour& c, const LiftGammaGainParams& p)
{
    const auto channel = [](double value, double lift, double gamma, double gain) {
        return std::pow(std::max(((1 - value) * lift + value) * gain, 0.), 1 / gamma);
    };
    return {channel(c[blue], p.liftBlue, p.gammaBlue, p.gainBlue),
            channel(c[green], p.liftGreen, p.gammaGreen, p.gainGreen),
            channel(c[red], p.liftRed, p.gammaRed, p.gainRed)};
}

cv::Vec3b lookUp(const cv::Vec3b& in, const cv::Mat3b& table, double intensity)
{
    const auto position = [&](int channel) { return in[channel] * (levels - 1) / 255.; };
    const auto index = [&](int channel) { return int(in[channel] * 0.248046875 + 0.0009765625); };
    const auto texel = [&](int tile) {
        return table(tile / tiles * levels + index(green), tile % tiles * levels + index(red));
    };
    const cv::Vec3b below = texel(int(position(blue))), above = texel(int(std::ceil(position(blue))));
    cv::Vec3b out;
    for (int c = 0; c < 3; ++c) {
        const double found = std::lerp(below[c], above[c], position(c) - std::floor(position(c)));
        out[c] = uchar(std::lerp(double(in[c]), found, intensity));
    }
    return out;
}

cv::Vec3b entryAt(const ColorAdjustmentLUT& lut, int x, int y)
{
    const auto value = [](int index) { return std::round(index * 255. / (levels - 1)) / 255; };
    Colour c(value(y / levels * tiles + x / levels), value(y % levels), value(x % levels));
    if (lut.matrix) c = correct(c, *lut.matrix);
    if (lut.whiteBalance) c = balance(c, *lut.whiteBalance);
    if (lut.common) c = adjust(c, *lut.common);
    if (lut.liftGammaGain) c = grade(c, *lut.liftGammaGain);
    const cv::Vec3b entry = Colour(saturate(c[0]), saturate(c[1]), saturate(c[2])) * 255;
    return lut.intensity != 0 ? lookUp(entry, lut.custom, lut.intensity) : entry;
}

template <class Params>
int store(ColorAdjustmentLUT* lut, std::optional<Params> ColorAdjustmentLUT::*member, const Params* params,
          int missing)
{
    if (!lut) return LUT_NO_HANDLE;
    if (!params) return missing;
    lut->*member = *params;
    return LUT_OK;
}

} // namespace

ColorAdjustmentLUT* qvxCreateColorAdjustmentLUT()
{
    return new ColorAdjustmentLUT;
}

int qvxDeleteColorAdjustmentLUT(ColorAdjustmentLUT* lut)
{
    if (!lut) return LUT_NO_HANDLE;
    delete lut;
    return LUT_OK;
}

int qvxSetCCM(ColorAdjustmentLUT* lut, const double* matrix)
{
    if (!lut) return LUT_NO_HANDLE;
    if (!matrix) return LUT_NO_MATRIX;
    lut->matrix.emplace(matrix);
    return LUT_OK;
}

int qvxSetWhiteBalanceParams(ColorAdjustmentLUT* lut, const WhiteBalanceParams* params)
{
    return store(lut, &ColorAdjustmentLUT::whiteBalance, params, LUT_NO_WHITE_BALANCE);
}

int qvxSetCommonAdjustmentParams(ColorAdjustmentLUT* lut, const CommonAdjustmentParams* params)
{
    return store(lut, &ColorAdjustmentLUT::common, params, LUT_NO_COMMON_PARAMS);
}

int qvxSetLiftGammaGainParams(ColorAdjustmentLUT* lut, const LiftGammaGainParams* params)
{
    return store(lut, &ColorAdjustmentLUT::liftGammaGain, params, LUT_NO_LIFT_GAMMA_GAIN);
}

int qvxSetCustomLUT(ColorAdjustmentLUT* lut, const wchar_t* path, float intensity)
try {
    if (!lut) return LUT_NO_HANDLE;
    if (!path) return LUT_BAD_CUSTOM_TABLE;
    if (!(intensity >= 0 && intensity <= 1)) return LUT_BAD_INTENSITY;
    const cv::Mat picture = cv::imread(vc::text::toUtf8(path), cv::IMREAD_COLOR);
    if (picture.empty()) std::puts("Can't open Custom LUT!");
    if (picture.size() != cv::Size(side, side)) return LUT_BAD_CUSTOM_TABLE;
    lut->custom = picture;
    lut->intensity = intensity;
    return LUT_OK;
} catch (const cv::Exception&) {
    return LUT_BAD_CUSTOM_TABLE;
}

int qvxResetAllParams(ColorAdjustmentLUT* lut)
{
    if (!lut) return LUT_NO_HANDLE;
    *lut = {};
    return LUT_OK;
}

int qvxCalculateAndSaveColorAdjustmentLUT(ColorAdjustmentLUT* lut, const wchar_t* path)
try {
    if (!lut) return LUT_NO_HANDLE;
    if (!path) return LUT_CANNOT_SAVE;
    cv::Mat3b table(side, side);
    for (int y = 0; y < side; ++y)
        for (int x = 0; x < side; ++x) table(y, x) = entryAt(*lut, x, y);
    return cv::imwrite(vc::text::toUtf8(path), table) ? LUT_OK : LUT_CANNOT_SAVE;
} catch (const cv::Exception&) { // an unknown extension
    return LUT_CANNOT_SAVE;
}
