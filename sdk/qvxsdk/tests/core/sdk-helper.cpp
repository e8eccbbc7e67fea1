#include "platform/text/text.h"
#include "qvxsdk/Pipeline/Chain.h"
#include "qvxsdk/Pipeline/GstHelper.h"
#include <array>
#include <gst/app/gstappsink.h>
#include <gtest/gtest.h>
#include <qvxsdk/QvxCore.h>
#include <unistd.h>

using namespace QVXSDK;

namespace {

class Helper : public testing::Test {
protected:
    static void SetUpTestSuite()
    {
        EXPECT_EQ(QvxCore::init(Log::LOG_LEVEL_NONE, Log::LOG_TYPE_REALTIME, nullptr), QVXSDK::SUCCESS);
    }
    static void TearDownTestSuite() { QvxCore::uninit(); }
};

} // namespace

TEST_F(Helper, SampleIsConverted)
{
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
TEST_F(Helper, BackgroundReachesTheMixer)
{
    const std::string file =
        testing::TempDir() + std::to_string(getpid()) + "-sdk-Grün.png"; // a path that is not ASCII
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

TEST_F(Helper, CapsAreWhatTheGraphAsksFor)
{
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

// A camera that failed before its first frame must not let a later stall of another one stop the mix.
TEST_F(Helper, SourceThatNeverStartedLeavesTheMixLive)
{
    GstElement* const mixing = gst_parse_launch(
        "d3d11testsrc is-live=true name=camera ! d3d11compositor name=mix ! fakesink sync=false name=out",
        nullptr);
    GstElement* const refused = gst_pipeline_new(nullptr);
    GstElement* const output = GstHelper::createElement(refused, "proxysink"); // nothing comes before it
    GstElement* const mixer = gst_bin_get_by_name(GST_BIN(mixing), "mix");
    Chain chain(mixing);
    g_object_set(chain.addProxySrc(4), "proxysink", output, nullptr);
    ASSERT_TRUE(chain.link(mixer));
    gst_element_set_state(refused, GST_STATE_PLAYING);
    gst_element_set_state(mixing, GST_STATE_PLAYING);

    std::atomic<int> mixed = 0;
    const auto count = [](GstPad*, GstPadProbeInfo*, gpointer mixed) {
        ++*static_cast<std::atomic<int>*>(mixed);
        return GST_PAD_PROBE_OK;
    };
    GstPad* const pad = gst_element_get_static_pad(mixer, "src");
    gst_pad_add_probe(pad, GST_PAD_PROBE_TYPE_BUFFER, count, &mixed, nullptr);
    const auto goesOn = [&] {
        const int before = mixed;
        for (int i = 0; i < 500 && mixed < before + 10; ++i) g_usleep(10'000);
        return mixed >= before + 10;
    };
    EXPECT_TRUE(goesOn());
    GstElement* const camera = gst_bin_get_by_name(GST_BIN(mixing), "camera");
    GstPad* const pictures = gst_element_get_static_pad(camera, "src");
    const auto hold = [](GstPad*, GstPadProbeInfo*, gpointer) { return GST_PAD_PROBE_DROP; };
    gst_pad_add_probe(pictures, GST_PAD_PROBE_TYPE_BUFFER, hold, nullptr, nullptr);
    EXPECT_TRUE(goesOn());

    for (GstElement* pipeline : {mixing, refused}) gst_element_set_state(pipeline, GST_STATE_NULL);
    for (gpointer object : std::initializer_list<gpointer>{pad, pictures, camera, mixer, mixing, refused})
        gst_object_unref(object);
}
