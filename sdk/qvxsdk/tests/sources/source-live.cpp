// In real time: every camera frame reaches the mix and the file.
#include "qvxsdk/Graph/GraphImpl.h"
#include "source-graph.h"
#include "tests/harness/process.h"

using namespace tests;
using namespace std::chrono_literals;

namespace {

struct Steps {
    int repeated = 0, lost = 0;

    explicit Steps(const std::vector<unsigned>& numbers)
    {
        for (std::size_t i = 1; i < numbers.size(); ++i) {
            const unsigned step = (numbers[i] - numbers[i - 1]) & 255;
            if (step == 0) ++repeated;
            if (step > 1) lost += int(step) - 1;
        }
    }
};

int seconds()
{
    const char* const given = std::getenv("VC_SECONDS");
    return given ? std::atoi(given) : 10;
}

// The number of each frame that passes a pad.
class Numbers {
public:
    explicit Numbers(GstElement* element) : mPad(gst_element_get_static_pad(element, "sink"))
    {
        const auto read = [](GstPad* pad, GstPadProbeInfo* info, gpointer data) {
            GstCaps* const caps = gst_pad_get_current_caps(pad);
            GstVideoInfo video;
            gst_video_info_from_caps(&video, caps);
            gst_caps_unref(caps);
            GstVideoFrame frame;
            gst_video_frame_map(&frame, &video, GST_PAD_PROBE_INFO_BUFFER(info), GST_MAP_READ);
            static_cast<Numbers*>(data)->numbers.push_back(vc::harness::pictureNumber(
                static_cast<const std::uint8_t*>(GST_VIDEO_FRAME_PLANE_DATA(&frame, 0)),
                GST_VIDEO_FRAME_PLANE_STRIDE(&frame, 0), unsigned(video.width), 4));
            gst_video_frame_unmap(&frame);
            return GST_PAD_PROBE_OK;
        };
        mProbe = gst_pad_add_probe(mPad, GST_PAD_PROBE_TYPE_BUFFER, read, this, nullptr);
    }
    void stop()
    {
        gst_pad_remove_probe(mPad, mProbe);
        gst_object_unref(mPad);
        std::this_thread::sleep_for(50ms); // one may still run
    }
    std::vector<unsigned> numbers;

private:
    GstPad* const mPad;
    gulong mProbe;
};

} // namespace

TEST(CameraLive, EveryFrameReachesTheMix)
{
    const int seconds = ::seconds();
    vc::harness::Cameras cameras;
    constexpr QvxResolution size{1920, 1080};
    RunningGraph shown(cameraSource(devices().at(0), VIDEO_FORMAT_YUY2, size), size);
    ASSERT_TRUE(shown.moves());
    std::this_thread::sleep_for(500ms);

    const double cpu = cpuSeconds();
    const auto before = cameras.state("2");
    Numbers mix(shown.tee);
    std::this_thread::sleep_for(std::chrono::seconds(seconds));
    const auto after = cameras.state("2");
    const double cores = (cpuSeconds() - cpu) / seconds;
    mix.stop();

    const Steps steps(mix.numbers);
    const double captured = after.captured - before.captured;
    std::printf("%zu pictures of %.0f captured, %d repeated, %d lost, %u not fetched, %.2f cores\n",
                mix.numbers.size(), captured, steps.repeated, steps.lost, after.dropped - before.dropped,
                cores);
    EXPECT_NEAR(double(mix.numbers.size()) / captured, 1, 0.005);
    EXPECT_EQ(after.dropped, before.dropped);
    EXPECT_LE(steps.lost, 1 + seconds / 10);
}

TEST(CameraLive, EveryFrameReachesTheFile)
{
    const vc::harness::Folder folder;
    const std::string file = folder / "camera.mp4";
    const std::string smoke = std::string(std::getenv("VC_DIST")) + "/qvx-smoke";
    const std::string said = vc::harness::outputOf(
        {smoke, "--camera", "1", "--seconds", std::to_string(seconds()), "--output", file},
        {.cameras = true});
    EXPECT_NE(said.find(" 0 dropped"), std::string::npos) << said;

    const std::vector<unsigned> numbers = numbersIn(file, 1920);
    const Steps steps(numbers);
    std::printf("%zu pictures, %d repeated, %d lost\n", numbers.size(), steps.repeated, steps.lost);
    EXPECT_NEAR(int(numbers.size()), seconds() * 60, 3);
    EXPECT_LE(steps.lost, 1 + seconds() / 10);
}
