// Tests what the SDK writes into its log, what it reads from device ids and paths, and captured frames.
#include "platform/products/products.h"
#include "platform/text/text.h"
#include "qvxsdk/Device/DeviceId.h"
#include "qvxsdk/Source/Text/FontNames.h"
#include "qvxsdk/Util/ImageFrame.h"
#include "qvxsdk/Util/Text.h"
#include "qvxsdk/Util/ToString.h"
#include <gmock/gmock.h>
#include <gst/video/video.h>
#include <qvxsdk/QvxCore.h>
#include <qvxsdk/QvxModuleInfo.h>
#include <qvxsdk/QvxResult.h>
#include <qvxsdk/Source/QvxCaptureSourceProperty.h>
#include <stdexcept>
#include <utility>

using namespace QVXSDK;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

TEST(Texts, Base64KeepsBytesAndRefusesOtherLengths)
{
    for (const std::string& bytes :
         {std::string(), std::string("a"), std::string("ab"), std::string("abc\0\xFF", 5)})
        EXPECT_EQ(base64Decode(base64Encode(bytes)), bytes);
    EXPECT_EQ(base64Encode("15007-1-x"), "MTUwMDctMS14");
    EXPECT_THROW(base64Decode("abc"), std::invalid_argument);
}

TEST(Texts, SplitsReplacesAndTests)
{
    EXPECT_THAT(vc::text::split("--a-b--c-", "-"), ElementsAre("a", "b", "c"));
    EXPECT_THAT(vc::text::split("a&&b&c&&", "&&"), ElementsAre("a", "b&c"));
    EXPECT_THAT(vc::text::split("", "-"), ElementsAre());
    std::wstring text = L"aXbX";
    replaceAll(text, L"X", L"XX");
    EXPECT_EQ(text, L"aXXbXX");
    EXPECT_TRUE(isPrintableText("a ~"));
    for (const char* other : {"", "a\tb", "\xC3\xA9"}) EXPECT_FALSE(isPrintableText(other)) << other;
}

TEST(Texts, DeviceIdsAreReadOrRefused)
{
    const struct {
        std::string id;
        int usb, pci, field; // the results
        int vendor = -1, product = -1;
        std::string third = "untouched";
        bool mediaFoundation = false;
    } cases[] = {
        {base64Encode("15007-1-mediafoundation-&&U-1"), 0, -5, 0, 15007, 1, "mediafoundation", true},
        {base64Encode("15007-19748-SER-12"), 0, -5, 0, 15007, 19748, "SER-12"},
        {base64Encode("15007-1-MediaFoundation"), 0, -5, 0, 15007, 1, "MediaFoundation"},
        {base64Encode("15007-84-5521791-x"), 0, 0, 0, 15007, 84, "5521791-x"},
        {base64Encode("15007-1"), 0, -5, -5, 15007, 1},
        {base64Encode("0-0-"), 0, -5, -5, 0, 0},
        {base64Encode("15007"), -5, -5, -5},
        {base64Encode("x7-1-a"), -5, -5, 0, -1, -1, "a"},
        {base64Encode("1-99999999999-a"), -5, -5, 0, -1, -1, "a"},
        {"", -5, -5, -5},
        {"abcde", -5, -5, -5},
        {"====", -5, -5, -5},
        {"\xFF\xFE\xFD\xFC", -5, -5, -5},
    };
    for (const auto& test : cases) {
        SCOPED_TRACE(test.id);
        int vendor = -1, product = -1, subsystem = -1;
        EXPECT_EQ(stoiDeviceFields(test.id, vendor, product), test.usb);
        EXPECT_EQ(vendor, test.vendor);
        EXPECT_EQ(product, test.product);
        EXPECT_EQ(stoiPCIDeviceFields(test.id, vendor, product, subsystem), test.pci);
        EXPECT_EQ(subsystem, test.pci ? -1 : 5521791);
        std::string third = "untouched";
        EXPECT_EQ(getDevicePathField(test.id, third), test.field);
        EXPECT_EQ(third, test.third);
        EXPECT_EQ(getDevicePathFromId(test.id, third), test.field);
        EXPECT_EQ(isMediaFoundationDevice(test.id), test.mediaFoundation);
    }
    std::string third;
    EXPECT_EQ(getDevicePathField(base64Encode("1-2-a\tb"), third), SUCCESS);
    EXPECT_EQ(getDevicePathFromId(base64Encode("1-2-a\tb"), third), INVALID_DEVICE_KEY);
}

