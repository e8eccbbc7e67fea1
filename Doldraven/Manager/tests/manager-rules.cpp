// The managers' plain functions: placement, stacking order, target matching and the audio rules.
#include "Doldraven/Manager/Audio/AudioRules.h"
#include "Doldraven/Manager/Graph/CaptureTargets.h"
#include "Doldraven/Manager/Graph/OverlayRules.h"
#include "Doldraven/Manager/GraphTypes.h"
#include "Doldraven/Manager/SdkText.h"
#include <QDebug>
#include <gtest/gtest.h>

namespace {

constexpr QSize Canvas(1920, 1080);

template <class T>
std::string show(const T& value)
{
    return QDebug::toString(value).toStdString();
}

TEST(OverlayRules, ClampKeepsSourcesLargeEnoughAndOnTheCanvas)
{
    const std::pair<QRect, QRect> cases[] = {
        {{10, 20, 100, 50}, {10, 20, 384, 192}},    // width dominates
        {{10, 20, 50, 100}, {10, 20, 108, 216}},    // height dominates
        {{10, 20, 160, 90}, {10, 20, 384, 216}},    // the canvas's own aspect ratio
        {{0, 0, 4000, 3000}, {0, 0, 4000, 3000}},   // larger than the canvas is allowed
        {{-500, 0, 400, 225}, {-304, 0, 400, 225}}, // left
        {{1900, 0, 400, 225}, {1824, 0, 400, 225}}, // right
        {{0, -900, 400, 225}, {0, -171, 400, 225}}, // top
        {{0, 5000, 400, 225}, {0, 1026, 400, 225}}, // bottom
        {{-350, 0, 100, 50}, {-288, 0, 384, 192}},  // moved with the enlarged size
    };
    for (const auto& [given, expected] : cases)
        EXPECT_EQ(show(OverlayRules::clamp(given, Canvas)), show(expected));
}

TEST(OverlayRules, NewSourcesAreFittedAndGoRoundTheCorners)
{
    const auto place = [](QSize natural, int others) {
        return OverlayRules::cascade(OverlayRules::fit(natural, Canvas), Canvas, others);
    };
    EXPECT_EQ(show(place({4000, 3000}, 0)), show(QRect{0, 0, 1440, 1080}));
    EXPECT_EQ(show(place({64, 16}, 0)), show(QRect{0, 0, 1920, 480}));
    EXPECT_EQ(show(place({9000, 1}, 1)), show(QRect{0, 0, 960, 1}));

    int others = 0;
    for (const QRect& expected :
         {QRect(0, 0, 1920, 1080), QRect(0, 0, 960, 540), QRect(960, 0, 960, 540), QRect(0, 540, 960, 540),
          QRect(960, 540, 960, 540), QRect(480, 270, 960, 540), QRect(0, 0, 960, 540)})
        EXPECT_EQ(show(place({1280, 720}, others++)), show(expected));
}

TEST(OverlayRules, ReplacedAndResizedSourcesKeepCenterAndScale)
{
    EXPECT_EQ(OverlayRules::fitInto({100, 100}, {100, 50, 640, 360}), QRect(240, 50, 360, 360));
    EXPECT_EQ(OverlayRules::fitInto({641, 360}, {100, 50, 640, 360}), QRect(100, 50, 640, 360));
    EXPECT_EQ(OverlayRules::centeredOn({480, 270, 960, 540}, {1280, 1024}), QRect(320, 28, 1280, 1024));
    EXPECT_EQ(OverlayRules::rescale({400, 300}, {800, 600}, {1600, 300}, false), QSizeF(800, 150));
    EXPECT_EQ(OverlayRules::rescale({300, 400}, {800, 600}, {1600, 300}, true), QSizeF(150, 800));
    EXPECT_EQ(OverlayRules::rescale({400, 300}, {-1, -1}, {1600, 300}, false), QSizeF(400, 300));
}

TEST(OverlayRules, AWindowGrowsUpToTheEdgeOfTheCanvas)
{
    const std::tuple<QSizeF, QRect, QSize> cases[] = {
        {{1280, 720}, {0, 0, 640, 360}, {1280, 720}},     {{3840, 1080}, {0, 0, 1920, 1080}, {1920, 540}},
        {{1920, 1080}, {960, 540, 960, 540}, {960, 540}}, // from a corner
        {{1280, 720}, {1600, 0, 640, 360}, {640, 360}},   // half of it is beyond the edge
        {{320, 180}, {1600, 900, 640, 360}, {320, 180}},  // it gets smaller
    };
    for (const auto& [grown, current, expected] : cases)
        EXPECT_EQ(OverlayRules::stopAtEdge(grown, current, Canvas), expected) << show(grown);
}

TEST(OverlayRules, ACanvasOfAnotherShapeDoesNotDistortItsSources)
{
    const std::tuple<QRect, QSize, QRect> cases[] = {
        {{0, 0, 2560, 1080}, {2560, 1080}, {320, 0, 1920, 1080}},
        {{1280, 540, 1280, 540}, {2560, 1080}, {1440, 540, 960, 540}},
        {{10, 20, 160, 90}, {1280, 720}, {10, 20, 160, 90}}};
    for (const auto& [scaled, canvas, expected] : cases)
        EXPECT_EQ(show(OverlayRules::withoutStretch(scaled, Canvas, canvas)), show(expected));
}

TEST(OverlayRules, ZoomWindowStaysInsideTheSource)
{
    const std::tuple<float, QPointF, QMargins> cases[] = {
        {100, {}, {0, 0, 0, 0}},
        {50, {100, 100}, {0, 0, 0, 0}},
        {200, {}, {480, 270, 480, 270}},
        {200, {100, 100}, {0, 0, 960, 540}},
        {400, {5000, 540}, {1440, 405, 0, 405}},
    };
    for (const auto& [zoom, center, expected] : cases)
        EXPECT_EQ(show(OverlayRules::zoomCrop(Canvas, zoom, center)), show(expected));
}

TEST(OverlayRules, ReorderAppliesConsistentMovesOnly)
{
    using Order = std::optional<QList<int>>;
    const std::tuple<QList<int>, OverlayRules::Moves, Order> cases[] = {
        {{1, 2, 3, 4, 5}, {{3, 5}, {5, 3}}, Order({0, 1, 4, 3, 2})},
        {{2, 7, 9}, {{9, 1}}, Order({2, 0, 1})},
        {{2, 7, 9}, {}, Order({0, 1, 2})},
        {{1, 2, 3}, OverlayRules::companionMoves({1, 2, 3}, 0, -1, 2), Order({2, 0, 1})},
        {{1, 2, 3, 4}, OverlayRules::companionMoves({1, 2, 3, 4}, 0, 2, 3), Order({2, 3, 0, 1})},
        // A gap in the order, and companions that are in place already.
        {{2, 3, 4}, OverlayRules::companionMoves({2, 3, 4}, 0, -1, 2), Order({2, 0, 1})},
        {{1, 2, 3}, OverlayRules::companionMoves({1, 2, 3}, 1, -1, 0), Order({0, 1, 2})},
        {{3, 5, 6, 8}, OverlayRules::companionMoves({3, 5, 6, 8}, 1, 0, 3), Order({0, 3, 1, 2})},
        {{}, {}, std::nullopt},
        {{0, 0}, {}, std::nullopt},
        {{1, 2}, {{3, 1}}, std::nullopt},
        {{1, 2}, {{1, 0}}, std::nullopt},
        {{1, 2}, {{1, 3}}, std::nullopt},
        {{1, 2}, {{1, 2}, {2, 2}}, std::nullopt},
        {{1, 2}, {{1, 2}, {1, 1}}, std::nullopt},
    };
    for (const auto& [zOrders, moves, expected] : cases)
        EXPECT_EQ(OverlayRules::reorder(zOrders, moves), expected) << show(zOrders) << show(moves);
}

TEST(CaptureTargets, OneOfTwoEqualMonitorsIsNeverTakenForTheOther)
{
    const CaptureTargets::Screen first{0, toQvxWString("Twin"), {1920, 1080}};
    const CaptureTargets::Screen second{1, toQvxWString("Twin"), {1920, 1080}};
    const CaptureTargets both{{first, second}, {}, {{0, "DP-1"}, {1, "DP-2"}}};
    const CaptureTargets onlySecond{{first}, {}, {{0, "DP-2"}}}; // it has moved up
    EXPECT_EQ(both.distinguishingConnector(second), "DP-2");
    EXPECT_EQ(onlySecond.distinguishingConnector(first), "");

    EXPECT_EQ(both.findScreen("Twin_1_800_600", "DP-2").mIndex, 1);
    EXPECT_EQ(both.findScreen("Twin_0_1920_1080", "DP-2").mIndex, 1);
    EXPECT_EQ(both.findScreen("Twin_1_800_600", {}).mIndex, -1);
    EXPECT_EQ(onlySecond.findScreen("Twin_1_1920_1080", "DP-2").mIndex, 0);
    EXPECT_EQ(onlySecond.findScreen("Twin_0_1920_1080", "DP-1").mIndex, -1);
}

TEST(CaptureTargets, StoredSourcesFindTheirOwnScreen)
{
    const CaptureTargets targets{
        {{0, toQvxWString("DP_1"), {2560, 1440}}, {1, toQvxWString("HDMI"), {1920, 1080}}}, {}, {}};
    EXPECT_EQ(CaptureTargets::descriptor({1, {}, {2560, 1440}}), "None_1_2560_1440");
    const std::pair<QString, int> screens[] = {
        {"HDMI_1_1920_1080", 1}, {"DP_1_1_800_600", 0}, {"VGA_0_2560_1440", -1}, {"", -1}};
    for (const auto& [stored, index] : screens)
        EXPECT_EQ(targets.findScreen(stored, {}).mIndex, index) << show(stored);
}

// The program "viewer" is process 80, "mail" 70 and "game" 30.
TEST(WindowChoice, ASourceNeverTakesAWindowThatMayBePrivate)
{
    const auto window = [](int handle, const char* program, const char* title) {
        return WindowChoice::Window{std::uint64_t(handle), toQvxWString(program), toQvxWString(title)};
    };
    const auto inbox = window(7, "mail", "Inbox");
    const auto first = window(8, "viewer", "Slides"), second = window(9, "viewer", "Slides");
    const vc::screen::WindowLife sinceStart{1, 0};
    const WindowChoice::Stored slides{9, 80, "viewer", "Slides"};
    const struct {
        const char* what;
        WindowChoice desktop;
        WindowChoice::Stored source;
        int expected;
    } cases[] = {
        {"the handle decides between equal titles",
         {{first, second}, {{{8, 80}, sinceStart}, {{9, 80}, sinceStart}}},
         slides,
         9},
        {"it was renamed",
         {{first, second}, {{{8, 80}, sinceStart}, {{9, 80}, sinceStart}}},
         {9, 80, "viewer", "Old"},
         9},
        {"it was minimised", {{first}, {{{8, 80}, sinceStart}, {{9, 80}, sinceStart}}}, slides, -1},
        {"it was minimised, and another one opened",
         {{first}, {{{8, 80}, {3, 0}}, {{9, 80}, {1, 0}}}},
         slides,
         -1},
        {"it has closed beside another one", {{first}, {{{8, 80}, {2, 0}}, {{9, 80}, {1, 3}}}}, slides, -1},
        {"it has closed and opened again at once",
         {{first}, {{{8, 81}, {3, 0}}, {{9, 80}, {1, 3}}}},
         slides,
         8},
        {"it opened again later", {{first}, {{{8, 81}, {5, 0}}, {{9, 80}, {1, 3}}}}, slides, 8},
        {"it opened again with the same handle",
         {{second}, {{{9, 80}, {1, 3}}, {{9, 81}, {5, 0}}}},
         slides,
         9},
        {"its handle belongs to another program, and a namesake was there before",
         {{inbox, first}, {{{7, 80}, {1, 4}}, {{7, 70}, {5, 0}}, {{8, 80}, {2, 0}}}},
         {7, 80, "viewer", "Slides"},
         -1},
        {"its handle belongs to another program, and it opened again",
         {{inbox, first}, {{{7, 80}, {1, 4}}, {{7, 70}, {5, 0}}, {{8, 80}, {6, 0}}}},
         {7, 80, "viewer", "Slides"},
         8},
        {"it closed before the program started",
         {{inbox, first}, {{{7, 70}, sinceStart}, {{8, 80}, sinceStart}}},
         slides,
         8},
        {"another source has the namesake",
         {{first, second}, {{{8, 80}, {5, 0}}, {{9, 80}, {5, 0}}}, {{8, {4}}}},
         {3, 80, "viewer", "Slides"},
         9},
        {"a source of the same window has the namesake",
         {{first, second}, {{{8, 80}, {5, 0}}, {{9, 80}, {5, 0}}}, {{8, {3}}}},
         {3, 80, "viewer", "Slides"},
         8},
        {"a source of the same window has had another one in between",
         {{first, second}, {{{8, 80}, {5, 0}}, {{9, 80}, {5, 0}}}, {{8, {2, 4}}}, {2}},
         {3, 80, "viewer", "Slides"},
         8},
        {"nothing has its title",
         {{inbox, first}, {{{7, 70}, sinceStart}, {{8, 80}, sinceStart}}},
         {3, 30, "game", "Game"},
         -1},
        {"nothing is stored",
         {{inbox, window(6, "viewer", "")}, {{{6, 80}, sinceStart}, {{7, 70}, sinceStart}}},
         {},
         -1},
    };
    for (const auto& test : cases)
        EXPECT_EQ(int(test.desktop.find(test.source).mHandle), test.expected) << test.what;
}

TEST(AudioRules, VolumeFollowsTheSliderCurve)
{
    const std::pair<int, float> cases[] = {{100, 0}, {90, -3.6f}, {75, -9}, {50, -20}, {30, -30}, {15, -40},
                                           {5, -55}, {2, -78},    {1, -96}, {0, -96},  {-5, -96}, {125, 9}};
    for (const auto& [percent, db] : cases)
        EXPECT_NEAR(AudioRules::volumePercentToDb(percent), db, 0.01) << percent;
    for (int percent = 2; percent <= 100; ++percent)
        EXPECT_EQ(AudioRules::volumeDbToPercent(AudioRules::volumePercentToDb(percent)), percent);
    EXPECT_EQ(AudioRules::volumeDbToPercent(-100), 0);
}

TEST(AudioRules, MicrophonesAreTriedStoredFirstThenDefault)
{
    QList<AudioDeviceInfo> devices{{{.strId = "a", .strName = "Headset"}},
                                   {{.strId = "b", .strName = "Card (NOT TO USE)"}},
                                   {{.strId = "c", .strName = "Desk"}},
                                   {{.strId = "d", .strName = "Webcam"}}};
    devices[2].bIsDefault = true;
    EXPECT_EQ(AudioRules::microphoneCandidates(devices, "d"), QStringList({"d", "c", "a"}));
    EXPECT_EQ(AudioRules::microphoneCandidates(devices, "gone"), QStringList({"c", "a", "d"}));
    devices[2].strName = "Vireocast Virtual Microphone";
    EXPECT_EQ(AudioRules::microphoneCandidates(devices, ""), QStringList({"a", "d"}));
}

TEST(AudioRules, OffersEachUnusedDeviceOnce)
{
    const QList<AudioDeviceInfo> devices{{{.strId = "a", .strName = "Headset"}},
                                         {{.strId = "b", .strName = "Vireocast Virtual Microphone"}},
                                         {{.strId = "c", .strName = "Desk"}}};
    const auto idsOf = [](const QList<AudioRules::Choice>& choices) {
        QStringList ids;
        for (const AudioRules::Choice& choice : choices) ids << choice.deviceId;
        return ids;
    };
    const QString both = DefaultSpeakerId;
    const struct {
        QStringList used, inputs, outputs; // "c" is the default output
    } cases[] = {
        {{}, {"a", "c"}, {both, "a", "c"}},
        {{"a"}, {"c"}, {both, "c"}},
        {{"c"}, {"a"}, {"a"}},
        {{both}, {"a", "c"}, {"a"}},
    };
    for (const auto& [used, inputs, outputs] : cases) {
        EXPECT_EQ(idsOf(AudioRules::unusedInputs(devices, used)), inputs) << show(used.join(' '));
        EXPECT_EQ(idsOf(AudioRules::unusedOutputs(devices, "c", used)), outputs) << show(used.join(' '));
    }
    EXPECT_EQ(idsOf(AudioRules::unusedOutputs(devices, "", {})), QStringList({"a", "c"}));
}

TEST(AudioRules, ACardIsCapturedInTheFormatOfItsInput)
{
    QVXSDK::QvxList<QVXSDK::Device::QvxAudioDeviceCapability> offered;
    EXPECT_EQ(AudioRules::captureFormat(offered, std::nullopt), AudioRules::CaptureFormat());
    for (const auto& [rate, counts] : {std::pair{44100, QList{2, 8}}, {48000, QList{2, 6, 8}}}) {
        QVXSDK::Device::QvxAudioDeviceCapability capability{QVXSDK::AUDIO_FORMAT_S16LE, rate};
        for (const int count : counts) capability.mChannels.pushBack(count);
        offered.pushBack(capability);
    }
    using Input = AudioRules::InputSignal;
    const std::tuple<std::optional<Input>, int, int> cases[] = {
        {std::nullopt, 44100, 2}, // a microphone
        {Input{}, 48000, 2},      // no signal
        {Input{true, 48000, 6}, 48000, 6},
        {Input{true, 44100, 6}, 44100, 8},
        {Input{true, 48000, 0}, 48000, 2}, // the card does not count channels
        {Input{true, 0, 8}, 44100, 8},     // nor know the rate
        {Input{true, 32000, 8}, 44100, 2}, // nothing fits
    };
    for (const auto& [input, rate, channels] : cases) {
        const AudioRules::CaptureFormat format = AudioRules::captureFormat(offered, input);
        EXPECT_EQ(std::pair(format.sampleRate, format.channels), std::pair(rate, channels));
    }
}

} // namespace
