#include "Doldraven/UiController/Voice/VoiceRings.h"
#include "Doldraven/UiController/Voice/VoiceWaveformThreadWidget.h"
#include "tests/ui/UiTest.h"

namespace {

double decibels(float loudness)
{
    return (loudness - 1) * 96;
}

VoiceRings afterSeconds(int seconds, float loudness)
{
    VoiceRings rings;
    for (int step = 0; step < seconds * 1000 / VoiceRings::stepMs; ++step) rings.step(loudness);
    return rings;
}

TEST(LoudnessMix, SumsThePowerOfTheDevicesThatStillReport)
{
    LoudnessMix mix;
    EXPECT_NEAR(decibels(mix.report("a", {}, false, 0)), -96, 0.01);
    EXPECT_NEAR(decibels(mix.report("a", {-30, -6}, false, 0)), -6, 0.01);
    EXPECT_NEAR(decibels(mix.report("b", {-6}, false, 500)), -3, 0.02);
    EXPECT_NEAR(decibels(mix.report("b", {-40}, false, 501)), -40, 0.01);
    EXPECT_NEAR(decibels(mix.report("b", {-20}, true, 502)), -20, 0.01);
    EXPECT_EQ(mix.report("c", {12}, false, 503), 1);
}

TEST(VoiceRings, LoudRingsArePinkAndQuietOnesFaintAndBlue)
{
    const auto brightestRing = [](float loudness) {
        const QImage frame = VoiceRingPainter().paint(afterSeconds(4, loudness), {320, 180});
        EXPECT_EQ(frame.pixel(0, 0), qRgb(0, 0, 0));
        QRgb brightest = 0;
        for (int x = 185; x < 260; ++x)
            if (qGray(frame.pixel(x, 90)) > qGray(brightest)) brightest = frame.pixel(x, 90);
        return brightest;
    };
    const QRgb quiet = brightestRing(0), loud = brightestRing(1);
    EXPECT_GT(qBlue(quiet), qRed(quiet));
    EXPECT_GT(qRed(loud), qGreen(loud));
    EXPECT_GT(qGray(loud), 3 * qGray(quiet));
}

TEST(VoiceRings, FramesAreNeverLargerThan320By180)
{
    const std::pair<QSize, QSize> cases[] = {{{1920, 1080}, {320, 180}},
                                             {{100, 400}, {45, 180}},
                                             {{0, 0}, {320, 180}},
                                             {{200, 100}, {200, 100}},
                                             {{9000, 2}, {320, 1}}};
    for (const auto& [widget, frame] : cases)
        EXPECT_EQ(VoiceRingPainter::frameSize(widget), frame) << widget.width();
}

TEST(VoiceView, DrawsWhileShownWhateverHappensToItsSize)
{
    VoiceWaveformThreadWidget view;
    for (const QSize size : {QSize(640, 360), QSize(100, 400), QSize(333, 130)}) {
        uitest::show(view);
        view.resize(size);
        EXPECT_TRUE(uitest::waitFor([&] {
            view.setAudioLevels("microphone", {-3}, false);
            const QImage image = view.grab().toImage();
            return qBlue(image.pixel(image.rect().center())) > 50;
        }));
        view.hide();
        EXPECT_FALSE(view.isRenderThreadRunning());
    }
    view.show(); // it is destroyed while its thread runs
}

} // namespace
