// Measures the video effects at 1080p as multiples of OpenCV's warpPerspective in the same run.
//
//     bench-video [FRAMES]      the median of 300 frames by default
//
// Processor time is printed too, because it depends less on what else the machine is doing.
#include "bench/median.h"
#include "video/chromakey/chromakey.h"
#include "video/chromakey/keyer.h"
#include "video/chromakey/tests/scene.h"
#include "video/denoise/denoise.h"
#include "video/upscale/upscale.h"
#include "video/warp/warp.h"
#include <ctime>
#include <opencv2/imgproc.hpp>

using namespace vc::harness;
using namespace vc::video;
using namespace std::chrono_literals;

namespace {

constexpr int width = 1920, height = 1080;
int frameCount = 300;
double yardstickWall = 0, yardstickProcessor = 0;

double milliseconds(clockid_t clock)
{
    timespec now;
    clock_gettime(clock, &now);
    return double(now.tv_sec) * 1e3 + double(now.tv_nsec) / 1e6;
}

// The first row sets the yardstick. `prepare` runs before each frame and is not timed.
void measure(
    const char* name, const char* aim, const std::function<void()>& work,
    const std::function<void()>& prepare = [] {})
{
    std::vector<double> walls, processors;
    for (int i = 0; i < frameCount; ++i) {
        prepare();
        const double wall = milliseconds(CLOCK_MONOTONIC), processor = milliseconds(CLOCK_PROCESS_CPUTIME_ID);
        work();
        walls.push_back(milliseconds(CLOCK_MONOTONIC) - wall);
        processors.push_back(milliseconds(CLOCK_PROCESS_CPUTIME_ID) - processor);
    }
    const double wall = median(walls), processor = median(processors);
    if (yardstickWall == 0) yardstickWall = wall, yardstickProcessor = processor;
    std::printf("%-28s %6.2f ms = %5.2f x (aim %3s)   processor %6.1f ms = %5.2f x\n", name, wall,
                wall / yardstickWall, aim, processor, processor / yardstickProcessor);
}

cv::Mat matOf(const Frame& frame)
{
    return {frame.height, frame.width, CV_8UC4, frame.data, size_t(frame.stride)};
}

} // namespace

int main(int argc, char** argv)
{
    if (argc > 1) frameCount = std::max(std::atoi(argv[1]), 1);
    const Scene scene{width, height};
    std::vector<TestFrame> frames;
    for (int i = 0; i < 9; ++i) frames.push_back(scene.frame(Format::bgra, 0.01));
    const TestFrame out(width, height), small = Scene{1280, 720}.frame(Format::bgra, 0.01),
                                        plate = scene.plate();
    auto in = [&, index = 0]() mutable -> Frame { return frames[index++ % frames.size()]; };

    const Perspective tilt{width, height, {0.95, 0.03, 20, 0.02, 0.93, 15, 0.00002, 0.00001, 1}};
    measure("OpenCV warpPerspective", "-", [&] {
        cv::warpPerspective(matOf(in()), matOf(out), cv::Matx33d(tilt.matrix), {width, height},
                            cv::INTER_LINEAR | cv::WARP_INVERSE_MAP);
    });
    measure("warp", "1.5", [&] { warp(in(), out, tilt); });
    TemporalDenoiser temporal;
    measure("temporal denoise", "5", [&] { temporal.process(in(), nullptr, out); });
    measure("local mean, radius 5", "6", [&] { denoise(in(), out, {}); });
    Upscaler upscaler;
    measure("upscaling from 720p", "6", [&] { upscaler.scale(small, out, 4); });

    Keyer keyer(width, height);
    KeySetup setup{.plate = std::make_shared<Plate>(plate, width, height)};
    const auto feed = [&] { copy(in(), keyer.input()); };
    measure(
        "chroma key, full", "-", [&] { keyer.key(setup); }, feed);
    setup.config.highPerformanceMode = 1;
    measure(
        "chroma key, high performance", "10", [&] { keyer.key(setup); }, feed);
}
