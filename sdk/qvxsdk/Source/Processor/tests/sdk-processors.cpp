// The effect sets that plug-ins read, change and write back.
#include <gtest/gtest.h>
#include <qvxsdk/Source/Event/QvxSourceEventMessage.h>
#include <qvxsdk/Source/Processor/Audio/QvxAudioProcessorParam.h>
#include <qvxsdk/Source/Processor/Video/QvxVideoProcessorParam.h>

using namespace QVXSDK;
using namespace QVXSDK::Source::Processor;
using namespace QVXSDK::Source::Processor::Audio;
using namespace QVXSDK::Source::Processor::Video;

TEST(Processors, SlotKeepsItsStateWhenAChangeDoesNotFit)
{
    QvxAudioProcessorParam set;
    QvxAudioPitchProcessor pitch;
    pitch.semitone = 3;
    EXPECT_EQ(set.updateProcessor(pitch), WRONG_STATE);
    EXPECT_EQ(set.getProcessor(PITCH), nullptr);
    EXPECT_EQ(set.enableProcessor(pitch), SUCCESS);
    pitch.semitone = 5;
    EXPECT_EQ(set.enableProcessor(pitch), WRONG_STATE);
    EXPECT_EQ(static_cast<const QvxAudioPitchProcessor*>(set.getProcessor(PITCH))->semitone, 3);
    EXPECT_EQ(set.updateProcessor(pitch), SUCCESS);
    EXPECT_EQ(static_cast<const QvxAudioPitchProcessor*>(set.getProcessor(PITCH))->semitone, 5);
    EXPECT_FALSE(set.isProcessorEnabled(REVERB)) << "one element serves both, but each has a slot";
    EXPECT_EQ(set.disableProcessor(PITCH), SUCCESS);
    EXPECT_EQ(set.disableProcessor(PITCH), WRONG_STATE);
    EXPECT_EQ(set.getProcessor(PITCH), nullptr);
    for (int type : {-1, 1, 99}) EXPECT_EQ(set.disableProcessor(QvxAudioProcessorType(type)), NOT_SUPPORTED);

    QvxVideoProcessorParam video;
    EXPECT_EQ(video.enableProcessor(QvxVideoBlurProcessor()), SUCCESS);
    EXPECT_EQ(video.enableProcessor(QvxVideoBlurProcessor()), WRONG_STATE);
    for (int type : {0, 3, 13, 99})
        EXPECT_EQ(video.disableProcessor(QvxVideoProcessorType(type)), NOT_SUPPORTED);
}

TEST(Processors, CopiesShareNothing)
{
    QvxList<QvxEqualizerFrequency> bands;
    bands.pushBack({100, 50});
    bands.pushBack({1000, 500});
    QvxAudioEqualizerProcessor equalizer;
    equalizer.equalizer = QvxAudioEqualizer(bands);
    QvxAudioProcessorParam set;
    EXPECT_EQ(set.enableProcessor(equalizer), QVXSDK::SUCCESS);
    QvxAudioProcessorParam copy = set;
    EXPECT_EQ(equalizer.equalizer.setGain(1, -3.5f), SUCCESS);
    EXPECT_EQ(copy.updateProcessor(equalizer), QVXSDK::SUCCESS);

    float gain = -1;
    const auto gainIn = [&](const QvxAudioProcessorParam& param) {
        EXPECT_EQ(static_cast<const QvxAudioEqualizerProcessor*>(param.getProcessor(EQUALIZER))
                      ->equalizer.getGain(1, gain),
                  QVXSDK::SUCCESS);
        return gain;
    };
    EXPECT_EQ(gainIn(set), 0.0f);
    EXPECT_EQ(gainIn(copy), -3.5f);
    EXPECT_EQ(equalizer.equalizer.setGain(1, 12.01f), INVALID_PARAMETER);
    EXPECT_EQ(equalizer.equalizer.setGain(2, 0), INVALID_PARAMETER);
    EXPECT_EQ(equalizer.equalizer.setGain(-1, 0), INVALID_PARAMETER);
}

TEST(Processors, ValidityFollowsTheRanges)
{
    QvxSuperResolutionVideoProcessor larger;
    EXPECT_FALSE(larger.isValid()) << "no output size yet";
    larger.outputWidth = 1920;
    larger.outputHeight = 1080;
    EXPECT_TRUE(larger.isValid());
    larger.qualityLevel = 5;
    EXPECT_FALSE(larger.isValid());

    QvxNoiseGateAudioProcessor gate;
    gate.ratio = 0.5f;
    EXPECT_TRUE(gate.isValid()) << "one setting in range is enough";
    gate.threshold = gate.range = 1.0f;
    gate.attackTime = gate.releaseTime = 0.0f;
    EXPECT_FALSE(gate.isValid());

    QvxVideoFaceStickerProcessor sticker;
    sticker.stickerFile.setString(u"/nowhere/at/all.json");
    EXPECT_FALSE(sticker.isValid());
    QvxVideoChromaKeyBGRMProcessor key;
    EXPECT_TRUE(key.isValid());
    key.edgeSmoothLevel = -1;
    EXPECT_FALSE(key.isValid());
    QvxSettingRange<float> range;
    QvxVideoChromaKeyBGRMProcessor::getShadowSmoothRange(range);
    EXPECT_FLOAT_EQ(range.mDefaultValue, 0.6f);
}

TEST(SourceEvents, MessagesAreReadOnlyAsWhatTheyAre)
{
    QvxResolution size{1, 2};
    EXPECT_EQ(Source::Event::QvxSourceEventMessage::parseSizeChanged(nullptr, size), INVALID_PARAMETER);
    EXPECT_EQ(size, (QvxResolution{1, 2}));
}
