// Tests what an encoder receives when its input jitters, loses frames, stalls or is paused.
#include "qvxsdk/Encoder/EncoderGraph.h"
#include "tests/harness/process.h"
#include <gmock/gmock.h>
#include <gst/app/gstappsrc.h>
#include <gtest/gtest.h>

using namespace QVXSDK::Encoder;

namespace {

constexpr GstClockTime frame = GST_SECOND / 50;
constexpr GstClockTime margin = 100; // that each frame keeps from the beginning of its slot

class EncoderInput : public testing::Test {
protected:
    static void SetUpTestSuite() { gst_init(nullptr, nullptr); }
    void SetUp() override
    {
        gst_segment_init(&segment, GST_FORMAT_TIME);
        pipeline.reset(
            gst_parse_launch("appsrc name=src format=time max-bytes=0 ! fakesink name=sink sync=false "
                             "async=false signal-handoffs=true",
                             nullptr));
        source.reset(gst_bin_get_by_name(GST_BIN(pipeline.get()), "src"));
        const GstPtr<GstElement> sink(gst_bin_get_by_name(GST_BIN(pipeline.get()), "sink"));
        const auto keep = +[](GstElement*, GstBuffer* buffer, GstPad*, EncoderInput* self) {
            self->times.push_back(GST_BUFFER_PTS(buffer));
            self->bytes += gst_buffer_get_size(buffer);
        };
        g_signal_connect(sink.get(), "handoff", G_CALLBACK(keep), this);
        gst_element_set_state(pipeline.get(), GST_STATE_PLAYING);
    }
    void TearDown() override { gst_element_set_state(pipeline.get(), GST_STATE_NULL); }

    void waitForRoom()
    {
        while (gst_app_src_get_current_level_buffers(GST_APP_SRC(source.get())) > 5) g_usleep(100);
    }
    void send(InputLine& line, const char* caps, GstClockTime time, gsize size)
    {
        if (!isSlow) waitForRoom();
        const GstPtr<GstBuffer> buffer(gst_buffer_new_allocate(nullptr, size, nullptr));
        GST_BUFFER_PTS(buffer.get()) = time;
        const GstPtr<GstCaps> parsed(gst_caps_from_string(caps));
        const GstPtr<GstSample> sample(gst_sample_new(buffer.get(), parsed.get(), &segment, nullptr));
        line.take(sample.get());
    }
    void sendFrame(InputLine& line, GstClockTime time)
    {
        send(line, "video/x-raw, format=GRAY8, width=4, height=4", time, 16);
    }
    void sendAudio(InputLine& line, GstClockTime time) // 10 ms
    {
        send(line, "audio/x-raw, format=F32LE, layout=interleaved, rate=48000, channels=1", time, 480 * 4);
    }
    void finish(InputLine& line)
    {
        line.end();
        const GstPtr<GstBus> bus(gst_element_get_bus(pipeline.get()));
        const GstPtr<GstMessage> end(gst_bus_timed_pop_filtered(bus.get(), 5 * GST_SECOND, GST_MESSAGE_EOS));
        ASSERT_TRUE(end);
    }
    void expectGrid(std::size_t count, GstClockTime start)
    {
        ASSERT_EQ(times.size(), count);
        for (std::size_t i = 0; i < count; ++i) EXPECT_EQ(times[i], start + i * frame + margin) << i;
    }

    GstSegment segment;
    GstPtr<GstElement> pipeline;
    GstPtr<GstElement> source;
    std::vector<GstClockTime> times; // of the buffers received
    gsize bytes = 0;
    bool isSlow = false;
    PauseCuts cuts{frame};
    Counters counters;
};

} // namespace

TEST_F(EncoderInput, FramesFallIntoTheirSlots)
{
    VideoLine line(cuts, source.get(), frame, {50, 1}, counters);
    const GstClockTime start = 1000 * GST_SECOND;
    for (int i = 0; i < 50; ++i) {
        if (i == 20 || i == 21) continue; // lost upstream
        sendFrame(line, start + i * frame + (i && i % 2 ? frame / 4 : 0));
    }
    finish(line);
    expectGrid(50, start);
    EXPECT_EQ(counters.frames, 50);
    EXPECT_EQ(counters.drops, 2);
}

