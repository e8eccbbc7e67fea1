#include "platform/gst/ptr.h"
#include "qvxsdk/Pipeline/GstHelper.h"
#include <atomic>
#include <chrono>
#include <gst/app/gstappsink.h>
#include <gtest/gtest.h>
#include <mutex>
#include <qvxsdk/QvxCore.h>
#include <qvxsdk/QvxResult.h>
#include <thread>

using namespace QVXSDK;
using namespace std::chrono_literals;

namespace {

class Editing : public testing::Test {
protected:
    static void SetUpTestSuite()
    {
        EXPECT_EQ(QvxCore::init(Log::LOG_LEVEL_NONE, Log::LOG_TYPE_REALTIME, nullptr), QVXSDK::SUCCESS);
    }
    static void TearDownTestSuite() { QvxCore::uninit(); }
};

// A running pipeline that checks that each buffer begins where the one before it ended.
class Stream {
public:
    explicit Stream(const std::string& line)
    {
        mPipeline =
            gst_parse_launch((line + " ! appsink name=sink sync=false max-buffers=5").c_str(), nullptr);
        sink = element("sink");
        mReader = std::thread([this] { read(); });
    }
    ~Stream()
    {
        gst_element_set_state(mPipeline, GST_STATE_NULL);
        mEnd = true;
        mReader.join();
        gst_object_unref(mPipeline);
    }

    GstElement* element(const char* name) const // borrowed
    {
        GstElement* const found = gst_bin_get_by_name(GST_BIN(mPipeline), name);
        if (found) gst_object_unref(found);
        return found;
    }
    void play() { ASSERT_EQ(GstHelper::runPipeline(mPipeline, 5 * GST_SECOND), SUCCESS); }
    // True when more buffers arrive.
    bool flows()
    {
        const int before = buffers;
        for (int i = 0; i < 500 && buffers < before + 3; ++i) std::this_thread::sleep_for(10ms);
        return buffers >= before + 3;
    }

    GstElement* sink;
    std::atomic<int> buffers = 0;
    std::atomic<int> gaps = 0;

private:
    void read()
    {
        GstClockTime expected = GST_CLOCK_TIME_NONE;
        while (!mEnd) {
            GstSample* const sample = gst_app_sink_try_pull_sample(GST_APP_SINK(sink), 10 * GST_MSECOND);
            if (!sample) continue;
            const GstBuffer* const buffer = gst_sample_get_buffer(sample);
            if (expected != GST_CLOCK_TIME_NONE && GST_BUFFER_PTS(buffer) != expected) ++gaps;
            expected = GST_BUFFER_PTS(buffer) + GST_BUFFER_DURATION(buffer);
            ++buffers;
            gst_sample_unref(sample);
        }
    }

    GstElement* mPipeline;
    std::thread mReader;
    std::atomic<bool> mEnd = false;
};

constexpr char picture[] =
    "videotestsrc ! video/x-raw,format=BGRA,width=64,height=36,framerate=50/1 ! identity "
    "name=anchor";

} // namespace

TEST_F(Editing, TwoHundredEditsLoseNoTimeStamp)
{
    // An element with its own thread and buffers, one without, and two at once.
    const std::vector<std::vector<const char*>> chains{{"queue"}, {"videobalance"}, {"identity", "queue"}};
    Stream stream(picture);
    stream.play();
    for (int i = 0; i < 200; ++i) {
        std::vector<GstElement*> elements;
        for (const char* name : chains[i % chains.size()]) elements.push_back(GstHelper::createElement(name));
        ASSERT_TRUE(GstHelper::insertElements(stream.element("anchor"), elements));
        const int before = stream.buffers;
        while (stream.buffers < before + 5) std::this_thread::yield();
        ASSERT_TRUE(GstHelper::blockAndRemoveElements(elements));
    }
    EXPECT_TRUE(stream.flows());
    EXPECT_EQ(stream.gaps, 0);
}

