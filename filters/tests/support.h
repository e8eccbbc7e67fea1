// Helpers for the virtual camera's tests.
#pragma once
#include "filters/QorvSource/image.h"
#include "filters/virtualcamera.h"
#include "platform/gst/ptr.h"
#include "tests/harness/process.h"
#include <gmock/gmock.h>
#include <gst/app/gstappsrc.h>

using namespace std::chrono_literals;
using namespace vc::virtualcamera;
using vc::harness::eventually, vc::harness::Folder, vc::harness::Process;
using Bytes = std::vector<uint8_t>;

// A playing pipeline that ends in an element named "sink".
class Pipeline {
public:
    explicit Pipeline(const std::string& description, const char* channel = frameChannel)
    {
        gst_init(nullptr, nullptr);
        pipeline_.reset(GST_ELEMENT(gst_object_ref_sink(gst_parse_launch(description.c_str(), nullptr))));
        g_object_set(element("sink").get(), "sharedname", channel, nullptr);
        gst_element_set_state(get(), GST_STATE_PLAYING);
    }
    ~Pipeline() { gst_element_set_state(get(), GST_STATE_NULL); }

    GstElement* get() const { return pipeline_.get(); }
    GstPtr<GstElement> element(const char* name) const
    {
        return GstPtr<GstElement>(gst_bin_get_by_name(GST_BIN(get()), name));
    }

private:
    GstPtr<GstElement> pipeline_;
};

// Feeds the camera 60 one-colour frames a second. Red and blue are fixed, and green counts.
class Feeder {
public:
    static constexpr uint8_t red = 200, blue = 40;

    explicit Feeder(Size size = {640, 360})
        : pipeline_("appsrc name=source format=time caps=video/x-raw,format=BGRA,framerate=60/1,width=" +
                    std::to_string(size.width) + ",height=" + std::to_string(size.height) +
                    " ! qvxsharedsink name=sink sync=false"),
          thread_([this, size](const std::stop_token& stop) { feed(stop, size); })
    {
    }

private:
    void feed(const std::stop_token& stop, Size size)
    {
        const auto source = pipeline_.element("source");
        const size_t pixels = size_t(size.width) * size.height;
        const auto begin = std::chrono::steady_clock::now();
        for (int64_t n = 0; !stop.stop_requested(); ++n) {
            GstBuffer* buffer = gst_buffer_new_allocate(nullptr, pixels * 4, nullptr);
            std::fill_n(BufferMap(buffer, GST_MAP_WRITE).data<uint32_t>(), pixels,
                        0xff000000 | red << 16 | uint8_t(n * 8) << 8 | blue);
            std::this_thread::sleep_until(begin + n * 1'000'000us / 60);
            gst_app_src_push_buffer(GST_APP_SRC(source.get()), buffer);
        }
    }

    Pipeline pipeline_;
    std::jthread thread_;
};

// For every format, twelve bytes are whole pixels.
inline bool isOneColour(std::span<const uint8_t> frame)
{
    return frame.size() > 12 && std::memcmp(frame.data(), frame.data() + 12, frame.size() - 12) == 0;
}

inline Bytes converted(Image image, PixelFormat pixels)
{
    const Format format{.size = image.size, .pixels = pixels};
    Bytes bytes(format.frameBytes());
    convert(image.view(), format, bytes.data());
    return bytes;
}