TEST_F(EncoderInput, FramesThatAnUnsteadyInputLacksAreNotDropped)
{
    VideoLine line(cuts, source.get(), 0, {50, 1}, counters);
    for (int i = 0; i <= 40; i += 2) sendFrame(line, i * frame);
    line.fill(2200 * GST_MSECOND); // a stall
    finish(line);
    expectGrid(80, 0);
    EXPECT_EQ(counters.drops, 0);
}

TEST_F(EncoderInput, ConvertsEveryFrameRate)
{
    for (const unsigned rate : {25, 60, 100}) {
        const GstClockTime duration = GST_SECOND / rate;
        VideoLine line(cuts, source.get(), duration, {50, 1}, counters);
        for (unsigned i = 0; i <= rate; ++i) {
            waitForRoom();
            sendFrame(line, i * duration);
        }
        EXPECT_EQ(line.getLastTime(), GST_SECOND + margin) << rate;
    }
    EXPECT_EQ(counters.drops, 0);
}

// The encoder takes nothing, and the graph loses every second frame.
TEST_F(EncoderInput, CountsTheFramesThatASlowEncoderLoses)
{
    gst_element_set_state(pipeline.get(), GST_STATE_PAUSED);
    isSlow = true;
    VideoLine line(cuts, source.get(), frame, {50, 1}, counters);
    for (int i = 0; i <= 500; i += 2) sendFrame(line, i * frame);
    EXPECT_EQ(counters.frames, 501);
    EXPECT_GT(counters.drops, 400);
}

TEST_F(EncoderInput, ASlowEncoderLosesNoAudio)
{
    gst_element_set_state(pipeline.get(), GST_STATE_PAUSED);
    isSlow = true;
    AudioLine line(cuts, source.get());
    for (int i = 0; i < 300; ++i) sendAudio(line, i * 10 * GST_MSECOND);
    gst_element_set_state(pipeline.get(), GST_STATE_PLAYING);
    finish(line);
    EXPECT_EQ(bytes, 3 * 48000 * 4);
}

TEST_F(EncoderInput, PausesCutWholeFrames)
{
    VideoLine line(cuts, source.get(), frame, {50, 1}, counters);
    for (int i = 0; i < 500; ++i) {
        const GstClockTime now = i * frame;
        if (i % 100 == 30) cuts.pause(now + 7 * GST_MSECOND);
        if (i % 100 == 60) cuts.resume(now + 3 * GST_MSECOND);
        sendFrame(line, now);
    }
    finish(line);
    expectGrid(350, 0);
    EXPECT_EQ(counters.drops, 0);

    GstClockTime inCut = 31 * frame, after = 490 * frame;
    EXPECT_FALSE(cuts.map(inCut));
    EXPECT_TRUE(cuts.map(after));
    EXPECT_EQ(after, 340 * frame);
}

TEST_F(EncoderInput, RepeatsTheLastFrameDuringAStall)
{
    VideoLine line(cuts, source.get(), frame, {50, 1}, counters);
    for (int i = 0; i < 10; ++i) sendFrame(line, i * frame);
    std::vector<GstClockTime> stalls;
    for (GstClockTime now = 0; now < 4 * GST_SECOND; now += GST_SECOND / 4) {
        if (line.fill(now)) stalls.push_back(now);
        waitForRoom();
    }
    EXPECT_THAT(stalls, testing::ElementsAre(1500 * GST_MSECOND));
    sendFrame(line, 200 * frame);
    finish(line);
    expectGrid(201, 0);
    EXPECT_EQ(counters.drops, 190);
}

TEST_F(EncoderInput, AudioHasNoGaps)
{
    AudioLine line(cuts, source.get());
    for (int i = 0; i < 200; ++i) {
        if (i >= 50 && i < 60) continue;                          // lost
        const GstClockTime late = i == 100 ? 2 * GST_MSECOND : 0; // jitter
        if (i == 150) sendAudio(line, 1495 * GST_MSECOND);        // overlaps
        sendAudio(line, i * 10 * GST_MSECOND + late);
    }
    finish(line);
    EXPECT_EQ(bytes, 2 * 48000 * 4);
    for (std::size_t i = 1; i < times.size(); ++i) EXPECT_LT(times[i - 1], times[i]);
}

