#include "platform/texture/yuv.h"
#include <cmath>
#include <gtest/gtest.h>

using namespace vc::texture;

namespace {

struct Pixels {
    Pixels(int width, int height, Format format = Format::bgra, uint32_t value = 0)
        : data(size_t(width) * size_t(height), value), picture{reinterpret_cast<uint8_t*>(data.data()),
                                                               width * 4, width, height, format}
    {
    }
    std::vector<uint32_t> data;
    Picture picture;
};

uint32_t ten(uint32_t pixel, int channel)
{
    return pixel >> channel * 10 & 1023;
} // 0 red, 1 green, 2 blue

uint32_t toned(const ToneCurve& curve, uint32_t pixel, Format from, Format to)
{
    Pixels in(100, 3, from, pixel), out(100, 3, to);
    curve.apply(in.picture, out.picture);
    EXPECT_EQ(out.data[299], out.data[0]);
    return out.data[0];
}

// Soft colours that RGB can represent.
struct CameraFrame {
    enum Kind { yuy2, nv12, i420 };
    CameraFrame(int width, int height, Kind kind) : data(size_t(width + 3) * size_t(height + 1) * 2)
    {
        const int pairs = (width + 1) / 2, stride = (width + 3) & ~1;
        uint8_t* const chroma = data.data() + stride * height;
        if (kind == yuy2)
            view = {&data[0], &data[1], &data[3], pairs * 4, pairs * 4, 2, 4, width, height, false};
        else if (kind == nv12)
            view = {&data[0], chroma, chroma + 1, stride, stride, 1, 2, width, height, true};
        else
            view = {&data[0], chroma, chroma + stride * height / 2, stride, pairs, 1, 1, width, height, true};
        for (int y = 0; y < height; ++y)
            for (int x = 0; x < width; ++x) {
                view.luma[y * view.lumaStride + x * view.lumaStep] =
                    uint8_t(120 + 60 * std::sin(x * .21 + y * .13));
                const int at = (view.halfHeight ? y / 2 : y) * view.chromaStride + x / 2 * view.chromaStep;
                view.u[at] = uint8_t(128 + 24 * std::sin(x / 2 * .17)); // NOLINT(bugprone-integer-division)
                view.v[at] = uint8_t(128 + 24 * std::cos(y / 2 * .11)); // NOLINT(bugprone-integer-division)
            }
    }
    std::vector<uint8_t> data;
    Yuv view{};
};

double psnr(const Pixels& a, const Pixels& b)
{
    double square = 0;
    for (size_t i = 0; i < a.data.size(); ++i)
        for (int shift = 0; shift < 32; shift += 8)
            square += std::pow(int(a.data[i] >> shift & 255) - int(b.data[i] >> shift & 255), 2);
    return square > 0 ? 10 * std::log10(255 * 255 * 4 * double(a.data.size()) / square) : 100;
}

} // namespace

// The codes of the PQ curve for 203 and 100 nits are well known.
TEST(ToneCurve, SdrWhiteGetsTheLightAskedFor)
{
    const uint32_t white = toned(ToneCurve::toHdr(203), 0xffffffff, Format::bgra, Format::rgb10a2);
    const uint32_t dimmer = toned(ToneCurve::toHdr(100), 0xffffffff, Format::bgra, Format::rgb10a2);
    for (int channel = 0; channel < 3; ++channel) {
        EXPECT_NEAR(ten(white, channel), .5807 * 1023, 1.5);
        EXPECT_NEAR(ten(dimmer, channel), .5081 * 1023, 1.5);
    }
    EXPECT_EQ(white >> 30, 3u);
    EXPECT_EQ(toned(ToneCurve::toHdr(203), 0xff000000, Format::bgra, Format::rgb10a2), 3u << 30);
}