TEST_F(Editing, RefusedElementLeavesTheStreamAlone)
{
    Stream stream(picture);
    stream.play();
    GstElement* const wrong = GstHelper::createElement("audioconvert");
    bool gone = false;
    g_object_weak_ref(
        G_OBJECT(wrong), [](gpointer flag, GObject*) { *static_cast<bool*>(flag) = true; }, &gone);
    EXPECT_FALSE(GstHelper::insertElement(stream.element("anchor"), wrong));
    EXPECT_TRUE(gone);
    EXPECT_TRUE(stream.flows());
    EXPECT_EQ(stream.gaps, 0);
}

// A buffer is stuck in the sink, so the stream cannot be blocked; a stopped pipeline needs no buffer.
TEST_F(Editing, StuckAndStoppedStreams)
{
    GstElement* const pipeline = gst_parse_launch("videotestsrc ! identity name=anchor ! fakesink", nullptr);
    GstElement* const anchor = gst_bin_get_by_name(GST_BIN(pipeline), "anchor");
    GstElement* const kept = GstHelper::createElement("identity");
    EXPECT_TRUE(GstHelper::insertElement(anchor, kept));

    gst_element_set_state(pipeline, GST_STATE_PAUSED);
    gst_element_get_state(pipeline, nullptr, nullptr, 5 * GST_SECOND);
    EXPECT_FALSE(GstHelper::insertElement(anchor, GstHelper::createElement("identity")));
    EXPECT_FALSE(GstHelper::removeElement(kept));

    gst_element_set_state(pipeline, GST_STATE_NULL);
    EXPECT_TRUE(GstHelper::removeElement(kept));
    gst_object_unref(anchor);
    gst_object_unref(pipeline);
}

// A removal that starts while the caps are on their way ends inside their push.
TEST_F(Editing, TheNextElementGetsTheCapsOfTheOneBeforeTheGap)
{
    GstElement* const pipeline =
        gst_parse_launch("identity name=first ! capssetter name=other caps=x/y,width=7 "
                         "join=false ! fakesink name=last async=false",
                         nullptr);
    const auto find = [&](const char* name) {
        return GstPtr<GstElement>(gst_bin_get_by_name(GST_BIN(pipeline), name));
    };
    const auto sinkOf = [&](const char* name) {
        return GstPtr<GstPad>(gst_element_get_static_pad(find(name).get(), "sink"));
    };
    const GstPtr<GstPad> input = sinkOf("first"), output = sinkOf("last");
    ASSERT_EQ(GstHelper::runPipeline(pipeline, 5 * GST_SECOND), SUCCESS);
    GstSegment segment;
    gst_segment_init(&segment, GST_FORMAT_TIME);
    gst_pad_send_event(input.get(), gst_event_new_stream_start("stream"));

    const auto hold = [](GstPad*, GstPadProbeInfo* info, gpointer) {
        if (GST_EVENT_TYPE(GST_PAD_PROBE_INFO_EVENT(info)) == GST_EVENT_CAPS)
            std::this_thread::sleep_for(500ms);
        return GST_PAD_PROBE_OK;
    };
    gst_pad_add_probe(sinkOf("other").get(), GST_PAD_PROBE_TYPE_EVENT_DOWNSTREAM, hold, nullptr, nullptr);
    std::thread stream([&] {
        const GstPtr<GstCaps> caps(gst_caps_from_string("x/y, width=1"));
        gst_pad_send_event(input.get(), gst_event_new_caps(caps.get()));
        gst_pad_send_event(input.get(), gst_event_new_segment(&segment));
        gst_pad_chain(input.get(), gst_buffer_new());
    });
    std::this_thread::sleep_for(100ms);
    EXPECT_TRUE(GstHelper::removeElement(find("other").get()));
    stream.join();
    const GstPtr<GstCaps> caps(gst_pad_get_current_caps(output.get()));
    int width = 0;
    EXPECT_TRUE(caps && gst_structure_get_int(gst_caps_get_structure(caps.get(), 0), "width", &width));
    EXPECT_EQ(width, 1);
    gst_element_set_state(pipeline, GST_STATE_NULL);
    gst_object_unref(pipeline);
}