// Frames from before the pause still wait for a slow encoder when the recording resumes. The first new one
// must be the key frame: what precedes it may be a copy that only the encoder has seen.
TEST_F(EncoderInput, ResumesWithAKeyFrameBehindTheBacklog)
{
    const GstPtr<GstElement> camera(
        gst_parse_launch("videotestsrc is-live=true ! video/x-raw, format=I420, width=320, height=180, "
                         "framerate=50/1 ! proxysink name=sink",
                         nullptr));
    const GstPtr<GstElement> sink(gst_bin_get_by_name(GST_BIN(camera.get()), "sink"));
    QvxEncoderParam param;
    param.mVideoProfile.mEncoder = VIDEO_ENCODER_H264_SOFTWARE;
    param.mVideoProfile.mResultion = {320, 180};
    param.mVideoProfile.mBitrate = 500;
    param.mVideoProfile.mFrameRate = {50, 1};
    param.mVideoProfile.mKeyFrameInterval = 10'000;
    EncoderGraph encoder("test", param, false);
    encoder.setInput({true, false, "I420", {320, 180}, {50, 1}});
    ASSERT_EQ(encoder.createPipeline(), 0);
    encoder.setInputProxySinks(sink.get(), nullptr);

    struct {
        std::atomic<bool> isSlow = false;
        std::atomic<unsigned> encoded = 0, lastKey = 0;
    } state;
    const GstPtr<GstIterator> found(
        gst_bin_iterate_all_by_element_factory_name(GST_BIN(encoder.getPipeline()), "x264enc"));
    GValue item = G_VALUE_INIT;
    ASSERT_EQ(gst_iterator_next(found.get(), &item), GST_ITERATOR_OK);
    auto* const x264 = GST_ELEMENT(g_value_get_object(&item));
    const auto watch = [&](const char* pad, GstPadProbeCallback probe) {
        const GstPtr<GstPad> watched(gst_element_get_static_pad(x264, pad));
        gst_pad_add_probe(watched.get(), GST_PAD_PROBE_TYPE_BUFFER, probe, &state, nullptr);
    };
    watch("sink", [](GstPad*, GstPadProbeInfo*, gpointer data) {
        while (static_cast<decltype(state)*>(data)->isSlow) g_usleep(1000);
        return GST_PAD_PROBE_OK;
    });
    watch("src", [](GstPad*, GstPadProbeInfo* info, gpointer data) {
        auto& to = *static_cast<decltype(state)*>(data);
        const unsigned number = to.encoded++;
        if (!GST_BUFFER_FLAG_IS_SET(GST_PAD_PROBE_INFO_BUFFER(info), GST_BUFFER_FLAG_DELTA_UNIT))
            to.lastKey = number;
        return GST_PAD_PROBE_OK;
    });
    g_value_unset(&item);

    gst_element_set_state(camera.get(), GST_STATE_PLAYING);
    gst_element_get_state(camera.get(), nullptr, nullptr, GST_CLOCK_TIME_NONE);
    const GstPtr<GstClock> clock(gst_element_get_clock(camera.get()));
    encoder.useClock(clock.get());
    encoder.setBaseTime(gst_element_get_base_time(camera.get()));
    encoder.setStartTime(GST_CLOCK_TIME_NONE);
    ASSERT_EQ(encoder.runPipeline(), 0);
    const auto entered = [&] {
        QvxEncoderStats stats;
        encoder.getStats(stats);
        return stats.mFrameCount;
    };
    EXPECT_TRUE(vc::harness::eventually([&] { return entered() > 5; }));
    state.isSlow = true;
    EXPECT_TRUE(vc::harness::eventually([&] { return entered() > 20; }));
    encoder.setPaused(true);
    g_usleep(100'000);
    const auto before = entered();
    encoder.setPaused(false);
    state.isSlow = false;
    EXPECT_TRUE(vc::harness::eventually([&] { return state.lastKey > 0; }));
    EXPECT_EQ(state.lastKey.load(), before);
    encoder.endPipeline();
    gst_element_set_state(camera.get(), GST_STATE_NULL);
}