TEST(Texts, PathPartsAreCounted)
{
    std::string part = "untouched";
    EXPECT_EQ(getFirstPathPart("guid", part), INVALID_DEVICE_PATH);
    EXPECT_EQ(getThirdPathPart("guid&&endpoint", part), INVALID_DEVICE_PATH);
    EXPECT_EQ(part, "untouched");
    EXPECT_EQ(getFirstPathPart("guid&&endpoint", part), SUCCESS);
    EXPECT_EQ(part, "guid");
    EXPECT_EQ(getSecondPathPart("guid&&endpoint", part), SUCCESS);
    EXPECT_EQ(part, "endpoint");
    EXPECT_EQ(getThirdPathPart("guid&&endpoint&&filter", part), SUCCESS);
    EXPECT_EQ(part, "filter");
}

TEST(Texts, DevicesAreKnownByNameModelAndPath)
{
    Device::QvxAudioSourceDevice device;
    device.mDisplayName.setString("Not To Use (Box)");
    EXPECT_TRUE(Device::isNotToUseDevice(device));
    device.mDisplayName.setString("Box: Not To Use (1)");
    EXPECT_FALSE(Device::isNotToUseDevice(device));
    EXPECT_TRUE(Device::isFullRangeJpegModel(23));
    EXPECT_FALSE(Device::isFullRangeJpegModel(0));
    EXPECT_EQ(Device::sampleRateFromCode(2), 44100);
    EXPECT_EQ(Device::sampleRateFromCode(4), 0);

    std::string node = "untouched";
    EXPECT_EQ(Device::findCaptureFilter("\\\\?\\usb#vid_0001&pid_0001#1#/dev/video0", node),
              PORT_OPEN_FAILED);
    EXPECT_EQ(node, "untouched");
}

TEST(Texts, FontsHaveTheUsersName)
{
    Source::localizedFamilies()["Noto Sans CJK JP"] = L"源ノ角ゴシック";
    const struct {
        const char* family;
        const wchar_t* name;
    } cases[] = {{"Noto Sans CJK JP", L"源ノ角ゴシック"}, {"Größe", L"Größe"}, {"bad \xFF", L"bad \uFFFD"}};
    for (const auto& font : cases) {
        Source::QvxTextFontInfo info;
        info.mFamily.setString(font.family);
        Source::setLocalizedFamily(info);
        EXPECT_STREQ(info.mLocalizedFamily.getString(), font.name);
    }
}

TEST(Texts, ModelsAreKnownByTheirIds)
{
    Device::QvxDevice device;
    for (const vc::products::Product& product : vc::products::all()) {
        const bool usb = product.transport == vc::products::Transport::Usb;
        device.mTransport = usb ? Device::TRANSPORT_TYPE_USB : Device::TRANSPORT_TYPE_PCI;
        std::string key = std::to_string(product.vendor) + "-" + std::to_string(product.ids[0]);
        if (!usb) key += "-" + std::to_string(product.pciSubsystem);
        device.mId.setString(base64Encode(key + "-x").c_str());
        EXPECT_EQ(Device::SupportedDeviceTable::getModelId(device), product.model) << key;
        device.mTransport = Device::TRANSPORT_TYPE_VIRTUAL;
        EXPECT_EQ(Device::SupportedDeviceTable::getModelId(device), 0);
    }
    device.mTransport = Device::TRANSPORT_TYPE_USB;
    for (const std::string& id : {std::string("abcde"), base64Encode("1-2-x")}) {
        device.mId.setString(id.c_str());
        EXPECT_EQ(Device::SupportedDeviceTable::getModelId(device), 0);
    }
}

