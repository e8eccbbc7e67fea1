// qvxscsrc in pipelines, on a real display with a real window manager.
#include "gst-plugins/src/screencapture/items.h"
#include "platform/screen/tests/surface.h"
#include "tests/harness/display.h"
#include <gmock/gmock.h>
#include <gst/gst.h>
#include <gst/video/video.h>

namespace {

using ::testing::ElementsAre;
using vc::harness::eventually;
using vc::harness::outputOf;
using vc::harness::Surface;
using Size = std::pair<int, int>;

constexpr std::uint32_t red = 0xff0000, blue = 0x0000ff;

// qvxscsrc name=source, any further elements, and a sink that inspects each buffer.
class Pipeline {
public:
    explicit Pipeline(const std::string& properties, const std::string& caps = "video/x-raw,format=BGRA")
    {
        const std::string line =
            "qvxscsrc name=source " + properties + " ! " + caps + " ! fakesink name=sink sync=false";
        pipeline_ = gst_parse_launch(line.c_str(), nullptr);
        source = gst_bin_get_by_name(GST_BIN(pipeline_), "source");
        GstElement* sink = gst_bin_get_by_name(GST_BIN(pipeline_), "sink");
        GstPad* pad = gst_element_get_static_pad(sink, "sink");
        gst_pad_add_probe(pad, GST_PAD_PROBE_TYPE_BUFFER, look, this, nullptr);
        gst_object_unref(pad);
        gst_object_unref(sink);
        g_signal_connect(source, "captured-size",
                         G_CALLBACK(+[](GstElement*, int width, int height, Pipeline* self) {
                             const std::lock_guard lock(self->mutex);
                             self->sizes.emplace_back(width, height);
                         }),
                         this);
        g_signal_connect(source, "source-error",
                         G_CALLBACK(+[](GstElement*, Pipeline* self) { ++self->losses; }), this);
        g_signal_connect(source, "stream-state", G_CALLBACK(+[](GstElement*, gboolean found, Pipeline* self) {
                             const std::lock_guard lock(self->mutex);
                             self->states.push_back(found);
                         }),
                         this);
    }
    ~Pipeline()
    {
        set(GST_STATE_NULL);
        gst_object_unref(source);
        gst_object_unref(pipeline_);
    }

    bool set(GstState state)
    {
        // Playing is reached with the first frame, which may have to be awaited.
        return gst_element_set_state(pipeline_, state) != GST_STATE_CHANGE_FAILURE &&
               (state == GST_STATE_PLAYING ||
                gst_element_get_state(pipeline_, nullptr, nullptr, 5 * GST_SECOND) !=
                    GST_STATE_CHANGE_FAILURE);
    }
    bool more(int frames = 1)
    {
        return eventually([this, until = count + frames] { return count >= until; }, 5);
    }
    std::string error() const
    {
        GstBus* bus = gst_element_get_bus(pipeline_);
        GstMessage* message = gst_bus_pop_filtered(bus, GST_MESSAGE_ERROR);
        gst_object_unref(bus);
        if (!message) return {};
        GError* error = nullptr;
        gst_message_parse_error(message, &error, nullptr);
        const std::string text = error->message;
        g_error_free(error);
        gst_message_unref(message);
        return text;
    }
    Size size() const
    {
        const std::lock_guard lock(mutex);
        return {GST_VIDEO_INFO_WIDTH(&info), GST_VIDEO_INFO_HEIGHT(&info)};
    }

    GstElement* source;
    std::atomic<int> count = 0, wrong = 0, losses = 0;
    mutable std::mutex mutex, gate; // holding this mutex stalls the sink
    GstVideoInfo info = {};
    std::vector<Size> sizes;
    std::vector<bool> states;
    std::vector<guint8> firstRow;
    GstClockTime lastTime = 0;

private:
    static GstPadProbeReturn look(GstPad* pad, GstPadProbeInfo* probe, gpointer data)
    {
        auto* self = static_cast<Pipeline*>(data);
        const std::lock_guard wait(self->gate);
        const std::lock_guard lock(self->mutex);
        GstBuffer* buffer = GST_PAD_PROBE_INFO_BUFFER(probe);
        GstCaps* caps = gst_pad_get_current_caps(pad);
        gst_video_info_from_caps(&self->info, caps);
        gst_caps_unref(caps);
        const GstClockTime time = GST_BUFFER_PTS(buffer);
        self->wrong += gst_buffer_get_size(buffer) != GST_VIDEO_INFO_SIZE(&self->info) ||
                       !GST_CLOCK_TIME_IS_VALID(time) || time < self->lastTime;
        self->lastTime = time;
        self->firstRow.resize(gsize(GST_VIDEO_INFO_PLANE_STRIDE(&self->info, 0)));
        gst_buffer_extract(buffer, 0, self->firstRow.data(), self->firstRow.size());
        ++self->count;
        return GST_PAD_PROBE_OK;
    }

