// d3d11compositor in a live pipeline: a background sets the pace while sources are added, stall, change
// and are removed.
#include "deinit.h"
#include "platform/gst/ptr.h"
#include <atomic>
#include <condition_variable>
#include <gst/app/gstappsink.h>
#include <gst/app/gstappsrc.h>
#include <gst/gst.h>
#include <gst/video/video.h>
#include <gtest/gtest.h>
#include <mutex>
#include <random>
#include <thread>
#include <vector>

namespace {

constexpr int width = 320, height = 180;

struct Seen {
    GstClockTime time;
    uint32_t middle; // the pixel in the middle of the place where the source is shown
    bool even;       // whether that place has one colour from its top to its bottom
};

class LiveMix : public testing::Test {
protected:
    void SetUp() override
    {
        gst_init(nullptr, nullptr);
        pipeline.reset(gst_parse_launch(
            "d3d11testsrc is-live=true pattern=2 ! "
            "video/x-raw(memory:D3D11Memory),format=BGRA,width=1,height=1,"
            "framerate=60/1 ! d3d11compositor name=mix keep-buffer=false sink_0::ignore=true ! "
            "video/x-raw(memory:D3D11Memory),format=BGRA,width=320,height=180,framerate=60/"
            "1,interlace-mode=progressive "
            "! tee name=tee ! queue ! appsink name=sink sync=false",
            nullptr));
        ASSERT_TRUE(pipeline);
        mix.reset(gst_bin_get_by_name(GST_BIN(pipeline.get()), "mix"));
        const GstPtr<GstElement> sink(gst_bin_get_by_name(GST_BIN(pipeline.get()), "sink"));
        GstAppSinkCallbacks callbacks{};
        callbacks.new_sample = [](GstAppSink* sink, gpointer self) {
            static_cast<LiveMix*>(self)->take(GstPtr<GstSample>(gst_app_sink_pull_sample(sink)).get());
            return GST_FLOW_OK;
        };
        gst_app_sink_set_callbacks(GST_APP_SINK(sink.get()), &callbacks, this, nullptr);
        gst_element_set_state(pipeline.get(), GST_STATE_PLAYING);
        run(200);
    }

    void TearDown() override { gst_element_set_state(pipeline.get(), GST_STATE_NULL); }

    void take(GstSample* sample)
    {
        GstBuffer* buffer = gst_sample_get_buffer(sample);
        const BufferMap map(buffer, GST_MAP_READ);
        const auto pixel = [&](int y) { return map.data<uint32_t>()[y * width + width / 2] & 0xffffff; };
        Seen frame{GST_BUFFER_PTS(buffer), pixel(height / 2), true};
        for (int y = 31; y < 149; ++y) frame.even &= pixel(y) == frame.middle;
        std::lock_guard lock(mutex);
        seen.push_back(frame);
        arrived.notify_all();
    }

    GstElement* addSource(const char* description)
    {
        GError* error = nullptr;
        GstElement* bin = gst_parse_bin_from_description(description, TRUE, &error);
        EXPECT_TRUE(bin) << error->message;
        gst_bin_add(GST_BIN(pipeline.get()), bin);
        const GstPtr<GstPad> pad(gst_element_request_pad_simple(mix.get(), "sink_%u"));
        g_object_set(pad.get(), "xpos", 60, "ypos", 30, "width", 200, "height", 120, nullptr);
        const GstPtr<GstPad> src(gst_element_get_static_pad(bin, "src"));
        EXPECT_EQ(gst_pad_link(src.get(), pad.get()), GST_PAD_LINK_OK);
        gst_element_sync_state_with_parent(bin);
        return bin;
    }

    void removeSource(GstElement* bin)
    {
        const GstPtr<GstPad> src(gst_element_get_static_pad(bin, "src"));
        const GstPtr<GstPad> pad(gst_pad_get_peer(src.get()));
        gst_element_set_locked_state(bin, TRUE);
        gst_element_set_state(bin, GST_STATE_NULL);
        gst_pad_unlink(src.get(), pad.get());
        gst_element_release_request_pad(mix.get(), pad.get());
        gst_bin_remove(GST_BIN(pipeline.get()), bin);
    }

