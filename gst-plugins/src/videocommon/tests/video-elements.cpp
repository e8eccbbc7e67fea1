// The video effect elements as a pipeline uses them. Their formulas are tested in video/.
#include "platform/gst/ptr.h"
#include "tests/harness/process.h"
#include <filesystem>
#include <fstream>
#include <gst/app/gstappsink.h>
#include <gst/check/gstharness.h>
#include <gtest/gtest.h>
#include <set>

namespace {

using Pixels = std::vector<uint32_t>;
constexpr uint32_t green = 0xff20c020, red = 0xffc02020;

Pixels pixelsOf(GstBuffer* buffer)
{
    const BufferMap map(buffer, GST_MAP_READ);
    return map ? Pixels(map.data<uint32_t>(), map.data<uint32_t>() + map.size() / 4) : Pixels();
}

void writePlate(const char* path, uint32_t colour)
{
    std::ofstream(path) << "P6 1 1 255 " << char(colour >> 16) << char(colour >> 8) << char(colour);
}

class Element {
public:
    explicit Element(const char* factory) : harness(gst_harness_new(factory)) { resize(64, 48); }
    ~Element() { gst_harness_teardown(harness); }

    void resize(int width, int height, const char* format = "BGRA")
    {
        count_ = width * height;
        const GstPtr<char> caps(
            g_strdup_printf("video/x-raw(memory:D3D11Memory),format=%s,width=%d,height=%d,framerate=30/1",
                            format, width, height));
        gst_harness_set_src_caps_str(harness, caps.get());
    }
    void set(const char* name, const char* value)
    {
        gst_util_set_object_arg(G_OBJECT(harness->element), name, value);
    }

    GstFlowReturn push(uint32_t colour, GstClockTime time = GST_CLOCK_TIME_NONE)
    {
        const Pixels pixels(count_, colour);
        GstBuffer* const buffer = gst_buffer_new_memdup(pixels.data(), pixels.size() * 4);
        GST_BUFFER_PTS(buffer) = time;
        return gst_harness_push(harness, buffer);
    }
    GstPtr<GstBuffer> pull() { return GstPtr<GstBuffer>(gst_harness_pull(harness)); }
    // Reads a copy, because ThreadSanitizer cannot see the hand-over inside the harness.
    GstClockTime pullTime() { return GstPtr<GstBuffer>(gst_buffer_copy(pull().get()))->pts; }
    Pixels process(uint32_t colour)
    {
        return push(colour) == GST_FLOW_OK ? pixelsOf(pull().get()) : Pixels();
    }

    bool reachesAlpha(uint32_t colour, bool opaque)
    {
        for (int i = 0; i < 10000; ++i, g_usleep(3000))
            if (const uint32_t alpha = process(colour).at(0) >> 24; opaque ? alpha > 240 : alpha == 0)
                return true;
        return false;
    }

    GstHarness* const harness;

private:
    size_t count_ = 0;
};

class VideoElements : public testing::Test {
protected:
    VideoElements()
    {
        gst_init(nullptr, nullptr);
        std::filesystem::current_path(folder.path());
        writePlate("plate.png", green);
    }
    ~VideoElements() override { std::filesystem::current_path(previous); }

    const std::filesystem::path previous = std::filesystem::current_path();
    const vc::harness::Folder folder;
};

// Runs the command line at the top of an element's source file on noise, and returns the distinct frames.
std::set<Pixels> runExample(const std::string& factory, bool withElement)
{
    std::ifstream file(std::string(getenv("VC_ELEMENTS")) + "/" + factory + "/" + factory + ".cpp");
    const std::string source(std::istreambuf_iterator<char>(file), {});
    const size_t from = source.find(factory, source.find("gst-launch-1.0")),
                 to = source.find("! d3d11videosink");
    const std::string line = "videotestsrc is-live=1 num-buffers=20 pattern=snow foreground-color=0xff20c020 "
                             "background-color=0xff20b820 ! "
                             "video/x-raw,format=BGRA,width=64,height=48,framerate=100/1 ! d3d11upload ! " +
                             (withElement ? source.substr(from, to - from) + "! " : "") +
                             "appsink name=sink sync=0";
    const GstPtr<GstElement> pipeline(gst_parse_launch(line.c_str(), nullptr));
    const GstPtr<GstElement> sink(gst_bin_get_by_name(GST_BIN(pipeline.get()), "sink"));
    gst_element_set_state(pipeline.get(), GST_STATE_PLAYING);
    std::set<Pixels> frames;
    int count = 0;
    for (; const GstPtr<GstSample> sample{
             gst_app_sink_try_pull_sample(GST_APP_SINK(sink.get()), 30 * GST_SECOND)};
         ++count)
        frames.insert(pixelsOf(gst_sample_get_buffer(sample.get())));
    gst_element_set_state(pipeline.get(), GST_STATE_NULL);
    EXPECT_EQ(count, 20) << line;
    return frames;
}

} // namespace

