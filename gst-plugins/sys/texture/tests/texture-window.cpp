// Tests what d3d11videosink puts on the screen, read back from the X server.
#include "deinit.h"
#include "platform/gst/ptr.h"
#include <functional>
#include <gst/app/gstappsink.h>
#include <gst/gst.h>
#include <gst/video/videooverlay.h>
#include <gtest/gtest.h>
#include <vector>

// Last: their macros break other headers.
#include <X11/Xlib.h>
#include <X11/Xutil.h>

namespace {

class TestWindow {
public:
    TestWindow(int width, int height) : display(XOpenDisplay(nullptr)), width(width), height(height)
    {
        XSetWindowAttributes attributes{};
        attributes.override_redirect = True; // no frame around it
        handle = XCreateWindow(display, DefaultRootWindow(display), 0, 0, unsigned(width), unsigned(height),
                               0, CopyFromParent, InputOutput, nullptr, CWOverrideRedirect, &attributes);
        XMapWindow(display, handle);
        XSync(display, False);
    }
    ~TestWindow()
    {
        XDestroyWindow(display, handle);
        XCloseDisplay(display);
    }
    void resize(int w, int h)
    {
        XResizeWindow(display, handle, unsigned(width = w), unsigned(height = h));
        XSync(display, False);
    }
    std::vector<uint32_t> pixels()
    {
        XImage* image =
            XGetImage(display, handle, 0, 0, unsigned(width), unsigned(height), AllPlanes, ZPixmap);
        std::vector<uint32_t> result;
        for (int y = 0; y < height; ++y)
            for (int x = 0; x < width; ++x) result.push_back(uint32_t(XGetPixel(image, x, y)) & 0xffffff);
        XDestroyImage(image);
        return result;
    }

    Display* display;
    int width, height;
    Window handle;
};

bool soon(const std::function<bool()>& happened)
{
    for (int i = 0; i < 100; ++i) {
        if (happened()) return true;
        g_usleep(30000);
    }
    return false;
}

std::vector<uint32_t> frameOf(GstElement* pipeline)
{
    const GstPtr<GstElement> sink(gst_bin_get_by_name(GST_BIN(pipeline), "copy"));
    const GstPtr<GstSample> sample(gst_app_sink_try_pull_sample(GST_APP_SINK(sink.get()), 5 * GST_SECOND));
    const BufferMap map(gst_sample_get_buffer(sample.get()), GST_MAP_READ);
    std::vector<uint32_t> result(map.size() / 4);
    for (size_t i = 0; i < result.size(); ++i) result[i] = map.data<uint32_t>()[i] & 0xffffff;
    return result;
}

} // namespace

TEST(TextureWindow, ShowsTheFrameFollowsTheWindowAndPauses)
{
    gst_init(nullptr, nullptr);
    TestWindow window(640, 360);
    const GstPtr<GstElement> pipeline(gst_parse_launch(
        "videotestsrc name=source is-live=true pattern=zone-plate kx2=20 ky2=20 ! "
        "video/x-raw,format=BGRA,width=640,height=360 ! "
        "d3d11upload ! tee name=t ! queue ! d3d11videosink name=window sync=false vsync=true  "
        "t. ! queue leaky=2 max-size-buffers=1 ! d3d11download ! appsink name=copy sync=false max-buffers=1 "
        "drop=true",
        nullptr));
    ASSERT_TRUE(pipeline);
    const GstPtr<GstElement> sink(gst_bin_get_by_name(GST_BIN(pipeline.get()), "window"));
    gst_video_overlay_set_window_handle(GST_VIDEO_OVERLAY(sink.get()), window.handle);
    gst_element_set_state(pipeline.get(), GST_STATE_PLAYING);

    const auto frame = frameOf(pipeline.get());
    EXPECT_TRUE(soon([&] { return window.pixels() == frame; })) << "the screenshot differs from the frame";

    // A wider window: the same frame in its centre, with black bars.
    window.resize(840, 360);
    EXPECT_TRUE(soon([&] {
        const auto shown = window.pixels();
        for (int y = 0; y < 360; ++y)
            for (int x = 0; x < 840; ++x)
                if (shown[size_t(y * 840 + x)] !=
                    (x < 100 || x >= 740 ? 0 : frame[size_t(y * 640 + x - 100)]))
                    return false;
        return true;
    }));

    g_object_set(sink.get(), "do-render", FALSE, nullptr);
    g_usleep(100000);
    const GstPtr<GstElement> source(gst_bin_get_by_name(GST_BIN(pipeline.get()), "source"));
    const auto before = window.pixels();
    gst_util_set_object_arg(G_OBJECT(source.get()), "pattern", "red");
    g_usleep(300000);
    EXPECT_EQ(window.pixels(), before) << "nothing may be drawn now";
    g_object_set(sink.get(), "do-render", TRUE, nullptr);
    EXPECT_TRUE(soon([&] { return window.pixels()[180 * 840 + 420] == 0xff0000; }));

    gst_element_set_state(pipeline.get(), GST_STATE_NULL);
}