    // Returns the frames of the next span of stream time.
    std::vector<Seen> run(int milliseconds)
    {
        std::unique_lock lock(mutex);
        seen.clear();
        EXPECT_TRUE(arrived.wait_for(lock, std::chrono::seconds(30),
                                     [&] { return int(seen.size()) >= milliseconds * 60 / 1000; }));
        return seen;
    }

    static void expectNoGap(const std::vector<Seen>& frames, const char* when)
    {
        for (size_t i = 1; i < frames.size(); ++i)
            EXPECT_NEAR(double(frames[i].time - frames[i - 1].time), 1e9 / 60, 10) << when << " " << i;
    }

    GstPtr<GstElement> pipeline, mix;
    std::mutex mutex;
    std::condition_variable arrived;
    std::vector<Seen> seen;
};

} // namespace

TEST_F(LiveMix, SourcesAreAddedStallChangeAndAreRemoved)
{
    constexpr uint32_t red = 0xff0000, green = 0x00ff00;
    auto frames = run(500);
    expectNoGap(frames, "background alone");
    EXPECT_EQ(frames.back().middle, 0u);

    GstElement* source = addSource(
        "videotestsrc is-live=true pattern=4 name=source ! capsfilter name=size "
        "caps=video/x-raw,format=BGRA,width=640,height=360,framerate=30/1 ! valve name=valve ! d3d11upload");
    run(200);
    frames = run(500);
    expectNoGap(frames, "with a source");
    EXPECT_EQ(frames.front().middle, red);
    EXPECT_EQ(frames.back().middle, red);

    const GstPtr<GstElement> valve(gst_bin_get_by_name(GST_BIN(source), "valve"));
    g_object_set(valve.get(), "drop", TRUE, nullptr);
    frames = run(500);
    expectNoGap(frames, "stalled");
    EXPECT_EQ(frames.back().middle, red);

    const GstPtr<GstElement> size(gst_bin_get_by_name(GST_BIN(source), "size"));
    gst_util_set_object_arg(G_OBJECT(size.get()), "caps",
                            "video/x-raw,format=BGRA,width=300,height=500,framerate=25/1");
    const GstPtr<GstElement> pattern(gst_bin_get_by_name(GST_BIN(source), "source"));
    g_object_set(pattern.get(), "pattern", 5, nullptr);
    g_object_set(valve.get(), "drop", FALSE, nullptr);
    run(200);
    frames = run(500);
    expectNoGap(frames, "another size");
    EXPECT_EQ(frames.back().middle, green);

    removeSource(source);
    run(100);
    frames = run(500);
    expectNoGap(frames, "gone");
    EXPECT_EQ(frames.back().middle, 0u);
}

// If frames are always late, as from a slow device, the newest one is shown.
TEST_F(LiveMix, ALateSourceIsShownAndDelaysNobody)
{
    GstElement* source =
        addSource("videotestsrc is-live=true pattern=4 name=source ! identity ts-offset=-300000000 ! "
                  "video/x-raw,format=BGRA,width=64,height=64,framerate=30/1 ! d3d11upload");
    run(600);
    const GstPtr<GstElement> pattern(gst_bin_get_by_name(GST_BIN(source), "source"));
    g_object_set(pattern.get(), "pattern", 5, nullptr);
    const auto frames = run(500);
    expectNoGap(frames, "late source");
    EXPECT_EQ(frames.front().middle, 0xff0000u);
    EXPECT_EQ(frames[frames.size() / 2].middle, 0x00ff00u);
}