TEST_F(VideoElements, TheirExamplesRun)
{
    const auto plain = runExample("qvxd3d11nr", false);
    for (const char* factory : {"qvxd3d11keystone", "qvxd3d11atanr", "qvxd3d11nr", "qvxd3d11vsr"})
        EXPECT_TRUE(runExample(factory, true) != plain) << factory;
    EXPECT_TRUE(runExample("qvxvideostabilizer", true) == plain);
    runExample("qvxd3d11chromakey", true); // whether a result arrives within these frames depends on timing
}

TEST_F(VideoElements, SurviveChangesWhileFramesFlow)
{
    const struct {
        const char* factory;
        std::vector<std::array<const char*, 2>> changes;
    } cases[] = {
        {"qvxd3d11keystone", {{"uniforms", "u,width=1,height=1,m00=1,m11=1,m22=1"}, {"uniforms", "u"}}},
        {"qvxd3d11atanr", {{"adapter", "0"}, {"adapter", "-1"}}},
        {"qvxd3d11nr",
         {{"non-local-mean-radius", "11"},
          {"non-local-mean-weight", "0"},
          {"non-local-mean-radius", "1"},
          {"non-local-mean-weight", "30"}}},
        {"qvxd3d11vsr",
         {{"output-width", "99"},
          {"output-height", "70"},
          {"quality-level", "7"},
          {"output-width", "0"},
          {"output-width", "5"}}},
        {"qvxd3d11chromakey",
         {{"origin-bg1", "plate.png"},
          {"uniforms", "u,max-h=1,max-s=1,max-v=1,edge-erosion=1"},
          {"origin-bg2", "plate.png"},
          {"uniforms", "u,high-performance=1,enable-hue-adjustment=1"},
          {"origin-bg2", "missing.png"}}},
        {"qvxvideostabilizer", {{"latency", "1000"}, {"latency", "0"}}},
    };
    for (const auto& test : cases) {
        Element element(test.factory);
        std::atomic<int> frames = 0, changes = 0;
        const std::jthread setter([&] {
            for (; changes < 1000; ++changes) {
                while (frames < changes / 10) g_usleep(100);
                const auto [name, value] = test.changes[(changes + changes / 10) % test.changes.size()];
                element.set(name, value);
            }
        });
        for (; changes < 1000; ++frames) {
            if (frames % 20 == 19)
                element.resize(30 + frames % 50, 50, frames % 40 == 19 ? "RGB10A2_LE" : "RGBA");
            EXPECT_FALSE(element.process(green).empty()) << test.factory;
        }
    }
}

TEST_F(VideoElements, SuperResolutionRenegotiates)
{
    Element element("qvxd3d11vsr");
    element.set("output-width", "100");
    EXPECT_EQ(element.process(red), Pixels(64 * 48, red));
    element.set("output-height", "90");
    EXPECT_EQ(element.process(red), Pixels(100 * 90, red));
}

