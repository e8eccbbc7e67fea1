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

void offer(VideoFormats::Device& device, int format, QSize size, std::initializer_list<unsigned> rates)
{
    Device::QvxVideoDeviceCapability capability{QvxVideoFormat(format), {size.width(), size.height()}};
    for (const unsigned rate : rates) capability.mFrameRates.pushBack({{rate, 1}, {rate, 1}});
    device.mCapabilities.pushBack(capability);
}

VideoFormats::Device card()
{
    VideoFormats::Device device;
    for (const int format : {Yuy2, Nv12})
        for (const QSize size : {Hd, FullHd, Qhd}) offer(device, format, size, {30, 60});
    offer(device, Nv12, Uhd, {30});
    offer(device, P010, FullHd, {30, 60});
    return device;
}

} // namespace

TEST(CaptureRules, ChoosesAnOfferedMode)
{
    const QVariantMap follows{{"FixResolutionBySource", true}};
    const QVariantMap recorder{{"FixResolutionBySource", true}, {"FixResolutionBySourceTK208", true}};
    const QVariantMap scaler{{"FixResolutionBySource", true}, {"ScalesYuy2", true}};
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
        {"a slow link", follows, {stored, {Hd, 6000}, false, false}, stored},
        {"a new source on a slow link", follows, {{}, {Hd, 6000}, false, false}, {Nv12, Hd, Fps60}},
        {"a card that scales", scaler, {stored, {Hd, 6000}}, stored},
        {"HDR", hdr, {.stored = {Nv12, Qhd, Fps30}, .hdrGraph = true}, {P010, FullHd, Fps30}},
        {"HDR without support", {}, {.stored = stored, .hdrGraph = true}, stored},
        {"a new second input", {}, {.partnerIsLarge = true}, {Nv12, Hd, Fps60}},
        {"a stored second input", {}, {.stored = stored, .partnerIsLarge = true}, stored},
        {"the input that yields", {}, {stored, {}, false, true, true, true}, {Yuy2, Hd, Fps60}},
    };
    for (const auto& [what, capabilities, request, expected] : cases)
        EXPECT_EQ(CaptureRules::choose(card(), {{}, capabilities, {}}, request), expected) << what;
}

// The modes of ordinary webcams.
TEST(CaptureRules, ANewCameraIsSmoothBeforeItIsLarge)
{
    constexpr int Jpeg = VIDEO_FORMAT_JPEG;
    constexpr QSize Vga{640, 480}, FiveMegapixels{2592, 1944};
    struct Offered {
        int format;
        QSize size;
        std::initializer_list<unsigned> rates;
    };
    const struct {
        const char* what;
        std::initializer_list<Offered> modes;
        CaptureMode expected;
    } cases[] = {
        {"raw video at 5",
         {{Yuy2, Vga, {30}}, {Yuy2, FullHd, {5}}, {Jpeg, FullHd, {25}}},
         {Jpeg, FullHd, {25, 1}}},
        {"5 megapixels at 15", {{Jpeg, FiveMegapixels, {15}}, {Jpeg, FullHd, {30}}}, {Jpeg, FullHd, Fps30}},
        {"raw video only", {{Yuy2, Hd, {10}}, {Yuy2, Vga, {30}}}, {Yuy2, Vga, Fps30}},
        {"slow only", {{Yuy2, Hd, {10}}, {Yuy2, Vga, {15}}}, {Yuy2, Hd, {10, 1}}},
    };
    for (const auto& [what, modes, expected] : cases) {
        VideoFormats::Device device;
        for (const auto& [format, size, rates] : modes) offer(device, format, size, rates);
        EXPECT_EQ(CaptureRules::choose(device, {{}, {}, {}}, {}), expected) << what;
    }
}

TEST(CaptureRules, HdrInAnotherSizeIsNotLargerThanTheSignal)
{
    VideoFormats::Device device = card();
    offer(device, P010, Uhd, {30});
    const CaptureRules::Request request{
        .stored = {P010, Qhd, Fps30}, .signal = {Qhd, 3000}, .hdrGraph = true};
    const auto choose = [&](bool follows) {
        const QVariantMap capabilities{{"SupportHdrRecord", true}, {"FixResolutionBySource", follows}};
        return CaptureRules::choose(device, {{}, capabilities, {}}, request);
    };
    EXPECT_EQ(choose(true), (CaptureMode{P010, FullHd, Fps30}));
    EXPECT_EQ(choose(false), (CaptureMode{P010, Uhd, Fps30}));
}