// A text is redrawn in place as fast as possible; no frame shows half of it, and none is missing.
TEST_F(LiveMix, AnImageIsRedrawnWhileItIsShown)
{
    GstElement* source =
        addSource("videotestsrc is-live=true ! video/x-raw,format=BGRA,width=1,height=1,framerate=60/1 ! "
                  "d3d11upload");
    const GstPtr<GstPad> src(gst_element_get_static_pad(source, "src"));
    const GstPtr<GstPad> pad(gst_pad_get_peer(src.get()));
    std::vector<uint32_t> text(200 * 120, 0xff000000);
    const GstPtr<GstBuffer> image(gst_buffer_new_wrapped_full(
        GST_MEMORY_FLAG_READONLY, text.data(), text.size() * 4, 0, text.size() * 4, nullptr, nullptr));
    gst_buffer_add_video_meta(image.get(), GST_VIDEO_FRAME_FLAG_NONE, GST_VIDEO_FORMAT_BGRA, 200, 120);
    g_object_set(pad.get(), "image-buffer", image.get(), nullptr);

    std::atomic<bool> drawing{true};
    std::thread drawer([&] {
        for (uint32_t colour = 1; drawing; ++colour) {
            g_object_set(pad.get(), "image-lock", TRUE, nullptr);
            std::fill(text.begin(), text.end(), 0xff000000 | colour * 0x010307);
            g_object_set(pad.get(), "image-unlock", TRUE, nullptr);
        }
    });
    run(200);
    const auto frames = run(500);
    drawing = false;
    drawer.join();
    expectNoGap(frames, "with a text");
    size_t changes = 0;
    for (size_t i = 1; i < frames.size(); ++i) {
        EXPECT_TRUE(frames[i].even) << "half a text in frame " << i;
        changes += frames[i].middle != frames[i - 1].middle;
    }
    EXPECT_GT(changes, frames.size() / 2);

    g_object_set(pad.get(), "image-buffer", nullptr, nullptr); // from here on the text is its owner's alone
}

// Adding and removing sources of all sizes and rates leaves no gap in the output.
TEST_F(LiveMix, ManySourcesAreAddedAndRemoved)
{
    std::vector<GstElement*> sources;
    std::mt19937 random(7);
    run(0);
    for (int i = 0; i < 80; ++i) {
        if (sources.size() > 4 || (!sources.empty() && random() % 2)) {
            const size_t which = random() % sources.size();
            removeSource(sources[which]);
            sources.erase(sources.begin() + long(which));
        } else {
            const auto number = [&](unsigned least, unsigned most) {
                return std::to_string(least + random() % (most - least));
            };
            sources.push_back(
                addSource(("videotestsrc is-live=true ! video/x-raw,format=BGRA,width=" + number(1, 700) +
                           ",height=" + number(1, 500) + ",framerate=" + number(5, 90) + "/1 ! d3d11upload")
                              .c_str()));
        }
        g_usleep(random() % 40000);
    }
    std::unique_lock lock(mutex);
    const auto frames = seen;
    lock.unlock();
    expectNoGap(frames, "many sources");
    for (GstElement* source : sources) removeSource(source);
}

// Buffer pools use the memory of a frame again, so its address does not tell whether the frame is the same.
TEST(LiveCompositor, AThumbnailOfAMovingPictureMoves)
{
    gst_init(nullptr, nullptr);
    const GstPtr<GstElement> pipeline(gst_parse_launch(
        "videotestsrc is-live=true pattern=ball ! video/x-raw,format=NV12,width=160,height=90,framerate=30/1 "
        "! "
        "d3d11upload ! d3d11colorconvert ! video/x-raw(memory:D3D11Memory),format=BGRA ! queue ! mix.sink_0 "
        "qvxlivecompositor name=mix frame-interval=200000000 ! "
        "video/x-raw(memory:D3D11Memory),format=BGRA,width=80,height=46,framerate=30/1 ! "
        "appsink name=sink sync=false",
        nullptr));
    ASSERT_TRUE(pipeline);
    const GstPtr<GstElement> mix(gst_bin_get_by_name(GST_BIN(pipeline.get()), "mix"));
    const GstPtr<GstElement> sink(gst_bin_get_by_name(GST_BIN(pipeline.get()), "sink"));
    const GstPtr<GstPad> pad(gst_element_get_static_pad(mix.get(), "sink_0"));
    g_object_set(pad.get(), "width", 80, "height", 46, nullptr);
    gst_element_set_state(pipeline.get(), GST_STATE_PLAYING);
    constexpr int count = 15;
    std::vector<uint8_t> before;
    int changes = 0;
    for (int i = 0; i < count; ++i) {
        const GstPtr<GstSample> sample(gst_app_sink_pull_sample(GST_APP_SINK(sink.get())));
        const BufferMap map(gst_sample_get_buffer(sample.get()), GST_MAP_READ);
        std::vector<uint8_t> now(map.data<uint8_t>(), map.data<uint8_t>() + 80 * 46 * 4);
        changes += now != before;
        before = std::move(now);
    }
    gst_element_set_state(pipeline.get(), GST_STATE_NULL);
    EXPECT_GT(changes, count / 2);
}

