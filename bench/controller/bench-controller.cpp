// How long each operation of a camera's controller blocks its caller at 1080p60, and the longest pause of the
// mix meanwhile. The limits are 100 ms for a call and two frames for a pause.
#include "source-graph.h"

using namespace tests;

// The host calls these from its GUI thread while the video keeps running.
TEST(CameraController, CallDurations)
{
    constexpr QvxResolution size{1920, 1080};
    RunningGraph shown(cameraSource(devices().at(0), VIDEO_FORMAT_YUY2, size), size);
    ASSERT_TRUE(shown.moves());
    const auto& camera = shown.controller();
    const Source::Controller::QvxVideoSourceController::FrameCallback ignore =
        [](QvxVideoFormat, QvxResolution, const std::uint8_t*, std::uint64_t, void*) {};
    const auto onFps = [](const int&, const int&, const double&, void*) {};
    Source::Processor::QvxVideoProcessorParam effects;
    const struct {
        const char* name;
        std::function<int()> call;
    } operations[] = {
        {"setFreezeState on", [&] { return camera.setFreezeState(true); }},
        {"setFreezeState off", [&] { return camera.setFreezeState(false); }},
        {"setYUVFullToLimitedState on", [&] { return camera.setYUVFullToLimitedState(true); }},
        {"setYUVFullToLimitedState off", [&] { return camera.setYUVFullToLimitedState(false); }},
        {"setFPSInfo on",
         [&] {
             return camera.setFPSInfo({true, {onFps, nullptr}});
         }},
        {"setFPSInfo off", [&] { return camera.setFPSInfo({}); }},
        {"getVideoProcessorParam", [&] { return camera.getVideoProcessorParam(effects); }},
        {"setVideoProcessorParam", [&] { return camera.setVideoProcessorParam(effects); }},
        {"startFrameCallback",
         [&] {
             return camera.startFrameCallback({480, 270}, 0, ignore, nullptr);
         }},
        {"stopFrameCallback", [&] { return camera.stopFrameCallback(); }},
        {"showPreview", [&] { return camera.showPreview(0, FLIP_METHOD_NONE); }},
        {"stopPreview", [&] { return camera.stopPreview(); }},
    };
    const Flow mix(shown.tee, "sink");
    for (const auto& operation : operations) {
        const auto start = std::chrono::steady_clock::now();
        EXPECT_EQ(operation.call(), SUCCESS) << operation.name;
        const std::chrono::duration<double, std::milli> time = std::chrono::steady_clock::now() - start;
        std::printf("%-30s %5.1f ms\n", operation.name, time.count());
        std::this_thread::sleep_for(100ms);
    }
    std::printf("longest pause of the mix: %.0f ms\n", double(mix.pauseMs()));
}
