// The choice of a capture mode, and the geometry of zoom and fill modes.
#include "Doldraven/Manager/Camera/CaptureRules.h"
#include "Doldraven/Manager/Camera/FramingRules.h"
#include "Doldraven/Manager/Graph/OverlayRules.h"
#include <gtest/gtest.h>

using namespace QVXSDK;

namespace {

constexpr QSize Hd{1280, 720}, FullHd{1920, 1080}, Qhd{2560, 1440}, Uhd{3840, 2160};
constexpr QSize Fps30{30, 1}, Fps60{60, 1};
constexpr int Yuy2 = VIDEO_FORMAT_YUY2, Nv12 = VIDEO_FORMAT_NV12, P010 = VIDEO_FORMAT_P010;

VideoFormats::Device card()
{
    VideoFormats::Device device;
    const auto offer = [&](int format, QSize size, std::initializer_list<unsigned> rates) {
        Device::QvxVideoDeviceCapability capability{QvxVideoFormat(format), {size.width(), size.height()}};
        for (const unsigned rate : rates) capability.mFrameRates.pushBack({{rate, 1}, {rate, 1}});
        device.mCapabilities.pushBack(capability);
    };
    for (const int format : {Yuy2, Nv12})
        for (const QSize size : {Hd, FullHd, Qhd}) offer(format, size, {30, 60});
    offer(Nv12, Uhd, {30});
    offer(P010, FullHd, {30, 60});
    return device;
}

} // namespace

TEST(CaptureRules, ChoosesAnOfferedMode)
{
    const QVariantMap follows{{"FixResolutionBySource", true}};
    const QVariantMap recorder{{"FixResolutionBySource", true}, {"FixResolutionBySourceTK208", true}};
    const QVariantMap scaler{{"FixResolutionBySource", true}, {"ProductName", "TK341G2"}};
    const QVariantMap hdr{{"SupportHdrRecord", true}};
    const CaptureMode stored{Yuy2, FullHd, Fps60};
    const struct {
        const char* what;
        QVariantMap capabilities;
        CaptureRules::Request request;
        CaptureMode expected;
    } cases[] = {
        {"nothing stored", {}, {}, {Nv12, FullHd, Fps60}},
        {"the product's format", {{"DefaultFormat", Yuy2}}, {}, stored},
        {"stored", {}, {{Yuy2, Hd, Fps30}, {Qhd, 6000}}, {Yuy2, Hd, Fps30}},
        {"stored but not offered", {}, {{Yuy2, Uhd, Fps30}}, {Nv12, FullHd, Fps60}},
        {"no signal", follows, {stored}, stored},
        {"another signal", follows, {stored, {Hd, 6000}}, {Yuy2, Hd, Fps60}},
        {"large and fast", follows, {stored, {Qhd, 12000}}, {Nv12, Qhd, Fps60}},
        {"4K scaled down", follows, {stored, {Uhd, 6000}}, stored},
        {"4K at a lower rate", follows, {{Nv12, Hd, Fps60}, {Uhd, 6000}}, {Nv12, Uhd, Fps30}},
        {"the recorder's 4K", recorder, {{Nv12, Hd, Fps60}, {Uhd, 5994}}, {Nv12, FullHd, Fps60}},
        {"a card that scales", scaler, {stored, {Hd, 6000}}, stored},
        {"HDR", hdr, {.stored = {Nv12, Qhd, Fps30}, .hdrGraph = true}, {P010, FullHd, Fps30}},
        {"HDR without support", {}, {.stored = stored, .hdrGraph = true}, stored},
        {"a new second input", {}, {.partnerIsLarge = true}, {Nv12, Hd, Fps60}},
        {"a stored second input", {}, {.stored = stored, .partnerIsLarge = true}, stored},
        {"the input that yields", {}, {stored, {}, false, true, true}, {Yuy2, Hd, Fps60}},
    };
    for (const auto& [what, capabilities, request, expected] : cases)
        EXPECT_EQ(CaptureRules::choose(card(), {{}, capabilities, {}}, request), expected) << what;
}

TEST(FramingRules, TheZoomWindowFollowsTheDragInsideThePicture)
{
    const struct {
        QSize source;
        int zoom;
        QPointF move;
        int flip;
        QMargins crop;
    } cases[] = {
        {FullHd, 200, {0, 0}, 0, {480, 270, 480, 270}},  {FullHd, 200, {100, 0}, 0, {280, 270, 680, 270}},
        {FullHd, 200, {100, 0}, 1, {480, 470, 480, 70}}, {FullHd, 200, {100, 0}, 4, {680, 270, 280, 270}},
        {FullHd, 200, {1000, 0}, 0, {0, 270, 960, 270}}, {Hd, 150, {10, 5}, 0, {194, 110, 234, 130}},
        {FullHd, 100, {50, 50}, 0, {0, 0, 0, 0}},
    };
    for (const auto& [source, zoom, move, flip, crop] : cases)
        EXPECT_EQ(
            OverlayRules::zoomCrop(source, float(zoom), FramingRules::pan(source, zoom, {}, move, flip)),
            crop)
            << zoom << " % with flip " << flip;
    EXPECT_EQ(FramingRules::turned({700, 0, 540, 960}), QRect(490, 210, 960, 540));
}

TEST(FramingRules, FillsTheCanvasWithATurnedSource)
{
    const struct {
        QSize canvas;
        int percent, flip;
        QMargins crop;
    } cases[] = {
        {{1080, 1350}, 0, 1, {0, 0, 569, 0}},
        {{1080, 1350}, 100, 1, {569, 0, 0, 0}},
        {{1080, 1350}, 50, 1, {285, 0, 284, 0}},
        {{1080, 1350}, 20, 3, {456, 0, 113, 0}},
        {{1080, 1350}, 20, 6, {113, 0, 456, 0}}, // the source's left edge is at the top, as with 1
        {{1080, 1350}, 20, 7, {456, 0, 113, 0}},
        {{1080, 1350}, 50, 0, {}},
        {{1080, 2400}, 50, 1, {}},
    };
    for (const auto& [canvas, percent, flip, crop] : cases)
        EXPECT_EQ(FramingRules::fillCrop(FullHd, canvas, percent, flip), crop)
            << percent << " % with flip " << flip;
    EXPECT_EQ(FramingRules::centerColumn(FullHd, FullHd), QRect(656, 0, 608, 1080));
    EXPECT_EQ(FramingRules::sideBand(FullHd, FullHd, true), QRect(1264, 0, 656, 1080));
    EXPECT_TRUE(FramingRules::sideBand(FullHd, FullHd.transposed(), false).isEmpty());
}
