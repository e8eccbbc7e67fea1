// The SDK as the application uses it, judged by the recorded file. bench/on-air measures the same host.
#include "studio.h"
#include "tests/harness/size.h"
#include "tests/harness/sound.h"
#include <gmock/gmock.h>
#include <thread>

using namespace QVXSDK;
using namespace std::chrono_literals;
using tests::Footage;
using tests::Studio;

namespace {

constexpr unsigned fps = 30;

class OnAir : public testing::Test {
protected:
    static void SetUpTestSuite()
    {
        ASSERT_EQ(QvxCore::init(Log::LOG_LEVEL_WARNING, Log::LOG_TYPE_REALTIME, nullptr), SUCCESS);
    }
    static void TearDownTestSuite() { QvxCore::uninit(); }

    static Studio::Options smallStudio()
    {
        const auto [width, height] = vc::harness::pictureSize({640, 360});
        return {.size = {int(width), int(height)}, .fps = fps};
    }

    // Sources deliver their first frames some time after addSource.
    static void waitUntilComplete(Studio& studio, int scenes)
    {
        for (int scene = scenes - 1; scene >= 0; --scene) {
            studio.switchTo(scene);
            ASSERT_TRUE(vc::harness::eventually([&] { return showsNow(studio).hasCamera; }, 60));
        }
    }

    // Returns the last frame of a short recording.
    static Footage::Frame showsNow(Studio& studio)
    {
        const auto file = studio.startRecording();
        studio.waitForFrames(3);
        studio.stopEncoding();
        return Footage(file, fps).frames.back();
    }
};

std::vector<int> scenesOf(const Footage& footage)
{
    std::vector<int> scenes{footage.frames.at(0).scene};
    for (const std::size_t change : footage.sceneChanges()) scenes.push_back(footage.frames[change].scene);
    return scenes;
}

} // namespace

TEST_F(OnAir, EverySceneSwitchReachesBothRecordings)
{
    const vc::harness::Sound sound(vc::harness::Sound::around);
    const auto tone = sound.play("microphone-feed", 1000);
    auto options = smallStudio();
    options.twins = options.microphone = true;
    Studio studio(options);
    studio.startOutputs();
    waitUntilComplete(studio, options.scenes);

    const auto files = {studio.startRecording(Studio::Landscape), studio.startRecording(Studio::Portrait)};
    const std::vector<int> order{0, 1, 2, 0, 2, 1};
    for (const int scene : order) {
        studio.switchTo(scene);
        studio.waitForFrames(15);
    }
    studio.stopEncoding();

    for (const auto& file : files) {
        const Footage footage(file, fps);
        EXPECT_EQ(scenesOf(footage), order);
        EXPECT_EQ(footage.incompleteFrames(), 0);
        // Less than one scene's time, so every scene was audible.
        EXPECT_LT(footage.longestSilence(1000), 0.5);
    }
}

TEST_F(OnAir, RepeatsTheLastFrameWhileThereIsNoSource)
{
    Studio studio(smallStudio());
    studio.startOutputs();
    waitUntilComplete(studio, 2);
    const auto file = studio.startRecording();
    studio.waitForFrames(5);
    studio.unlinkOutputs();
    studio.waitForFrames(30);
    studio.linkOutputs(1);
    studio.waitForFrames(15);
    EXPECT_GE(studio.stopEncoding(), 25u) << "repeated frames count as drops";

    const Footage footage(file, fps);
    EXPECT_THAT(scenesOf(footage), testing::ElementsAre(0, 1));
    EXPECT_EQ(footage.incompleteFrames(), 0);
    EXPECT_GE(footage.repeatedFrames(), 25);
}

TEST_F(OnAir, ARemovedCameraLeavesTheScenesThatReferenceIt)
{
    Studio studio(smallStudio());
    studio.startOutputs();
    waitUntilComplete(studio, 3);
    studio.switchTo(1);
    ASSERT_EQ(studio.scene(0).removeSource(studio.cameraId()), SUCCESS);
    for (const int scene : {1, 2}) { // one on air, one idle
        studio.switchTo(scene);
        EXPECT_TRUE(vc::harness::eventually([&] {
            const Footage::Frame frame = showsNow(studio);
            return frame.scene == scene && !frame.hasCamera;
        })) << scene;
    }
}