TEST(ToneCurve, ThereAndBackKeepsColoursAndHighlightsStayApart)
{
    for (const uint32_t colour : {0xff804020u, 0xff2090d0u, 0xff606060u, 0xff101010u}) {
        const uint32_t back =
            toned(ToneCurve::toSdr(1000), toned(ToneCurve::toHdr(203), colour, Format::bgra, Format::rgb10a2),
                  Format::rgb10a2, Format::bgra);
        for (int shift = 0; shift < 32; shift += 8)
            EXPECT_NEAR(int(back >> shift & 255), int(colour >> shift & 255), 3) << std::hex << colour;
    }
    const auto grey = [](uint32_t code) { return code | code << 10 | code << 20 | 3u << 30; };
    uint32_t before = 0;
    for (uint32_t code : {594u, 650u, 700u, 769u}) { // 203, 345, 560, 1000 nits
        const uint32_t shown = toned(ToneCurve::toSdr(1000), grey(code), Format::rgb10a2, Format::bgra) & 255;
        EXPECT_GT(shown, before);
        before = shown;
    }
    EXPECT_GE(before, 254u);
}

// An HDR mix of an SDR and an HDR picture, scaled: ten bits stay ten bits.
TEST(Mixer, TenBits)
{
    const auto grey = [](uint32_t code) { return code | code << 10 | code << 20 | 3u << 30; };
    Pixels sdr(10, 10, Format::bgra, 0xff808080), hdr(31, 17, Format::rgb10a2, grey(601)),
        out(40, 20, Format::rgb10a2);
    Layer layers[] = {{hdr.picture, {0, 0, 31, 17}, Flip::right, {0, 0, 20, 20}},
                      {sdr.picture, {0, 0, 10, 10}, Flip::none, {20, 0, 20, 20}}};
    layers[0].opacity = .5;
    Background background{400 / 1023.f, 400 / 1023.f, 400 / 1023.f, 1};
    Mixer().mix(out.picture, background, layers);
    for (int y = 0; y < 20; ++y) {
        EXPECT_NEAR(ten(out.data[size_t(y * 40 + 7)], 1), 500.5, 1);
        EXPECT_NEAR(ten(out.data[size_t(y * 40 + 27)], 1), 514, 1);
    }
}

// A YUV layer looks like the picture that it would be converted to.
TEST(Mixer, YuvLayers)
{
    const Rect whole{0, 0, 101, 67};
    const struct {
        Rect crop, place;
        Flip flip = Flip::none;
        double opacity = 1;
        Format format = Format::bgra;
    } cases[] = {
        {whole, {0, 0, 101, 67}},
        {whole, {-7, -5, 101, 67}},
        {{7, 5, 80, 51}, {3, 4, 80, 51}, Flip::none, .6},
        {{8, 5, 80, 51}, {3, 4, 60, 33}},
        {{8, 4, 80, 40}, {3, 4, 40, 20}, Flip::vertical},
        {whole, {1, 2, 19, 11}, Flip::horizontal, .3},
        {whole, {-40, -30, 190, 140}, Flip::half},
        {whole, {5, 5, 50, 60}, Flip::right},
        {whole, {0, 0, 90, 60}, Flip::none, 1, Format::rgb10a2},
    };
    for (const auto kind : {CameraFrame::yuy2, CameraFrame::nv12, CameraFrame::i420})
        for (const YuvColours& colours : {YuvColours{}, {.299, .114, false}, {.299, .114, true}}) {
            CameraFrame camera(101, 67, kind);
            Pixels picture(101, 67);
            fromYuv(camera.view, colours, picture.picture);
            for (const auto& [crop, place, flip, opacity, format] : cases) {
                Layer layers[] = {{picture.picture, crop, flip, place, opacity},
                                  {{}, crop, flip, place, opacity, Alpha::straight, camera.view, colours}};
                Pixels expected(110, 70, format), seen(110, 70, format);
                Mixer().mix(expected.picture, {.2F, .4F, .6F, 1}, {&layers[0], 1});
                Mixer().mix(seen.picture, {.2F, .4F, .6F, 1}, {&layers[1], 1});
                EXPECT_GT(psnr(seen, expected), 45)
                    << "kind " << kind << ", place " << place.x << " " << place.width;
            }
        }
}