// A source above a red one, and a second one that has not delivered yet.
class Replacement : public testing::Test {
protected:
    struct Sight {
        uint32_t colour;
        GstClockTime time;
    };
    static constexpr uint32_t red = 0xffff0000, green = 0xff00ff00, blue = 0xff0000ff;

    // The first source ends after this many frames.
    void start(int frames)
    {
        gst_init(nullptr, nullptr);
        const std::string format = "video/x-raw,format=BGRA,width=64,height=64";
        const std::string description =
            "qvxlivecompositor name=mix ! "
            "video/x-raw(memory:D3D11Memory),format=BGRA,width=64,height=64,framerate=30/1 ! "
            "appsink name=sink sync=false "
            "videotestsrc is-live=true pattern=red ! " +
            format + ",framerate=30/1 ! d3d11upload ! mix.sink_0 " +
            "videotestsrc is-live=true pattern=green num-buffers=" + std::to_string(frames) + " ! " + format +
            ",framerate=30/1 ! d3d11upload ! mix.sink_1 " +
            "appsrc name=next is-live=true format=time caps=" + format + " ! d3d11upload ! mix.sink_2";
        pipeline.reset(gst_parse_launch(description.c_str(), nullptr));
        ASSERT_TRUE(pipeline);
        sink.reset(gst_bin_get_by_name(GST_BIN(pipeline.get()), "sink"));
        next.reset(gst_bin_get_by_name(GST_BIN(pipeline.get()), "next"));
        const GstPtr<GstElement> mix(gst_bin_get_by_name(GST_BIN(pipeline.get()), "mix"));
        firstPad.reset(gst_element_get_static_pad(mix.get(), "sink_1"));
        nextPad.reset(gst_element_get_static_pad(mix.get(), "sink_2"));
    }
    void TearDown() override { gst_element_set_state(pipeline.get(), GST_STATE_NULL); }

    void play(guint firstZorder, guint nextZorder)
    {
        g_object_set(firstPad.get(), "zorder", firstZorder, nullptr);
        g_object_set(nextPad.get(), "zorder", nextZorder, nullptr);
        gst_element_set_state(pipeline.get(), GST_STATE_PLAYING);
        while (see().colour != green) {
        }
    }

    Sight see()
    {
        const GstPtr<GstSample> sample(gst_app_sink_pull_sample(GST_APP_SINK(sink.get())));
        GstBuffer* const buffer = gst_sample_get_buffer(sample.get());
        return {BufferMap(buffer, GST_MAP_READ).data<uint32_t>()[64 * 32], GST_BUFFER_PTS(buffer)};
    }

    // Returns the last sight of this span.
    Sight seeOnly(uint32_t colour, GstClockTime span)
    {
        Sight now = see();
        for (const GstClockTime end = now.time + span; now.time < end; now = see())
            if (now.colour != colour) return now;
        return now;
    }

    GstPtr<GstElement> pipeline, sink, next;
    GstPtr<GstPad> firstPad, nextPad;
};

