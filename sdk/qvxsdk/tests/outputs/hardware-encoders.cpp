// How the SDK probes and configures hardware encoders. There is no graphics card here, so stand-ins take the
// names of the elements: they have the properties of GStreamer 1.22, and x264enc inside.
#include "fixture.h"
#include <fstream>
#include <qvxsdk/Encoder/QvxEncoderInfo.h>

using namespace tests;
using namespace QVXSDK::Encoder;

namespace {

std::atomic<int> h264FailsAt = 0; // the frame, counted from 1; 0: never
std::atomic<int> lastPreset = -1;

constexpr GEnumValue presets[] = {{0, "default", "default"},
                                  {1, "hp", "hp"},
                                  {2, "hq", "hq"},
                                  {3, "low-latency", "low-latency"},
                                  {4, "low-latency-hq", "low-latency-hq"},
                                  {5, "low-latency-hp", "low-latency-hp"},
                                  {}};
constexpr GEnumValue rateControls[] = {{0, "default", "default"}, {2, "cbr", "cbr"}, {}};
enum Property : guint { Preset = 1, RateControl, Bitrate, GopSize, VARateControl, BFrames, KeyInterval };

void initClass(gpointer type, gpointer)
{
    static const GType preset = g_enum_register_static("StandInPreset", presets);
    static const GType rateControl = g_enum_register_static("StandInRateControl", rateControls);
    GObjectClass* const object = G_OBJECT_CLASS(type);
    object->set_property = [](GObject*, guint id, const GValue* value, GParamSpec*) {
        if (id == Preset) lastPreset = g_value_get_enum(value);
    };
    const auto flags = G_PARAM_WRITABLE;
    g_object_class_install_property(object, Preset, g_param_spec_enum("preset", "", "", preset, 0, flags));
    g_object_class_install_property(object, RateControl,
                                    g_param_spec_enum("rc-mode", "", "", rateControl, 0, flags));
    g_object_class_install_property(object, Bitrate,
                                    g_param_spec_uint("bitrate", "", "", 0, 2048000, 0, flags));
    g_object_class_install_property(object, GopSize,
                                    g_param_spec_int("gop-size", "", "", -1, G_MAXINT, 75, flags));
    // Those of the VA elements, which also take 10 bits.
    g_object_class_install_property(object, VARateControl,
                                    g_param_spec_enum("rate-control", "", "", rateControl, 0, flags));
    g_object_class_install_property(object, BFrames, g_param_spec_uint("b-frames", "", "", 0, 31, 0, flags));
    g_object_class_install_property(object, KeyInterval,
                                    g_param_spec_uint("key-int-max", "", "", 0, 1024, 0, flags));
    const bool isVA = std::string(G_OBJECT_CLASS_NAME(type)).starts_with("va");
    const GstPtr<GstCaps> caps(gst_caps_from_string(
        isVA ? "video/x-raw, format={ NV12, P010_10LE }, width=[128, 8192], height=[128, 8192]"
             : "video/x-raw, format=NV12, width=[144, 4096], height=[48, 4096]"));
    gst_element_class_add_pad_template(
        GST_ELEMENT_CLASS(type), gst_pad_template_new("sink", GST_PAD_SINK, GST_PAD_ALWAYS, caps.get()));
    gst_element_class_set_static_metadata(GST_ELEMENT_CLASS(type), "Stand-in", "Codec/Encoder", "Stand-in",
                                          "Quorvane");
}

// A failing one can be created and started, but reports an error at one of its frames.
void initInstance(GTypeInstance* instance, gpointer type)
{
    const int failsAt = std::string(G_OBJECT_CLASS_NAME(type)) == "nvh265enc" ? 1 : h264FailsAt.load();
    const std::string fault = failsAt ? "identity error-after=" + std::to_string(failsAt) + " ! " : "";
    GstElement* const inside = gst_parse_bin_from_description(
        (fault + "x264enc speed-preset=ultrafast tune=zerolatency").c_str(), TRUE, nullptr);
    gst_bin_add(GST_BIN(instance), inside);
    for (const char* name : {"sink", "src"}) {
        const GstPtr<GstPad> pad(gst_element_get_static_pad(inside, name));
        gst_element_add_pad(GST_ELEMENT(instance), gst_ghost_pad_new(name, pad.get()));
    }
}

class HardwareEncoders : public Outputs {
protected:
    static void SetUpTestSuite()
    {
        for (const char* name : {"nvh264enc", "nvh265enc", "vah265enc"}) {
            const GType type =
                g_type_register_static_simple(GST_TYPE_BIN, name, sizeof(GstBinClass), initClass,
                                              sizeof(GstBin), initInstance, GTypeFlags(0));
            ASSERT_TRUE(gst_element_register(nullptr, name, GST_RANK_NONE, type));
        }
    }
};

} // namespace

