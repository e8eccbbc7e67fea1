// bench-faces [FRAMES]: the median cost of face detection, stickers and skin smoothing for one 1080p frame,
// and how many frames of a live stream pass qvxfacelandmark. Detection runs on one core and should take at
// most half a frame time.
#include "gst-plugins/src/qvxfacelandmark/thumbnail.h"
#include "platform/gst/ptr.h"
#include "platform/paths/paths.h"
#include "qvxAiDetector/qvxfacelandmark.h"
#include "tests/harness/portrait.h"
#include "video/skin/skin.h"
#include "video/sticker/draw.h"
#include <ctime>
#include <fstream>

using namespace vc;

namespace {

const std::string models = paths::program() / "EffectResource/params";
int frames = 300;

double milliseconds(clockid_t clock)
{
    timespec time;
    clock_gettime(clock, &time);
    return double(time.tv_sec) * 1e3 + double(time.tv_nsec) / 1e6;
}

void measure(const char* name, const std::function<void()>& work)
{
    std::vector<double> elapsed, processor;
    for (int i = 0; i < frames; ++i) {
        const double start = milliseconds(CLOCK_MONOTONIC), used = milliseconds(CLOCK_PROCESS_CPUTIME_ID);
        work();
        elapsed.push_back(milliseconds(CLOCK_MONOTONIC) - start);
        processor.push_back(milliseconds(CLOCK_PROCESS_CPUTIME_ID) - used);
    }
    std::ranges::sort(elapsed);
    std::ranges::sort(processor);
    std::printf("%-28s %6.2f ms, %.2f of a frame time at 30 fps; processor %6.2f ms\n", name,
                elapsed[frames / 2], elapsed[frames / 2] * 30 / 1000, processor[frames / 2]);
}

void measureDetection(const std::string& yuy2)
{
    const GstPtr<GstBuffer> buffer(gst_buffer_new_memdup(yuy2.data(), yuy2.size()));
    GstVideoInfo info;
    gst_video_info_set_format(&info, GST_VIDEO_FORMAT_YUY2, 1920, 1080);
    FaceLandmarkDetector* const detector = qvxCreateFaceLandmarkDetector(nullptr, models.c_str(), nullptr);
    measure("thumbnail", [&] { faces::makeThumbnail(buffer.get(), info); });
    measure("thumbnail and one face", [&] {
        const auto small = faces::makeThumbnail(buffer.get(), info);
        if (qvxFaceDetect(detector, small->pixels.data(), small->width, small->height, 0, true, 0) != 1)
            std::exit(1);
    });
    qvxDeleteFaceLandmarkDetector(detector);
}

// The leaky queue drops what the element does not take in time.
void countLiveFrames(const std::string& yuy2)
{
    const harness::Folder folder;
    std::ofstream(folder / "frame") << yuy2;
    const std::string line =
        "filesrc location=" + (folder / "frame").string() +
        " ! rawvideoparse format=yuy2 width=1920 height=1080 ! imagefreeze is-live=true num-buffers=" +
        std::to_string(frames) +
        " ! video/x-raw,framerate=30/1 ! queue leaky=downstream max-size-buffers=2"
        " ! qvxfacelandmark name=faces enable-face-landmark-detection=true res-folder=" +
        models + " ! fakesink name=sink signal-handoffs=true";
    const GstPtr<GstElement> pipeline(gst_parse_launch(line.c_str(), nullptr));
    std::atomic<int> passed = 0, analysed = 0;
    const auto count = [&](const char* name, const char* signal, std::atomic<int>& counter) {
        const GstPtr<GstElement> element(gst_bin_get_by_name(GST_BIN(pipeline.get()), name));
        g_signal_connect_swapped(element.get(), signal, G_CALLBACK(+[](std::atomic<int>* n) { ++*n; }),
                                 &counter);
    };
    count("sink", "handoff", passed);
    count("faces", "face-landmark-info", analysed);
    gst_element_set_state(pipeline.get(), GST_STATE_PLAYING);
    const GstPtr<GstMessage> end(
        gst_bus_timed_pop_filtered(GST_ELEMENT_BUS(pipeline.get()), GST_CLOCK_TIME_NONE,
                                   GstMessageType(GST_MESSAGE_EOS | GST_MESSAGE_ERROR)));
    gst_element_set_state(pipeline.get(), GST_STATE_NULL);
    std::printf("live at 30 fps: %d of %d frames passed, %d analysed\n", passed.load(), frames,
                analysed.load());
}

} // namespace

int main(int count, char** arguments)
{
    gst_init(nullptr, nullptr);
    if (count > 1) frames = std::max(1, std::atoi(arguments[1]));
    const std::string yuy2 = harness::portrait::render("scale=1920:1080", "yuyv422");
    measureDetection(yuy2);

    std::string source = harness::portrait::render("scale=1920:1080", "bgra"), target = source;
    const video::Frame in{reinterpret_cast<uint8_t*>(source.data()), 4 * 1920, 1920, 1080};
    const video::Frame out{reinterpret_cast<uint8_t*>(target.data()), 4 * 1920, 1920, 1080};
    video::SkinFilter skin;
    measure("skin smoothing", [&] { skin.apply(in, out, 50, 45); });
    const std::vector<uint32_t> sprite(400 * 300, 0x80402010);
    measure("sticker of 600 x 450", [&] {
        draw({sprite.data(), 400, 300}, {900, 500, -300, -225, 600, 450, 10}, out);
    });
    measure("sticker over the whole frame", [&] {
        draw({sprite.data(), 400, 300}, {0, 0, 0, 0, 1920, 1080}, out);
    });
    countLiveFrames(yuy2);
}
