#include "platform/text/text.h"
#include "qvxsdk/GstHelper.h"
#include <array>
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
    static void SetUpTestSuite() { QvxCore::init(Log::LOG_LEVEL_NONE, Log::LOG_TYPE_REALTIME, nullptr); }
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
    // With a thread and buffers of its own, without, and two at once.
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

// A buffer is stuck in the sink, so the stream cannot be held; and a stopped one needs no buffer at all.
TEST_F(Editing, StuckAndStoppedStreams)
{
    GstElement* const pipeline = gst_parse_launch("videotestsrc ! identity name=anchor ! fakesink", nullptr);
    GstElement* const anchor = gst_bin_get_by_name(GST_BIN(pipeline), "anchor");
    GstElement* const kept = GstHelper::createElement("identity");
    EXPECT_TRUE(GstHelper::insertElement(anchor, kept));

    gst_element_set_state(pipeline, GST_STATE_PAUSED);
    gst_element_get_state(pipeline, nullptr, nullptr, 5 * GST_SECOND);
    const auto start = std::chrono::steady_clock::now();
    EXPECT_FALSE(GstHelper::insertElement(anchor, GstHelper::createElement("identity")));
    EXPECT_LT(std::chrono::steady_clock::now() - start, 3s);
    EXPECT_FALSE(GstHelper::removeElement(kept));

    gst_element_set_state(pipeline, GST_STATE_NULL);
    EXPECT_TRUE(GstHelper::removeElement(kept));
    gst_object_unref(anchor);
    gst_object_unref(pipeline);
}

TEST_F(Editing, SampleIsConverted)
{
    Stream stream("videotestsrc pattern=red ! video/x-raw,format=I420,width=64,height=36");
    stream.play();
    ASSERT_TRUE(stream.flows());
    GstCaps* const caps = gst_caps_from_string("video/x-raw,format=GRAY8,width=4,height=4,framerate=1/1");
    GstBuffer* const buffer = gst_buffer_new_allocate(nullptr, 16, nullptr);
    gst_buffer_memset(buffer, 0, 255, 16);
    GstSample* const sample = gst_sample_new(buffer, caps, nullptr, nullptr);

    GstSample* const result =
        GstHelper::downloadSample(sample, VIDEO_FORMAT_BGRA, Graph::GRAPHICS_API_D3D11, "one picture");
    ASSERT_NE(result, nullptr);
    guint8 pixels[64]{};
    EXPECT_EQ(gst_buffer_extract(gst_sample_get_buffer(result), 0, pixels, 64), 64u);
    for (guint8 part : pixels) EXPECT_EQ(part, 255);
    gst_sample_unref(result);

    EXPECT_EQ(GstHelper::downloadSample(sample, VIDEO_FORMAT_UNKNOWN, Graph::GRAPHICS_API_D3D11), nullptr);
    gst_sample_unref(sample);
    gst_buffer_unref(buffer);
    gst_caps_unref(caps);
}