TEST_F(HardwareEncoders, OnlyWorkingOnesAreListedWithTheirLimits)
{
    QvxVideoEncoderCapability capability;
    EXPECT_EQ(QvxEncoderInfo::getVideoEncoderCapability(VIDEO_ENCODER_H264_NVIDIA, capability), SUCCESS);
    EXPECT_EQ(QvxEncoderInfo::getVideoEncoderCapability(VIDEO_ENCODER_H265_NVIDIA, capability),
              NOT_SUPPORTED);
    // VA serves AMD and Intel.
    EXPECT_EQ(QvxEncoderInfo::getVideoEncoderCapability(VIDEO_ENCODER_H265_AMD, capability), SUCCESS);
    EXPECT_TRUE(capability.mHDRSupport);
    auto param = encoderParam(VIDEO_ENCODER_H264_NVIDIA);
    param.mVideoProfile.mResultion = {7680, 4320};
    int id = -1;
    EXPECT_EQ(graph.createEncoder(param, id), INVALID_PARAMETER);
}

TEST_F(HardwareEncoders, RecordWithTheNearestPresetThatTheElementHas)
{
    struct Case {
        int preset, tune;
        std::string expected;
    };
    for (const auto& [preset, tune, expected] :
         {Case{2, 0, "hp"}, {0, 0, "default"}, {7, 0, "hq"}, {6, 2, "low-latency-hq"}}) {
        SCOPED_TRACE(expected);
        const int encoderId = encoder(encoderParam(VIDEO_ENCODER_H264_NVIDIA));
        QvxAdvancedNVENCParam advanced(VIDEO_ENCODER_H264_NVIDIA);
        advanced.mPreset = preset;
        advanced.mTune = tune;
        advanced.mMultiPass = 2;
        ASSERT_EQ(graph.setAdvancedVideoEncoderParam(encoderId, advanced), SUCCESS);
        const auto path = folder / (expected + ".mp4");
        const int recordId = record(path, encoderId);
        EXPECT_TRUE(eventually([&] { return std::filesystem::exists(path); }));
        remove(recordId);
        EXPECT_EQ(presets[lastPreset].value_nick, expected);
        EXPECT_TRUE(near(Media(path).picture(0).colour(160, 90), 0x0000ff, 20));
    }
}

// As when another program has taken the card's last encoder session since the probe.
TEST_F(HardwareEncoders, FailingEncoderLeavesAnExistingFileAlone)
{
    const int encoderId = encoder(encoderParam(VIDEO_ENCODER_H264_NVIDIA));
    std::ofstream(folder / "a.mp4") << "an earlier recording";
    h264FailsAt = 1;
    int recordId = -1;
    {
        // Holds the first frame back until the callback is set.
        const Tamper stall(GraphImpl::of(&graph)->getVideoTee(), lose);
        recordId = record(folder / "a.mp4", encoderId);
    }
    h264FailsAt = 0;
    EXPECT_TRUE(eventually([&] { return received(RECORD_FAILED); }));
    remove(recordId);
    EXPECT_FALSE(received(RECORD_FINISHED));
    EXPECT_EQ(vc::harness::contents(folder / "a.mp4"), "an earlier recording");
}

TEST_F(HardwareEncoders, FailingEncoderEndsTheStreamAndIsRestartedWithTheNext)
{
    const vc::harness::RtmpServer server;
    const int encoderId = encoder(encoderParam(VIDEO_ENCODER_H264_NVIDIA));
    int id = -1;
    const auto reaches = [&](Sink::QvxStreamState state) {
        return eventually(
            [&] {
                Sink::QvxStreamStatus status;
                return graph.getStreamStatus(id, status) == SUCCESS && status.mState == state;
            },
            25);
    };
    h264FailsAt = 2 * fps;
    ASSERT_EQ(graph.addStream(stream(server, "show"), encoderId, id), SUCCESS);
    h264FailsAt = 0;
    EXPECT_TRUE(reaches(Sink::STREAM_STATE_PUBLISHING));
    EXPECT_TRUE(reaches(Sink::STREAM_STATE_ENCODER_FAILED));
    EXPECT_EQ(graph.removeStream(id), SUCCESS);
    ASSERT_EQ(graph.addStream(stream(server, "show"), encoderId, id), SUCCESS);
    EXPECT_TRUE(reaches(Sink::STREAM_STATE_PUBLISHING));
}