TEST(CaptureRules, OffersTheModesThatTheDeviceCanBeOpenedIn)
{
    const QVariantMap follows{{"FixResolutionBySource", true}};
    const QVariantMap recorder{{"FixResolutionBySource", true}, {"FixResolutionBySourceTK208", true}};
    const QVariantMap scaler{{"FixResolutionBySource", true}, {"ScalesYuy2", true}};
    const QList<int> all{Nv12, Yuy2, P010};
    const CaptureMode hd{Nv12, Hd, Fps30}, fullHd{Yuy2, FullHd, Fps60};
    const struct {
        const char* what;
        QVariantMap capabilities;
        CaptureRules::Request current;
        CaptureMode wanted;
        QList<int> formats;
        QList<QSize> resolutions;
        CaptureMode chosen;
    } cases[] = {
        {"a camera", {}, {hd}, hd, all, {Uhd, Qhd, FullHd, Hd}, hd},
        {"another format", {}, {hd}, {Yuy2, Uhd, Fps30}, all, {Qhd, FullHd, Hd}, {Yuy2, FullHd, Fps30}},
        {"a slower size", {}, {fullHd}, {Nv12, Uhd, Fps60}, all, {Uhd, Qhd, FullHd, Hd}, {Nv12, Uhd, Fps30}},
        {"no such format", {{"DefaultFormat", Yuy2}}, {hd}, {}, all, {Qhd, FullHd, Hd}, fullHd},
        {"a signal", follows, {fullHd, {FullHd, 6000}}, fullHd, all, {FullHd}, fullHd},
        {"no signal", follows, {fullHd}, fullHd, all, {Qhd, FullHd, Hd}, fullHd},
        {"a slow link", follows, {hd, {FullHd, 6000}, false, false}, hd, all, {Uhd, Qhd, FullHd, Hd}, hd},
        {"large and fast",
         follows,
         {{Nv12, Qhd, Fps60}, {Qhd, 12000}},
         fullHd,
         {Nv12},
         {Qhd},
         {Nv12, Qhd, Fps60}},
        {"4K",
         follows,
         {{Nv12, Uhd, Fps30}, {Uhd, 3000}},
         {Nv12, FullHd, Fps30},
         all,
         {Uhd, FullHd},
         {Nv12, FullHd, Fps30}},
        {"the recorder's 4K", recorder, {fullHd, {Uhd, 5994}}, fullHd, all, {FullHd}, fullHd},
        {"a card that scales",
         scaler,
         {fullHd, {FullHd, 6000}},
         {Yuy2, Hd, Fps60},
         all,
         {FullHd, Hd},
         {Yuy2, Hd, Fps60}},
        {"a mode that is in use", scaler, {fullHd, {Hd, 6000}}, fullHd, all, {FullHd, Hd}, fullHd},
    };
    for (const auto& [what, capabilities, current, wanted, formats, resolutions, chosen] : cases) {
        const auto offer = CaptureRules::offer(card(), {{}, capabilities, {}}, current, wanted);
        EXPECT_EQ(offer.formats, formats) << what;
        EXPECT_EQ(offer.resolutions, resolutions) << what;
        EXPECT_EQ(offer.chosen, chosen) << what;
        EXPECT_FALSE(offer.isFormatFixed) << what;
    }

    const DeviceInfoController hdr({}, {{"SupportHdrRecord", true}}, {});
    const auto offer = CaptureRules::offer(card(), hdr, {.stored = hd, .hdrGraph = true}, hd);
    EXPECT_TRUE(offer.isFormatFixed);
    EXPECT_EQ(offer.chosen, (CaptureMode{P010, FullHd, Fps30}));
    EXPECT_EQ(offer.rates, (QList<QSize>{Fps60, Fps30}));
    VideoFormats::Device eightBit;
    eightBit.mCapabilities.pushBack(card().mCapabilities.at(1));
    EXPECT_FALSE(CaptureRules::offer(eightBit, hdr, {.hdrGraph = true}, {}).isFormatFixed);
    EXPECT_EQ(CaptureRules::choose(eightBit, hdr, {.stored = {Yuy2, FullHd, Fps30}, .hdrGraph = true}),
              (CaptureMode{Yuy2, FullHd, Fps30}));
    EXPECT_TRUE(CaptureRules::offer({}, hdr, {}, hd).formats.isEmpty());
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
    const QSize upright = FullHd.transposed();
    EXPECT_EQ(FramingRules::fillCrop(upright, FullHd, 0, 0), QMargins(0, 0, 0, 1312));
    EXPECT_EQ(FramingRules::fillCrop(upright, FullHd, 0, 2), QMargins(0, 1312, 0, 0));
    EXPECT_EQ(FramingRules::centerColumn(upright, FullHd), QRect(656, 0, 608, 1080));
    EXPECT_EQ(FramingRules::sideBand(upright, FullHd, true), QRect(1264, 0, 656, 1080));
    EXPECT_TRUE(FramingRules::sideBand(upright, upright, false).isEmpty());
}