TEST(Texts, ValuesInTheLog)
{
    Graph::Mixer::QvxVideoMixerProperty mixer;
    mixer.mResolution = {1920, 1080};
    mixer.mFrameRate = {30, 1};
    const std::string mixerText = "Resolution: 1920x1080, Frame Rate: 30/1, Background { Type: 0, Color: "
                                  "RGBA(0, 0, 0, 255) }, Latency: 0";
    EXPECT_EQ(toString(mixer), mixerText);

    Graph::QvxGraphFeature graph;
    graph.mAudio.mEnabled = true;
    EXPECT_EQ(toString(graph), "Video { Disabled }, Audio { Mixer Properties { Disabled } }");
    graph.mVideo = {true, {Graph::GRAPHICS_API_D3D11, {true, mixer}, {true, {7, true}}, {}}};
    graph.mAudio = {};
    EXPECT_EQ(toString(graph),
              "Video { Graphics API: 2, Preview Properties { Window ID: 7 }, Mixer Properties { " +
                  mixerText + " } }, Audio { Disabled }");

    mixer.mBackground.mType = BACKGROUND_IMAGE;
    mixer.mBackground.mImagePath.setString(L"/Bühne.png");
    EXPECT_EQ(toString(mixer.mBackground), "Type: 1, Image: /Bühne.png");

    EXPECT_EQ(toString(Sink::QvxRecordParam{Sink::RECORD_FORMAT_MP4, {}}),
              "Record Parameters { File format: 1}");

    Encoder::QvxEncoderParam encoder;
    encoder.mVideoProfile = {Encoder::VIDEO_ENCODER_H264_SOFTWARE,
                             {1280, 720},
                             6000,
                             {60, 1},
                             120,
                             true,
                             Encoder::H264_PROFILE_HIGH};
    encoder.mAudioProfile = {Encoder::AUDIO_ENCODER_AAC, 48000, 2, 192000};
    EXPECT_EQ(
        toString(encoder),
        "Encoder Parameters { [Video Encoder: 6, Resolution: 1280x720, Frame Rate: 60/1, Bitrate: 6000, "
        "Keyframe Interval: 120, Keep Aspect Ratio: True, H264 Profile: 2, H265 Profile: 0, AV1 Profile: 0]"
        "[Audio Encoder: 3, Sample Rate: 48000, Channel: 2, Bitrate: 192000]}");
}

TEST(Texts, DevicesInTheLog)
{
    Device::QvxVideoSourceDevice video;
    video.mDisplayName.setString("Cam");
    video.mId.setString("aWQ=");
    video.mTransport = Device::TRANSPORT_TYPE_PCI;
    video.mCapabilities.pushBack({VIDEO_FORMAT_H264, {1920, 1080}, {}});
    video.mCapabilities.pushBack({VIDEO_FORMAT_RGB10_A2, {640, 480}, {}});
    EXPECT_EQ(toString(video),
              "Display Name: Cam ID: aWQ= Container ID:  Transport Type: UNKNOWN Built-In: False "
              "Caps: Format: H.264 Resolution: 1920x1080 Format: UNKNOWN Resolution: 640x480 ");
    Device::QvxAudioDeviceCapability sound{AUDIO_FORMAT_F32LE, 48000, {}};
    for (const int channels : {1, 2}) sound.mChannels.pushBack(channels);
    EXPECT_EQ(toString(sound), "Format: F32LE Sample Rate: 48000 Channels: 1 2 ");

    EXPECT_EQ(toString(Device::DEVICE_TYPE_AUDIO_SINK), "UNKNOWN");
    EXPECT_EQ(toString(Device::DEVICE_EVENT_REMOVED), "REMOVED");
    EXPECT_EQ(toString(Device::Controller::DEVICE_SETTING_TILT), "Tilt");
    EXPECT_EQ(toString(static_cast<Device::Controller::QvxDeviceSetting>(16)), "UNKNOWN");
    EXPECT_EQ(toString(static_cast<QvxVideoFormat>(-1)), "UNKNOWN");
}

TEST(Texts, SourcesInTheLog)
{
    Source::QvxVideoSourceProperty video;
    video.mDevice.mDisplayName.setString("Cam");
    video.mDevice.mId.setString("aWQ=");
    video.mFormat = VIDEO_FORMAT_NV12;
    video.mResolution = {1920, 1080};
    video.mFrameRate = {60, 1};
    EXPECT_EQ(toString(video),
              "Source Properties { Type: 0, Video Source Properties { Name: Cam, ID: aWQ=, Format: "
              "5, Resolution: 1920x1080, Frame Rate: 60/1 } }");
    Source::QvxAudioSourceProperty audio;
    audio.mFormat = AUDIO_FORMAT_AC3;
    audio.mSampleRate = 48000;
    audio.mChannels = 6;
    EXPECT_EQ(toString(audio),
              "Source Properties { Type: 1, Audio Source Properties { Name: , ID: , Format: 31, "
              "Sample Rate: 48000, Channels: 6 } }");
    Source::QvxReferenceSourceProperty reference;
    reference.mGraph = reinterpret_cast<Graph::QvxGraph*>(4096);
    reference.mSourceId = 3;
    EXPECT_EQ(toString(reference),
              "Source Properties { Type: 13, Reference Source Properties { Graph: 4096 Source ID: 3 } }");
    EXPECT_EQ(toString(Source::QvxImageSourceProperty()),
              "Source Properties { Type: 6, Image Source Properties {  } }");
    EXPECT_EQ(toString(Source::QvxTextSourceProperty()), "Source Properties { Type: 9(Unknown) }");
}

