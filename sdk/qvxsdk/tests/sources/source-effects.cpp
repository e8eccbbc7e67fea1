// Video effects on a camera: those that are there from the start, and those that are switched while it runs.
#include "qvxsdk/Source/Processor/Video/VideoEffects.h"
#include "source-graph.h"
#include "tests/harness/media.h"
#include "tests/harness/process.h"
#include <fstream>
#include <qvxsdk/Source/Processor/Video/QvxVideoProcessorParam.h>

using namespace tests;
using namespace Source::Processor;
using namespace Source::Processor::Video;

namespace {

constexpr QvxResolution size{640, 480}; // one that the harness's camera has

// The difference between neighbouring pixels: a blurred frame has no edges.
int sharpness(const Picture& picture)
{
    int sharpest = 0;
    for (int x = 1; x < picture.width; ++x)
        sharpest = std::max(sharpest, std::abs(int(picture.at(x, picture.height / 4) >> 8 & 255) -
                                               int(picture.at(x - 1, picture.height / 4) >> 8 & 255)));
    return sharpest;
}

} // namespace

TEST(VideoEffects, ChangeTheVideoWhileEnabled)
{
    RunningGraph shown(cameraSource(devices().at(0), VIDEO_FORMAT_YUY2, size), size);
    ASSERT_TRUE(shown.moves());
    const auto& camera = shown.controller();
    QvxVideoProcessorParam off, on;
    QvxVideoBlurProcessor blur;
    blur.strength = 1;
    EXPECT_EQ(on.enableProcessor(blur), QVXSDK::SUCCESS);
    // One whose values are incomplete keeps its defaults, and the others work.
    EXPECT_EQ(on.enableProcessor(QvxSuperResolutionVideoProcessor()), QVXSDK::SUCCESS);
    const int sharp = sharpness(grab(shown.tee));
    for (int i = 0; i < 5; ++i) {
        ASSERT_EQ(camera.setVideoProcessorParam(on), SUCCESS);
        EXPECT_TRUE(within(patience, [&] { return sharpness(grab(shown.tee)) < sharp / 4; }));
        ASSERT_EQ(camera.setVideoProcessorParam(off), SUCCESS);
        EXPECT_TRUE(within(patience, [&] { return sharpness(grab(shown.tee)) > sharp * 3 / 4; }));
    }
    EXPECT_EQ(on.disableProcessor(SUPER_RESOLUTION), QVXSDK::SUCCESS);
    ASSERT_EQ(camera.setVideoProcessorParam(on), SUCCESS);
    blur.strength = 0;
    EXPECT_EQ(on.updateProcessor(blur), QVXSDK::SUCCESS);
    ASSERT_EQ(camera.setVideoProcessorParam(on), SUCCESS);
    EXPECT_TRUE(shown.moves());
    QvxVideoProcessorParam now;
    EXPECT_EQ(camera.getVideoProcessorParam(now), SUCCESS);
    EXPECT_TRUE(now.isProcessorEnabled(BLUR));
}

// A source that is added with effects, and a frame from before the effects.
TEST(VideoEffects, AreThereFromTheStart)
{
    auto property = cameraSource(devices().at(0), VIDEO_FORMAT_YUY2, size);
    QvxVideoBlurProcessor blur;
    blur.strength = 1;
    EXPECT_EQ(property.mProcessorParam.enableProcessor(blur), QVXSDK::SUCCESS);
    RunningGraph shown(property, size);
    EXPECT_TRUE(within(patience, [&] { return shown.yellow() != blue; }));
    EXPECT_LT(sharpness(grab(shown.tee)), 40);

    const std::string path = testing::TempDir() + "background.bmp";
    const std::wstring file(path.begin(), path.end());
    EXPECT_EQ(shown.controller().saveVideoMattingBackground(file.c_str()), SUCCESS);
    const Picture saved = readPicture(path);
    EXPECT_EQ(saved.height, size.mHeight);
    EXPECT_GT(sharpness(saved), 80);
    EXPECT_EQ(shown.controller().saveVideoMattingBackground(L"/nowhere/background.bmp"), INVALID_FILE);
}

