// The cost of handing a 1080p frame to qvxsharedsink against a memcpy of it (aim: at most 1.5, whatever the
// number of readers), and what a client spends on converting it.
//
//   build/alone 60 --fresh bench-virtual-camera
#include "bench/median.h"
#include "filters/QorvSource/image.h"
#include "platform/channel/stream.h"
#include "platform/gst/ptr.h"
#include <cstdio>

using namespace std::chrono_literals;
using namespace vc::virtualcamera;
using Clock = std::chrono::steady_clock;

namespace {

constexpr Size size{1920, 1080};
constexpr size_t frameBytes = size.width * size.height * 4;

// The median times in milliseconds of works that take turns, one in each 60th of a second.
std::vector<double> medians(const std::vector<std::function<void()>>& works)
{
    std::vector<std::vector<double>> times(works.size());
    for (size_t i = 0; i < 45 * works.size(); ++i) {
        const auto begin = Clock::now();
        works[i % works.size()]();
        times[i % works.size()].push_back(
            std::chrono::duration<double, std::milli>(Clock::now() - begin).count());
        std::this_thread::sleep_until(begin + 16667us);
    }
    std::vector<double> result;
    for (const auto& list : times) result.push_back(median(list));
    return result;
}

void readUntilStopped(const std::stop_token& stop)
{
    vc::SharedMemoryReader reader;
    vc::SharedMemoryPayload payload;
    if (!reader.open(vc::defaultVideoChannel)) std::abort();
    while (!stop.stop_requested()) reader.read(payload, 50ms);
}

void measureHandOver(GstPad* pad, Image& image)
{
    const GstPtr<GstBuffer> buffer(gst_buffer_new_wrapped_full(GST_MEMORY_FLAG_READONLY, image.pixels.data(),
                                                               frameBytes, 0, frameBytes, nullptr, nullptr));
    // The reference rotates through as much memory as the channel does.
    constexpr size_t slots = vc::SharedMemoryVideoHeader::slots;
    std::vector<uint8_t> copies(frameBytes * slots);
    size_t next = 0;
    const auto copy = [&] {
        std::memcpy(&copies[next++ % slots * frameBytes], image.pixels.data(), frameBytes);
    };
    const auto handOver = [&] {
        if (gst_pad_chain(pad, gst_buffer_ref(buffer.get())) != GST_FLOW_OK) std::abort();
    };
    std::vector<std::jthread> readers;
    for (const size_t count : {0, 1, 4, 12}) {
        while (readers.size() < count) readers.emplace_back(readUntilStopped);
        const auto times = medians({copy, handOver});
        std::printf("%2zu readers: memcpy %.2f ms, hand-over %.2f ms (%.2f x)\n", count, times[0], times[1],
                    times[1] / times[0]);
    }
}

void measureConversion(Image& image)
{
    std::vector<uint8_t> out(frameBytes);
    const auto to = [&](PixelFormat pixels) {
        return [&, pixels] { convert(image.view(), {.size = size, .pixels = pixels}, out.data()); };
    };
    const auto times = medians({[&] { std::memcpy(out.data(), image.pixels.data(), frameBytes); },
                                to(PixelFormat::Yuy2), to(PixelFormat::Rgb24), to(PixelFormat::Argb32)});
    std::printf("conversion against memcpy (%.2f ms): YUY2 %.2f x, RGB24 %.2f x, ARGB32 %.2f x\n", times[0],
                times[1] / times[0], times[2] / times[0], times[3] / times[0]);
}

} // namespace

int main()
{
    gst_init(nullptr, nullptr);
    const GstPtr<GstElement> sink(
        gst_element_factory_make_full("qvxsharedsink", "sync", FALSE, "async", FALSE, nullptr));
    if (!sink) return 1;
    gst_object_ref_sink(sink.get());
    gst_element_set_state(sink.get(), GST_STATE_PLAYING);
    const GstPtr<GstPad> pad(gst_element_get_static_pad(sink.get(), "sink"));
    const GstPtr<GstCaps> caps(
        gst_caps_from_string("video/x-raw,format=BGRA,width=1920,height=1080,framerate=60/1"));
    GstSegment segment;
    gst_segment_init(&segment, GST_FORMAT_TIME);
    for (GstEvent* event : {gst_event_new_stream_start("bench"), gst_event_new_caps(caps.get()),
                            gst_event_new_segment(&segment)})
        gst_pad_send_event(pad.get(), event);

    Image image = placeholder(size);
    measureHandOver(pad.get(), image);
    measureConversion(image);
    gst_element_set_state(sink.get(), GST_STATE_NULL);
}