    GstElement* pipeline_;
};

class ScreenCapture : public ::testing::Test {
protected:
    static void SetUpTestSuite() { gst_init(nullptr, nullptr); }

    static std::string handle(const Surface& window)
    {
        return "window-handle=" + std::to_string(window.id());
    }
    static std::string sizeOf(GstElement* source)
    {
        gchar* text = nullptr;
        g_object_get(source, "captured-size", &text, nullptr);
        const std::string size = text;
        g_free(text);
        return size;
    }

    vc::harness::Display display{1280, 720};
};

TEST_F(ScreenCapture, RunsFromTheCommandLine)
{
#if defined(__SANITIZE_THREAD__) || defined(__SANITIZE_ADDRESS__)
    GTEST_SKIP() << "gst-launch-1.0 is started without the sanitizer that the plug-in needs";
#endif
    const auto file =
        std::filesystem::temp_directory_path() / ("screen-" + std::to_string(getpid()) + ".mkv");
    outputOf({"gst-launch-1.0", "-q", "qvxscsrc", "monitor-index=0", "num-buffers=20", "!",
              "video/x-raw,framerate=60/1", "!", "videoconvert", "!", "jpegenc", "!", "matroskamux", "!",
              "filesink", "location=" + file.string()});
    const std::string facts =
        outputOf({"ffprobe", "-v", "error", "-count_frames", "-show_entries",
                  "stream=width,height,r_frame_rate,nb_read_frames", "-of", "csv=p=0", file});
    std::filesystem::remove(file);
    EXPECT_EQ(facts, "1280,720,60/1,20\n");
}

TEST_F(ScreenCapture, Survives200Pauses)
{
    Pipeline pipeline("monitor-index=0 capture-interval=2");
    for (int i = 0; i < 200; ++i) {
        ASSERT_TRUE(pipeline.set(GST_STATE_PLAYING));
        ASSERT_TRUE(pipeline.more()) << "no frame after pause " << i;
        ASSERT_TRUE(pipeline.set(GST_STATE_PAUSED));
    }
    EXPECT_EQ(pipeline.error(), "");
    EXPECT_EQ(pipeline.wrong, 0);
}

TEST_F(ScreenCapture, FramesCarryTheirSizeThroughPauses)
{
    Surface window("Captured", red, {100, 100, 300, 200});
    ASSERT_TRUE(display.waitForWindow("Captured"));
    Pipeline pipeline(handle(window) + " capture-interval=5 do-timestamp=true");
    ASSERT_TRUE(eventually([&] { return sizeOf(pipeline.source) == "300x200"; }));
    ASSERT_TRUE(pipeline.set(GST_STATE_PLAYING));
    ASSERT_TRUE(pipeline.more());
    window.resize(402, 301);
    ASSERT_TRUE(eventually([&] { return pipeline.size() == Size(402, 301); }));
    ASSERT_TRUE(pipeline.set(GST_STATE_PAUSED));
    window.resize(333, 222);
    ASSERT_TRUE(eventually([&] { return sizeOf(pipeline.source) == "333x222"; }));
    ASSERT_TRUE(pipeline.set(GST_STATE_PLAYING));
    EXPECT_TRUE(eventually([&] { return pipeline.size() == Size(333, 222); }));

    window.close();
    EXPECT_TRUE(eventually([&] { return pipeline.losses == 1; }));
    EXPECT_THAT(pipeline.sizes, ElementsAre(Size(300, 200), Size(402, 301), Size(333, 222)));
    EXPECT_EQ(pipeline.wrong, 0);
    EXPECT_EQ(pipeline.error(), "");
    EXPECT_EQ(sizeOf(pipeline.source), "0x0");
}

TEST_F(ScreenCapture, AFixedSizeWaitsForTheWindowToFitAgain)
{
    Surface window("Captured", red, {100, 100, 300, 200});
    ASSERT_TRUE(display.waitForWindow("Captured"));
    Pipeline pipeline(handle(window) + " capture-interval=5", "video/x-raw,format=BGRA,width=300,height=200");
    ASSERT_TRUE(pipeline.set(GST_STATE_PLAYING));
    ASSERT_TRUE(pipeline.more());
    window.resize(400, 300);
    ASSERT_TRUE(eventually([&] {
        const std::lock_guard lock(pipeline.mutex);
        return pipeline.sizes.size() == 2;
    }));
    window.resize(300, 200);
    EXPECT_TRUE(pipeline.more(20));
    EXPECT_EQ(pipeline.error(), "");
    EXPECT_EQ(pipeline.wrong, 0);
}

TEST_F(ScreenCapture, MonitorIsAwaitedAndReported)
{
    Pipeline pipeline("monitor-index=1 capture-interval=5");
    ASSERT_TRUE(pipeline.set(GST_STATE_PLAYING));
    const auto reported = [&](std::size_t count) {
        return eventually([&] {
            const std::lock_guard lock(pipeline.mutex);
            return pipeline.states.size() == count;
        });
    };
    ASSERT_TRUE(reported(1));
    EXPECT_EQ(pipeline.count, 0);
    outputOf({"xrandr", "--setmonitor", "Left", "640/300x720/300+0+0", "none"});
    ASSERT_TRUE(pipeline.more());
    ASSERT_TRUE(reported(2));
    EXPECT_THAT(pipeline.states, ElementsAre(false, true));
}

TEST_F(ScreenCapture, FormatsAreOpaqueAndPaddedAsUsual)
{
    Surface window("Captured", 0x102030, {100, 100, 301, 200});
    ASSERT_TRUE(display.waitForWindow("Captured"));
    const struct {
        const char* format;
        std::vector<guint8> pixel;
        gsize row;
    } cases[] = {{"BGRA", {0x30, 0x20, 0x10, 255}, 1204},
                 {"RGBA", {0x10, 0x20, 0x30, 255}, 1204},
                 {"RGB", {0x10, 0x20, 0x30}, 904}};
    for (const auto& each : cases) {
        SCOPED_TRACE(each.format);
        Pipeline pipeline(handle(window), std::string("video/x-raw,format=") + each.format);
        ASSERT_TRUE(pipeline.set(GST_STATE_PLAYING));
        ASSERT_TRUE(pipeline.more());
        ASSERT_TRUE(pipeline.set(GST_STATE_NULL));
        EXPECT_EQ(pipeline.firstRow.size(), each.row);
        pipeline.firstRow.resize(each.pixel.size());
        EXPECT_EQ(pipeline.firstRow, each.pixel);
        EXPECT_EQ(pipeline.wrong, 0);
    }
}

TEST_F(ScreenCapture, AStalledSinkGetsTheNewestFramesWithTheirOwnTimes)
{
    Pipeline pipeline("monitor-index=0 capture-interval=10 max-frame-buffer-size=4");
    ASSERT_TRUE(pipeline.set(GST_STATE_PLAYING));
    ASSERT_TRUE(pipeline.more());
    std::unique_lock stall(pipeline.gate);
    std::this_thread::sleep_for(std::chrono::milliseconds(500));
    const GstClockTime before = pipeline.lastTime;
    const int count = pipeline.count;
    stall.unlock();
    ASSERT_TRUE(eventually([&] { return pipeline.count >= count + 2; }));
    const std::lock_guard lock(pipeline.mutex);
    const GstClockTime gap = pipeline.lastTime - before;
    // One frame was in flight when the stall began; the next five are the newest of about fifty.
    EXPECT_GT(gap, 350 * GST_MSECOND);
    EXPECT_EQ(pipeline.wrong, 0);
}

TEST_F(ScreenCapture, WindowIsChosenByProgramAndTitle)
{
    Surface other("Notes", red, {100, 100, 200, 200}), wanted("Notes – Über", blue, {400, 100, 300, 200});
    ASSERT_TRUE(display.waitForWindow("Über"));
    ASSERT_TRUE(display.waitForWindow("Notes"));
    Pipeline pipeline("capture-interval=5");
    GQueue* list = nullptr;
    ASSERT_TRUE(eventually([&] {
        g_object_get(pipeline.source, "window-list", &list, nullptr);
        return g_queue_get_length(list) == 2;
    }));
    const auto* item = static_cast<GstQvxScWindowItem*>(g_queue_peek_nth(list, 1));
    ASSERT_EQ(item->handle, wanted.id());

    // Callers pass either the whole field, including bytes after the terminator, or only the characters.
    const auto bytes = [](const void* data, gsize size) {
        return g_variant_new_fixed_array(G_VARIANT_TYPE_BYTE, data, size, 1);
    };
    g_object_set(pipeline.source, "window-owner", bytes(item->owner, sizeof item->owner), "window-name",
                 bytes(item->name, std::u16string(u"Notes – Über").size() * 2), nullptr);
    GVariant* stored = nullptr;
    g_object_get(pipeline.source, "window-name", &stored, nullptr);
    EXPECT_EQ(g_variant_get_size(stored), 24U);
    g_variant_unref(stored);
    EXPECT_EQ(sizeOf(pipeline.source), "300x200");
    ASSERT_TRUE(pipeline.set(GST_STATE_PLAYING));
    ASSERT_TRUE(pipeline.more());
    EXPECT_EQ(pipeline.size(), Size(300, 200));
}

} // namespace