// The camera's green bar serves as the screen, and the other bars as the subject.
TEST(VideoEffects, KeyFromACapturedPlateIntoARecording)
{
    RunningGraph shown(cameraSource(devices().at(0), VIDEO_FORMAT_YUY2, size), size);
    ASSERT_TRUE(shown.moves());
    const auto& camera = shown.controller();
    const vc::harness::Folder folder;
    const std::filesystem::path shot = folder / "shot.bmp", plate1 = folder / "plate1.bmp",
                                plate2 = folder / "plate2.bmp";
    QvxVideoChromaKeyBGRMProcessor key;
    const auto estimate = [&](const std::filesystem::path& second) {
        return camera.updateChromaKeyBackground(shot.wstring().c_str(), plate1.wstring().c_str(),
                                                second.wstring().c_str(), key.minHue, key.maxHue,
                                                key.minSaturation, key.maxSaturation, key.minValue,
                                                key.maxValue, key.enableHueAdjustment);
    };
    EXPECT_EQ(estimate(plate2), INVALID_FILE);
    std::ofstream(shot) << "no picture";
    EXPECT_EQ(estimate(plate2), OPERATION_FAILED);
    ASSERT_EQ(camera.saveVideoMattingBackground(shot.wstring().c_str()), SUCCESS);
    EXPECT_EQ(estimate("/nowhere/plate2.bmp"), INVALID_FILE);
    EXPECT_FALSE(exists(plate1));
    ASSERT_EQ(estimate(plate2), SUCCESS);

    key.originBackground1Path.setString(plate1.u16string().c_str());
    key.originBackground2Path.setString(plate2.u16string().c_str());
    key.background.mColor = {255, 128, 0, 255};
    key.brillianceIntensity = 0;
    QvxVideoProcessorParam param;
    ASSERT_EQ(param.enableProcessor(key), QVXSDK::SUCCESS);
    ASSERT_EQ(camera.setVideoProcessorParam(param), SUCCESS);
    constexpr int screenX = 640 * 7 / 16, subjectX = 640 * 11 / 16, y = 120;
    const std::uint32_t subject = readPicture(shot).at(subjectX, y) & 0xffffff;
    // The camera is on air, so it must not vanish until the first frame is keyed.
    ASSERT_TRUE(within(patience, [&] {
        const Picture mixed = grab(shown.tee);
        EXPECT_TRUE(isNear(mixed.at(subjectX, y), subject));
        return isNear(mixed.at(screenX, y), 0xff8000);
    }));

    Encoder::QvxEncoderParam encoding;
    encoding.mVideoProfile.mEncoder = Encoder::VIDEO_ENCODER_H264_SOFTWARE;
    encoding.mVideoProfile.mResultion = size;
    encoding.mVideoProfile.mBitrate = 3000;
    encoding.mVideoProfile.mFrameRate = {30, 1};
    encoding.mAudioProfile = {Encoder::AUDIO_ENCODER_AAC, 48000, 2, 160000};
    Sink::QvxRecordParam record;
    record.mFileFormat = Sink::RECORD_FORMAT_MP4;
    record.mOutputPath.setString((folder / "keyed.mp4").wstring().c_str());
    int encoder = -1, recording = -1;
    ASSERT_EQ(shown.graph.createEncoder(encoding, encoder), SUCCESS);
    ASSERT_EQ(shown.graph.addRecord(record, encoder, recording), SUCCESS);
    EXPECT_TRUE(Flow(shown.tee, "sink").advances(60));
    ASSERT_EQ(shown.graph.removeRecord(recording), SUCCESS);
    const vc::harness::Picture recorded = vc::harness::Media(folder / "keyed.mp4").picture(0);
    EXPECT_PRED3(vc::harness::near, recorded.colour(screenX, y), 0xff8000, 12);
    EXPECT_PRED3(vc::harness::near, recorded.colour(subjectX, y), subject, 12);
}