TEST_F(VideoElements, ChromaKeyFollowsItsPlateSizeAndMask)
{
    Element key("qvxd3d11chromakey");
    EXPECT_EQ(key.process(green).at(0), green);
    key.set("origin-bg1", "plate.png");
    // It is switched on in the middle of the stream, which goes on until the key is ready.
    EXPECT_EQ(key.process(green).at(0), green);
    EXPECT_TRUE(key.reachesAlpha(green, false));
    // From then on the screen must not show, not even after a change of size.
    key.resize(90, 70);
    for (int frame = 0; frame < 20; ++frame) ASSERT_EQ(key.process(green).at(0) >> 24, 0u);
    EXPECT_TRUE(key.reachesAlpha(red, true));

    const std::string everywhere(90 * 70, '\xff');
    for (const size_t length : {size_t(10), everywhere.size(), size_t(0)}) {
        const GstPtr<GBytes> mask(length ? g_bytes_new(everywhere.data(), length) : nullptr);
        g_object_set(key.harness->element, "foreground-mask", mask.get(), nullptr);
        key.set("uniforms", "u,max-h=1,max-s=1,max-v=1");
        EXPECT_TRUE(key.reachesAlpha(green, length == everywhere.size())) << length;
    }
    // The screen must not show for a single frame while its plate is replaced, nor after a bad one.
    writePlate("again.png", green);
    for (const char* plate : {"again.png", "missing.png"}) {
        key.set("origin-bg1", plate);
        for (int frame = 0; frame < 20; ++frame) ASSERT_EQ(key.process(green).at(0) >> 24, 0u) << plate;
    }
    writePlate("red.png", red);
    key.set("origin-bg1", "red.png");
    EXPECT_TRUE(key.reachesAlpha(green, true));
    EXPECT_TRUE(key.reachesAlpha(red, false));
}

TEST_F(VideoElements, ChromaKeyHidesAScreenThatWasNeverShown)
{
    Element key("qvxd3d11chromakey");
    key.set("origin-bg1", "plate.png");
    key.set("hide-unkeyed", "true");
    for (int frame = 0; frame < 20; ++frame) ASSERT_EQ(key.process(green).at(0) >> 24, 0u);
    EXPECT_TRUE(key.reachesAlpha(red, true));
}

TEST_F(VideoElements, StabilizerReleasesOnTimeAndInOrder)
{
    Element element("qvxvideostabilizer");
    GstHarness* const harness = element.harness;
    element.set("latency", "100000000");
    element.push(red, GST_SECOND);
    element.resize(8, 8);
    ASSERT_TRUE(gst_harness_wait_for_clock_id_waits(harness, 1, 30));
    EXPECT_EQ(gst_harness_buffers_received(harness), 0u);
    EXPECT_EQ(gst_harness_events_received(harness), 3u); // the new caps wait too

    // The queue spans at most 0.6 s, so the last of these waits.
    element.push(red, 1100 * GST_MSECOND);
    std::atomic<bool> accepted = false;
    std::jthread upstream([&] { accepted = element.push(red, 1700 * GST_MSECOND) == GST_FLOW_OK; });
    g_usleep(50000);
    EXPECT_FALSE(accepted);
    ASSERT_TRUE(gst_harness_crank_single_clock_wait(harness));
    EXPECT_EQ(element.pullTime(), 1100 * GST_MSECOND);
    EXPECT_EQ(gst_clock_get_time(GST_ELEMENT_CLOCK(harness->element)), 1100 * GST_MSECOND);
    upstream.join();
    EXPECT_TRUE(accepted);

    gst_harness_push_event(harness, gst_event_new_flush_start());
    gst_harness_push_event(harness, gst_event_new_flush_stop(FALSE));
    GstSegment segment;
    gst_segment_init(&segment, GST_FORMAT_TIME);
    gst_harness_push_event(harness, gst_event_new_segment(&segment));
    element.push(red, 0); // late
    EXPECT_EQ(element.pullTime(), 100 * GST_MSECOND);
}

// Upstream does not repeat its caps after a flush.
TEST_F(VideoElements, StabilizerKeepsQueuedCapsOverAFlush)
{
    Element element("qvxvideostabilizer");
    GstHarness* const harness = element.harness;
    element.push(red, GST_SECOND);
    ASSERT_TRUE(gst_harness_wait_for_clock_id_waits(harness, 1, 30));
    element.resize(8, 8);
    gst_harness_push_event(harness, gst_event_new_flush_start());
    gst_harness_push_event(harness, gst_event_new_flush_stop(FALSE));
    GstSegment segment;
    gst_segment_init(&segment, GST_FORMAT_TIME);
    gst_harness_push_event(harness, gst_event_new_segment(&segment));
    element.push(red, 0);
    EXPECT_EQ(element.pullTime(), 0u);
    const GstPtr<GstCaps> caps(gst_pad_get_current_caps(harness->sinkpad));
    int width = 0;
    gst_structure_get_int(gst_caps_get_structure(caps.get(), 0), "width", &width);
    EXPECT_EQ(width, 8);
}