TEST(Texts, StreamKeysStayOutOfTheLog)
{
    const struct {
        const char *server, *shown;
    } cases[] = {
        {"rtmp://live.example/app", "rtmp://live.example/app"},
        {"rtmps://me:SECRET@live.example:443/app", "rtmps://***@live.example:443/app"},
        {"rtmp://live.example/app?key=SECRET", "rtmp://live.example/app?***"},
        {"rtmp://me:SEC@RET@live.example/a@b#SECRET", "rtmp://***@live.example/a@b#***"},
        {"me:SECRET@live.example", "***@live.example"},
        {"", ""},
    };
    for (const auto& test : cases) {
        Sink::QvxRTMPStreamParam stream;
        stream.mServer.setString(test.server);
        stream.mPath.setString("SECRET");
        EXPECT_EQ(toString(stream), std::string("Stream Parameters { Type: 0RTMP Parameters { Server: ") +
                                        test.shown + ", Path: ***} }");
    }
    Sink::QvxWebRTCStreamParam other;
    other.mPath.setString("SECRET");
    EXPECT_EQ(toString(other), "Stream Parameters { Type: 1(Unknown) }");
}

namespace {

GstSample* sample(GstVideoFormat format, bool* released)
{
    GstVideoInfo info;
    gst_video_info_set_format(&info, format, 1920, 1080);
    GstCaps* caps = gst_video_info_to_caps(&info);
    GstBuffer* buffer = gst_buffer_new_allocate(nullptr, info.size, nullptr);
    gst_buffer_memset(buffer, 0, 0x5A, info.size);
    GstSample* result = gst_sample_new(buffer, caps, nullptr, nullptr);
    gst_mini_object_weak_ref(
        GST_MINI_OBJECT(buffer), [](gpointer data, GstMiniObject*) { *static_cast<bool*>(data) = true; },
        released);
    gst_buffer_unref(buffer);
    gst_caps_unref(caps);
    return result;
}

} // namespace

TEST(Frames, HoldTheirSampleUntilReleased)
{
    gst_init(nullptr, nullptr);
    bool released = false, second = false;
    {
        QvxImageFrame frame, moved;
        ASSERT_TRUE(fillImageFrame(frame, sample(GST_VIDEO_FORMAT_NV12, &released)));
        EXPECT_EQ(frame.mPlaneCount, 2);
        EXPECT_EQ(frame.mComponentCount, 3);
        EXPECT_EQ(frame.mPlaneHeight[0], 1080);
        EXPECT_EQ(frame.mPlaneHeight[1], 540);
        EXPECT_EQ(frame.mData[1][frame.mStride[1] * 539], 0x5A);
        EXPECT_EQ(frame.mData[2], nullptr);

        EXPECT_FALSE(fillImageFrame(frame, nullptr));
        EXPECT_EQ(frame.mWidth, 1920) << "kept";
        moved = std::move(frame);
        EXPECT_EQ(frame.mData[0], nullptr);
        EXPECT_EQ(frame.mComponentCount, 1);
        EXPECT_FALSE(released);

        ASSERT_TRUE(fillImageFrame(moved, sample(GST_VIDEO_FORMAT_BGRA, &second)));
        EXPECT_TRUE(released);
        EXPECT_EQ(moved.mStride[0], 7680);
        EXPECT_EQ(moved.mComponentCount, 4);
        EXPECT_EQ(moved.mData[1], nullptr);
    }
    EXPECT_TRUE(second);

    QvxImageFrame frame;
    EXPECT_FALSE(fillImageFrame(frame, gst_sample_new(nullptr, nullptr, nullptr, nullptr)));
    EXPECT_EQ(frame.mPlaneCount, 0);
}

TEST(Modules, AreListedOnceTheSDKHasStarted)
{
    EXPECT_EQ(QvxModuleInfo::getSupportedModules().size(), 0u);
    for (int start = 0; start < 2; ++start) {
        ASSERT_EQ(QvxCore::init(Log::LOG_LEVEL_NONE, Log::LOG_TYPE_REALTIME, nullptr), SUCCESS);
        const QvxList<QvxModule> modules = QvxModuleInfo::getSupportedModules();
        EXPECT_EQ(modules.size(), 27u);
        EXPECT_EQ(modules.at(26), 52);
        QvxCore::uninit();
    }
    EXPECT_FALSE(QvxModuleInfo::isNVIDIAMaxineVideoEffectsSupported(nullptr));
}