TEST(VideoEffects, SuperResolutionKeepsTheCrop)
{
    RunningGraph shown(cameraSource(devices().at(0), VIDEO_FORMAT_YUY2, size), size);
    ASSERT_TRUE(shown.moves());
    const std::uint32_t yellow = shown.yellow();
    Graph::Mixer::QvxVideoOverlayInfo overlay;
    ASSERT_EQ(shown.graph.getVideoOverlayInfo(shown.id, overlay), SUCCESS);
    overlay.mCropLeft = size.mWidth / 8; // leaves the second of the eight bars
    overlay.mCropRight = size.mWidth * 6 / 8;
    ASSERT_EQ(shown.graph.setVideoOverlayInfo(shown.id, overlay), SUCCESS);
    const auto showsOnlyThatBar = [&] {
        const Picture picture = grab(shown.tee);
        return isNear(picture.at(60, 120), yellow) && isNear(picture.at(580, 120), yellow);
    };
    ASSERT_TRUE(within(patience, showsOnlyThatBar));

    QvxSuperResolutionVideoProcessor larger;
    larger.outputWidth = 1280;
    larger.outputHeight = 960;
    QvxVideoProcessorParam param;
    ASSERT_EQ(param.enableProcessor(larger), SUCCESS);
    ASSERT_EQ(shown.controller().setVideoProcessorParam(param), SUCCESS);
    for (int frame = 0; frame < 20; ++frame) ASSERT_TRUE(showsOnlyThatBar()) << frame;
}

TEST(VideoEffects, SwitchOnAndOffOneByOneWhileTheCameraRuns)
{
    RunningGraph shown(cameraSource(devices().at(0), VIDEO_FORMAT_YUY2, size), size);
    ASSERT_TRUE(shown.moves());
    const auto& camera = shown.controller();
    const std::uint32_t yellow = shown.yellow();
    QvxSuperResolutionVideoProcessor larger;
    larger.outputWidth = 960;
    larger.outputHeight = 720;
    QvxVideoPerspectiveTransformProcessor mirror;
    mirror.sourceRect = {0, 0, 640, 480};
    mirror.topLeft = {640, 0};
    mirror.topRight = {0, 0};
    mirror.bottomLeft = {640, 480};
    mirror.bottomRight = {0, 480};

    QvxVideoProcessorParam param;
    const auto apply = [&](QvxResult edited) {
        EXPECT_EQ(edited, SUCCESS);
        EXPECT_EQ(camera.setVideoProcessorParam(param), SUCCESS);
        EXPECT_TRUE(param.isProcessorEnabled(PERSPECTIVE_TRANSFORM) || shown.moves()); // it hides the number
    };
    apply(param.enableProcessor(QvxVideoATANRProcessor()));
    apply(param.enableProcessor(QvxVideoNL2DNRProcessor()));
    apply(param.enableProcessor(larger));
    EXPECT_TRUE(shown.shows(yellow));
    apply(param.enableProcessor(mirror));
    EXPECT_TRUE(within(patience, [&] { return isNear(grab(shown.tee).at(640 * 13 / 16, 120), yellow); }));
    for (const auto type : {SUPER_RESOLUTION, PERSPECTIVE_TRANSFORM, ATANR, NL2DNR})
        apply(param.disableProcessor(type));
    EXPECT_TRUE(shown.shows(yellow));

    for (const int milliseconds : {200, 1000, 50, 0, 100}) {
        EXPECT_EQ(camera.setBufferingTimeMS(milliseconds), SUCCESS);
        EXPECT_TRUE(shown.moves()) << milliseconds;
        // The camera delivers 60 frames per second.
        const auto lag = [&] {
            const unsigned number = numberOf(grab(shown.tee));
            return int((vc::harness::Cameras().state("2").captured - number) % 256) * 1000 / 60;
        };
        EXPECT_TRUE(within(patience, [&] { return lag() >= milliseconds * 3 / 4; })) << milliseconds;
    }
}

TEST(VideoEffects, PerspectiveMapsTheCorners)
{
    QvxVideoPerspectiveTransformProcessor values;
    values.sourceRect = {100, 50, 400, 300};
    values.topLeft = {10, 20};
    values.topRight = {620, 0};
    values.bottomLeft = {60, 460};
    values.bottomRight = {500, 400};
    const Matrix m = getPerspective(values);
    EXPECT_EQ(m[8], 1);
    const auto expectAt = [&](int x, int y, const auto& point) {
        const double w = m[6] * x + m[7] * y + m[8];
        EXPECT_NEAR((m[0] * x + m[1] * y + m[2]) / w, point.x, 1e-6);
        EXPECT_NEAR((m[3] * x + m[4] * y + m[5]) / w, point.y, 1e-6);
    };
    expectAt(100, 50, values.topLeft);
    expectAt(500, 50, values.topRight);
    expectAt(100, 350, values.bottomLeft);
    expectAt(500, 350, values.bottomRight);
}
