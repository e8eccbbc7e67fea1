#include "Doldraven/Manager/Output/EncoderChoice.h"
#include "Doldraven/Manager/Output/EncoderLagDetector.h"
#include <gtest/gtest.h>

using namespace QVXSDK::Encoder;
using namespace std::chrono_literals;

namespace {

SupportedEncoders computerWith(const QList<int>& video, const QList<int>& audio = {4, 5},
                               const QList<int>& eightBit = {})
{
    SupportedEncoders supported;
    for (const int id : video) {
        supported.video.append(QvxVideoEncoder(id));
        if (!eightBit.contains(id)) supported.tenBitVideo.append(QvxVideoEncoder(id));
    }
    for (const int id : audio) supported.audio.append(QvxAudioEncoder(id));
    return supported;
}

TEST(EncoderChoice, PrefersHardwareAndFallsBackToH264)
{
    const struct {
        QList<int> listed;
        const char* format;
        bool hdr;
        int expected; // the encoder, or the error code
        QList<int> eightBit = {};
    } cases[] = {
        {{6, 7, 13, 8}, "H.264", false, 8},
        {{6, 7, 13}, "h.264", false, 13},
        {{6, 7}, "other", false, 7},
        {{14, 11, 8}, "hevc", false, 11},
        {{9, 10, 8}, "HEVC", false, 10},
        {{8, 9}, "hevc", false, 9},
        {{6}, "HEVC", false, 6},
        {{15, 12, 22}, "av1", false, 12},
        {{22, 8}, "AV1", false, 22},
        {{11, 8}, "AV1", false, 8},
        {{8, 14}, "H.264", true, 14},
        {{11, 15}, "AV1", true, 15},
        {{11, 22}, "AV1", true, 11},
        {{11, 14, 12, 15}, "AV1", true, 14, {11, 12, 15}},
        {{}, "H.264", false, -1002},
        {{8, 9, 12}, "HEVC", true, -1003},
        {{16, 17}, "HEVC", false, -1004},
    };
    for (const auto& c : cases) {
        QvxVideoEncoder encoder = VIDEO_ENCODER_NONE;
        const OutputResult result =
            findVideoEncoder(computerWith(c.listed, {}, c.eightBit), c.format, c.hdr, encoder);
        EXPECT_EQ(result.ok() ? int(encoder) : result.code, c.expected) << "case " << &c - cases;
    }
}

TEST(EncoderChoice, StreamsInTheStoredFormatAndHdrInHevc)
{
    const struct {
        const char* format;
        bool hdr;
        QvxVideoEncoder expected;
    } cases[] = {{"H.264", false, VIDEO_ENCODER_H264_SOFTWARE},
                 {"HEVC", false, VIDEO_ENCODER_H265_AMD},
                 {"AV1", false, VIDEO_ENCODER_AV1_SOFTWARE},
                 {"AV1", true, VIDEO_ENCODER_H265_AMD}};
    for (const auto& [format, hdr, expected] : cases) {
        const StreamTargetInfo target{.nWidth = 1280, .nHeight = 720, .nFps = 30, .strEncoder = format};
        const EncoderPlan plan = planStreamEncoder(computerWith({6, 9, 14, 22}), target, {.hdr = hdr});
        EXPECT_EQ(plan.param.mVideoProfile.mEncoder, expected) << format;
    }
}

TEST(EncoderChoice, ChoosesAacForVideoAndMp3ForAudioOnly)
{
    const struct {
        QList<int> video, audio;
        bool audioOnly;
        int expected;
    } cases[] = {
        {{6}, {4, 3}, false, 3}, {{6}, {5, 4}, false, 4}, {{6}, {5}, false, -1006},
        {{6}, {}, false, -1005}, {{}, {5}, true, 5},      {{6}, {4}, true, -1006},
    };
    for (const auto& c : cases) {
        const EncoderPlan plan =
            planRecordEncoder(computerWith(c.video, c.audio), {.audioOnly = c.audioOnly});
        EXPECT_EQ(plan.result.ok() ? int(plan.param.mAudioProfile.mEncoder) : plan.result.code, c.expected)
            << "case " << &c - cases;
    }
}

TEST(EncoderChoice, AdaptsTheStoredAudioBitrateToTheChannels)
{
    const struct {
        int stored, channels, expected;
    } cases[] = {{256, 6, 1152}, {256, 2, 192}, {1152, 2, 192}, {192, 6, 1152},
                 {320, 6, 1920}, {768, 6, 768}, {128, 2, 128}};
    for (const auto& c : cases) {
        const EncoderPlan plan =
            planRecordEncoder(computerWith({6}), {.audioChannels = c.channels, .audioBitrate = c.stored});
        EXPECT_EQ(plan.param.mAudioProfile.mBitrate, c.expected * 1000) << c.stored << "/" << c.channels;
    }
}

TEST(EncoderChoice, LimitsSoftwareEncodersTo1080p60)
{
    const auto record = [](int encoder, int index) {
        return planRecordEncoder(computerWith({encoder}), {.mode = recordVideoMode(index)});
    };
    EXPECT_TRUE(record(6, 10).result.ok());
    EXPECT_TRUE(record(6, 19).result.ok());
    EXPECT_EQ(record(6, 7).result.code, OutputResult::SoftwareLimit);
    EXPECT_EQ(record(6, 9).result.text, "SW Encode Not Support Format resolution = 1920*1080fps = 120");
    EXPECT_EQ(record(8, 8).param.mVideoProfile.mKeyFrameInterval, 240);
    const EncoderPlan longest =
        planRecordEncoder(computerWith({8}), {.mode = recordVideoMode(8), .gopSeconds = 5});
    EXPECT_EQ(longest.param.mVideoProfile.mKeyFrameInterval, 1000) << "the SDK refuses more";

    const StreamTargetInfo target{.nWidth = 2560, .nHeight = 1440, .nFps = 30};
    EXPECT_EQ(planStreamEncoder(computerWith({6}), target, {}).result.code, OutputResult::SoftwareLimit);
    StreamTargetInfo av1 = target;
    av1.strEncoder = "AV1";
    EXPECT_EQ(planStreamEncoder(computerWith({22}), av1, {}).result.code, OutputResult::SoftwareLimit);
    const EncoderPlan plan = planStreamEncoder(computerWith({8}), target, {.portrait = true});
    EXPECT_TRUE(plan.result.ok());
    EXPECT_EQ(plan.param.mVideoProfile.mResultion, QVXSDK::QvxResolution(1440, 2560));
    EXPECT_EQ(singleStreamVideoMode(5, 8).size, QSize(2560, 1440));
    for (const auto& [recordIndex, fps] :
         {std::pair(0, 144), {8, 30}, {12, 60}, {14, 30}, {18, 30}, {19, 30}})
        EXPECT_EQ(singleStreamVideoMode(5, recordIndex).fps, fps) << recordIndex;
}

TEST(EncoderLagDetector, WarnsAfterThreeLaggingSeconds)
{
    struct Second {
        int frames, drops;
    };
    const Second lagging{60, 2}, good{60, 1}, starved{40, 20}, restarted{-500, 0};
    const struct {
        std::vector<Second> afterWarmUp;
        bool warns;
    } cases[] = {
        {{lagging, lagging}, false},          {{lagging, lagging, lagging}, true},
        {{good, good, good}, false},          {{lagging, lagging, good, lagging}, false},
        {{lagging, lagging, starved}, false}, {{lagging, lagging, restarted}, false},
    };
    for (const auto& c : cases) {
        EncoderLagDetector detector;
        QvxEncoderStats stats;
        EncoderLagDetector::Clock::time_point now;
        const auto pass = [&](Second second) {
            stats.mFrameCount += second.frames;
            stats.mDropCount += second.drops;
            return detector.check(stats, 60, 1, now += 1s);
        };
        for (int i = 0; i <= 10; ++i) ASSERT_FALSE(pass({60, 30})) << "during the warm-up";
        bool warns = false;
        for (const Second second : c.afterWarmUp) warns = pass(second);
        EXPECT_EQ(warns, c.warns) << "case " << &c - cases;
    }
}

} // namespace
