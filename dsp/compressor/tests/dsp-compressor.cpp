#include "dsp/common/tests/measure.h"
#include "dsp/compressor/compressor.h"
#include <gtest/gtest.h>

TEST(Compressor, FollowsItsCurve)
{
    struct Row {
        int ratio;
        float threshold, gain;
    };
    for (const Row& row : {Row{10, -18, 0}, Row{1, -60, 6}, Row{4, -40, 12}, Row{32, -6, -3}}) {
        for (const double level : {-70., -41., -39., -20., -17., -8., 0.}) {
            CCompressorAudioLib compressor(measure::rate, 480);
            compressor.SetCompressorAudioSetting(row.ratio, row.threshold, 6, 60, row.gain);
            measure::Sound sound = measure::square(level, 2);
            compressor.process(sound, FIRST_CHANNEL);
            const double over = std::max(level - row.threshold, 0.);
            EXPECT_NEAR(measure::level(std::span(sound).last(4800)),
                        level - over * (1 - 1. / row.ratio) + row.gain, 0.1)
                << "1:" << row.ratio << " above " << row.threshold << " dB at " << level << " dB";
        }
    }
}

TEST(Compressor, CInterface)
{
    CCompressorAudioLib* handle = CreateCompressorAudio(measure::rate, 480);
    // The channels are independent, and a voice has no hole when the effect is switched on.
    for (const AUDIO_CHANNEL channel : {FIRST_CHANNEL, SECOND_CHANNEL}) {
        measure::Sound loud(481, 0.5f), quiet(481, 0.01f);
        EXPECT_TRUE(CompressorAudioAudioProcessFloat(handle, quiet.data(), channel));
        EXPECT_EQ(quiet, measure::Sound(481, 0.01f));
        EXPECT_TRUE(CompressorAudioAudioProcessFloat(handle, loud.data(), channel));
        EXPECT_LT(loud[479], 0.4f);
        EXPECT_EQ(loud[480], 0.5f) << "beyond the frame";
    }
    std::vector<short> samples(480, 30000);
    SetCompressorAudioSetting(handle, 1, 0, 6, 60, 6);
    for (int i = 0; i < 10; ++i)
        CompressorAudioAudioProcess(handle, std::vector<short>(480).data(), FIRST_CHANNEL);
    EXPECT_TRUE(CompressorAudioAudioProcess(handle, samples.data(), FIRST_CHANNEL));
    EXPECT_EQ(samples.back(), 32767);
    EXPECT_TRUE(UpdateCompressorAudioFrameSize(handle, 0));
    EXPECT_FALSE(CompressorAudioAudioProcessFloat(handle, nullptr, FIRST_CHANNEL));
    EXPECT_FALSE(CompressorAudioAudioProcessFloat(nullptr, nullptr, FIRST_CHANNEL));
    DisposeCompressorAudio(handle);
}