// As when a camera is unplugged.
TEST_F(Replacement, UncoversNothing)
{
    start(10);
    play(5, 5);
    EXPECT_EQ(seeOnly(green, 3 * GST_SECOND).colour, green);
    g_object_set(firstPad.get(), "alpha", 0.0, nullptr);
    EXPECT_EQ(seeOnly(green, 300 * GST_MSECOND).colour, green);

    std::vector<uint32_t> pixels(64 * 64, blue);
    gst_app_src_push_buffer(GST_APP_SRC(next.get()),
                            gst_buffer_new_memdup(pixels.data(), pixels.size() * sizeof blue));
    while (see().colour != blue) {
    }
    gst_app_src_end_of_stream(GST_APP_SRC(next.get()));
    EXPECT_EQ(seeOnly(blue, GST_SECOND).colour, blue);
    EXPECT_EQ(seeOnly(blue, 5 * GST_SECOND).colour, red) << "nothing follows";
}

// A source can be hidden at any moment, even while a frame is being mixed.
TEST_F(Replacement, UncoversNothingInTheMiddleOfAFrame)
{
    start(-1);
    static std::atomic<GstPad*> hidden; // by the next frame, when it reads the lowest layer
    hidden = nullptr;
    std::vector<uint32_t> pixels(64 * 64, red);
    const GstPtr<GstBuffer> image(gst_buffer_new_memdup(pixels.data(), pixels.size() * sizeof red));
    GstVideoMeta* const meta =
        gst_buffer_add_video_meta(image.get(), GST_VIDEO_FRAME_FLAG_NONE, GST_VIDEO_FORMAT_BGRA, 64, 64);
    static const auto mapPlane = meta->map;
    meta->map = [](auto... arguments) {
        if (GstPad* const pad = hidden.exchange(nullptr)) g_object_set(pad, "alpha", 0.0, nullptr);
        return mapPlane(arguments...);
    };
    const GstPtr<GstElement> mix(gst_bin_get_by_name(GST_BIN(pipeline.get()), "mix"));
    const GstPtr<GstPad> lowest(gst_element_get_static_pad(mix.get(), "sink_0"));
    g_object_set(lowest.get(), "image-buffer", image.get(), nullptr);
    play(5, 5);
    hidden = firstPad.get();
    EXPECT_EQ(seeOnly(green, 500 * GST_MSECOND).colour, green);
    EXPECT_FALSE(hidden.load());
}

// The first successor only holds the place of the second one.
TEST_F(Replacement, ATranslucentSourceWithTwoSuccessorsIsShownOnce)
{
    start(-1);
    const GstPtr<GstElement> mix(gst_bin_get_by_name(GST_BIN(pipeline.get()), "mix"));
    const GstPtr<GstPad> second(gst_element_request_pad_simple(mix.get(), "sink_%u"));
    g_object_set(second.get(), "zorder", 5, nullptr);
    play(5, 5);
    g_object_set(firstPad.get(), "alpha", 0.5, nullptr);
    uint32_t blend;
    while ((blend = see().colour) == green) {
    }
    g_object_set(firstPad.get(), "alpha", 0.0, nullptr);
    EXPECT_EQ(seeOnly(blend, 500 * GST_MSECOND).colour, blend);
}

// Whoever hides a source must not see it in the place that it had before.
TEST_F(Replacement, ASourceThatWasMovedStandsInForNobody)
{
    start(-1);
    play(5, 7);
    g_object_set(firstPad.get(), "zorder", 7, nullptr);
    g_object_set(nextPad.get(), "zorder", 5, nullptr);
    EXPECT_EQ(seeOnly(green, 200 * GST_MSECOND).colour, green);
    g_object_set(firstPad.get(), "alpha", 0.0, nullptr);
    const GstClockTime hidden = see().time;
    Sight now;
    while ((now = see()).colour == green) {
    }
    EXPECT_LT(now.time, hidden + GST_SECOND);
}