// The mixer of a graph understands what the helper sets, and shows it.
TEST_F(Editing, BackgroundReachesTheMixer)
{
    const std::string file = testing::TempDir() + "sdk-Grün.png"; // a path that is not ASCII
    GstElement* const writer =
        gst_parse_launch(("videotestsrc num-buffers=1 pattern=green ! video/x-raw,width=32,height=32 ! "
                          "pngenc ! filesink location=" +
                          file)
                             .c_str(),
                         nullptr);
    gst_element_set_state(writer, GST_STATE_PLAYING);
    GstBus* const bus = gst_element_get_bus(writer);
    gst_message_unref(gst_bus_timed_pop_filtered(bus, 5 * GST_SECOND, GST_MESSAGE_EOS));
    gst_object_unref(bus);
    gst_element_set_state(writer, GST_STATE_NULL);
    gst_object_unref(writer);

    struct Case {
        int type;
        std::array<int, 4> bgra;
    };
    for (const auto& [type, bgra] :
         {Case{BACKGROUND_COLOR, {0, 128, 255, 255}}, Case{BACKGROUND_IMAGE, {0, 255, 0, 255}},
          Case{BACKGROUND_TRANSPARENT, {0, 0, 0, 0}}, Case{5, {0, 0, 0, 255}}}) {
        QvxBackground background;
        background.mType = static_cast<QvxBackgroundType>(type);
        background.mColor = QvxColor(255, 128, 0, 255);
        background.mImagePath.setString(vc::text::toWide(file).c_str());
        GstElement* const pipeline = gst_parse_launch(
            "d3d11testsrc num-buffers=3 ! video/x-raw(memory:D3D11Memory),width=4,height=4 ! d3d11compositor "
            "name=mixer sink_0::xpos=28 sink_0::ypos=28 ! "
            "video/x-raw(memory:D3D11Memory),format=BGRA,width=32,"
            "height=32 ! appsink name=sink",
            nullptr);
        ASSERT_NE(pipeline, nullptr);
        GstElement* const mixer = gst_bin_get_by_name(GST_BIN(pipeline), "mixer");
        GstElement* const sink = gst_bin_get_by_name(GST_BIN(pipeline), "sink");
        GstHelper::setMixerBackground(mixer, background);
        gst_element_set_state(pipeline, GST_STATE_PLAYING);
        GstSample* const texture = gst_app_sink_try_pull_sample(GST_APP_SINK(sink), 5 * GST_SECOND);
        ASSERT_NE(texture, nullptr);
        GstSample* const picture =
            GstHelper::downloadSample(texture, VIDEO_FORMAT_BGRA, Graph::GRAPHICS_API_D3D11);
        ASSERT_NE(picture, nullptr);
        guint8 pixel[4]{};
        gst_buffer_extract(gst_sample_get_buffer(picture), 0, pixel, 4);
        for (int part = 0; part < 4; ++part) EXPECT_NEAR(pixel[part], bgra[part], 2) << type << " " << part;
        gst_sample_unref(picture);
        gst_sample_unref(texture);
        gst_element_set_state(pipeline, GST_STATE_NULL);
        gst_object_unref(sink);
        gst_object_unref(mixer);
        gst_object_unref(pipeline);
    }
    std::remove(file.c_str());
}

TEST(Caps, AreWhatTheGraphAsksFor)
{
    gst_init(nullptr, nullptr);
    using namespace GstHelper;
    const auto text = [](GstCaps* caps) {
        if (!caps) return std::string("none");
        char* const written = gst_caps_to_string(caps);
        const std::string result = written;
        g_free(written);
        gst_caps_unref(caps);
        return result;
    };
    constexpr auto api = Graph::GRAPHICS_API_D3D11;
    const QvxResolution size(1920, 1080);
    const QvxFrameRate rate(60, 1);
    EXPECT_EQ(text(getSourceVideoCaps(api, size, rate, false, true)),
              "video/x-raw(memory:D3D11Memory), format=(string)BGRA, width=(int)1920, height=(int)1080, "
              "framerate=(fraction)60/1, pixel-aspect-ratio=(fraction)1/1");
    EXPECT_EQ(text(getVideoCaps(VIDEO_FORMAT_JPEG, size, rate)),
              "image/jpeg, width=(int)1920, height=(int)1080, framerate=(fraction)60/1");
    EXPECT_EQ(text(getVideoCaps(VIDEO_FORMAT_UNKNOWN, size, rate)), "none");
    EXPECT_EQ(text(createCaps(AUDIO_FORMAT_F32LE, 48000, 2)),
              "audio/x-raw, format=(string)F32LE, rate=(int)48000, channels=(int)2");
    EXPECT_EQ(text(createCaps(AUDIO_FORMAT_AC3, 48000, 6)),
              "audio/x-ac3, rate=(int)48000, channels=(int)6, channel-mask=(bitmask)0x000000000000003f, "
              "layout=(string)interleaved");
    EXPECT_EQ(text(createCaps(AUDIO_FORMAT_F32LE, 48000, 4)), "none");
    GstCaps* const texture = getMemoryVideoCaps(VIDEO_FORMAT_NV12, api, size, rate);
    EXPECT_TRUE(hasD3D11Memory(texture));
    EXPECT_EQ(getCapsMemoryType(texture), "D3D11Memory");
    gst_caps_unref(texture);
    for (int format = VIDEO_FORMAT_YUY2; format <= VIDEO_FORMAT_RGB10_A2; ++format) {
        const MediaType type = getVideoMediaType(static_cast<QvxVideoFormat>(format));
        EXPECT_EQ(parseVideoFormat(type.formatName.empty() ? type.mediaType : type.formatName), format);
    }
}
