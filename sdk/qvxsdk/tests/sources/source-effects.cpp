// Video effects on a camera: those that are there from the start, and those that are switched while it runs.
#include "qvxsdk/Source/Processor/Video/VideoEffects.h"
#include "source-graph.h"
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
    // One without an element is left out, and the others work.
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