// A line of one pixel keeps its share of the light, wherever it lies and however much the picture is reduced.
TEST(Mixer, ThinLinesStay)
{
    constexpr int side = 100;
    const Rect whole{0, 0, side, side};
    const std::vector<uint8_t> chroma(side * side, 128);
    for (int line = 0; line < side; ++line)
        for (const bool upright : {false, true}) {
            Pixels in(side, side, Format::bgra, 0xffffffff);
            std::vector<uint8_t> luma(side * side, 255);
            for (int i = 0; i < side; ++i) {
                const auto at = size_t(upright ? i * side + line : line * side + i);
                in.data[at] = 0xff000000, luma[at] = 0;
            }
            auto* const grey = const_cast<uint8_t*>(chroma.data());
            const Yuv yuv{luma.data(), grey, grey, side, side, 1, 1, side, side, false};
            for (const int size : {99, 80, 67, 64, 56, 51, 49, 40, 33, 30, 26})
                for (const auto& [flip, format, isYuv] : {std::tuple(Flip::none, Format::bgra, false),
                                                          {Flip::half, Format::rgb10a2, false},
                                                          {Flip::right, Format::bgra, false},
                                                          {Flip::horizontal, Format::bgra, true}}) {
                    Layer layer{in.picture, whole, flip, {0, 0, size, size}};
                    if (isYuv) layer.yuv = yuv, layer.colours.full = true;
                    Pixels out(size, size, format);
                    Mixer().mix(out.picture, {}, {&layer, 1});
                    double dark = 0;
                    for (const uint32_t pixel : out.data)
                        dark +=
                            1 - (format == Format::bgra ? (pixel >> 8 & 255) / 255. : ten(pixel, 1) / 1023.);
                    EXPECT_NEAR(dark / size, double(size) / side, .02)
                        << "line " << line << " at " << size << " %, flip " << int(flip);
                }
        }
}

TEST(Mixer, CopyForAnEncoder)
{
    for (const auto kind : {CameraFrame::yuy2, CameraFrame::nv12, CameraFrame::i420}) {
        CameraFrame camera(101, 67, kind), expected(101, 67, kind), seen(101, 67, kind);
        const Layer layer{{}, {0, 0, 101, 67}, Flip::half,  {5, 6, 70, 67},
                          .8, Alpha::straight, camera.view, {}};
        const YuvCopy copy{seen.view, {.299, .114, false}};
        Pixels out(101, 67);
        Mixer().mix(out.picture, {}, {&layer, 1}, &copy);
        toYuv(out.picture, copy.colours, expected.view);
        EXPECT_EQ(seen.data, expected.data) << kind;
    }
}

// Positions and crops that are far outside, empty or huge must not cause access out of bounds.
TEST(Mixer, StaysInBoundsForAnyGeometry)
{
    Pixels in(5, 3, Format::bgra, 0xff0000ff), out(8, 8);
    constexpr int far = 1 << 30;
    for (const Rect& place : {Rect{-far, -far, 2 * (far - 1), 2 * (far - 1)},
                              {far, 0, 10, 10},
                              {0, 0, 0, 0},
                              {7, 7, 5000, 1},
                              {0, 0, 1, 1}})
        for (const Rect& crop : {Rect{0, 0, 5, 3}, {4, 2, 100, 100}, {-5, -5, 100, 100}, {9, 9, -4, 2}})
            for (Flip flip : {Flip::none, Flip::left, Flip::half, Flip::upperRight}) {
                const Layer layer{in.picture, crop, flip, place};
                Mixer().mix(out.picture, {}, {&layer, 1});
                for (uint32_t pixel : out.data)
                    EXPECT_TRUE(pixel == 0xff0000ff || pixel == 0xff000000) << std::hex << pixel;
            }
}

TEST(Mixer, FitsAndCovers)
{
    EXPECT_EQ(fit(1920, 1080, 1280, 1280), (Rect{0, 280, 1280, 720}));
    EXPECT_EQ(fit(1920, 1080, 1080, 1080, true), (Rect{-420, 0, 1920, 1080}));
    EXPECT_EQ(fit(0, 0, 30, 20), (Rect{0, 0, 30, 20}));
}
