#include "qvxsdk/Util/ToString.h"
#include "qvxsdk/Pipeline/GstHelper.h"
#include "qvxsdk/Util/Text.h"
#include <cstdint>
#include <qvxsdk/Source/QvxCaptureSourceProperty.h>

namespace QVXSDK {
namespace {

void append(std::string& out, const std::string& text)
{
    out += text;
}
void append(std::string& out, const QvxString& text)
{
    out += text.getString();
}
void append(std::string& out, bool value)
{
    out += value ? "True" : "False";
}
void append(std::string& out, int value)
{
    out += std::to_string(value);
}
void append(std::string& out, unsigned value)
{
    out += std::to_string(value);
}
void append(std::string& out, const char* text)
{
    out += text;
}

// Records and enumerations: by name where toString knows one, else as numbers.
template <class T>
void append(std::string& out, const T& value)
{
    out += toString(value);
}

template <class... Parts>
std::string join(const Parts&... parts)
{
    std::string out;
    (append(out, parts), ...);
    return out;
}

template <class T>
std::string orDisabled(const QvxFeature<T>& feature)
{
    return feature.mEnabled ? toString(feature.mValue) : "Disabled";
}

template <size_t Count>
std::string nameOf(const char* const (&names)[Count], int value)
{
    return value >= 0 && value < static_cast<int>(Count) ? names[value] : "UNKNOWN";
}

// Some services put the key, or a password, into the address itself.
std::string withoutSecrets(std::string server)
{
    const size_t host = server.find("://") == server.npos ? 0 : server.find("://") + 3;
    const size_t query = server.find_first_of("?#", host);
    if (query != server.npos) server.replace(query + 1, server.npos, "***");
    const size_t user = server.substr(0, server.find('/', host)).rfind('@');
    if (user != server.npos && user >= host) server.replace(host, user - host, "***");
    return server;
}

std::string devicePart(const Device::QvxDevice& device)
{
    return join("Name: ", device.mDisplayName, ", ID: ", device.mId);
}

template <class Capability>
std::string withCapabilities(const Device::QvxDevice& device, const QvxList<Capability>& capabilities)
{
    std::string out = join(device, " Caps: ");
    for (const Capability& capability : capabilities) append(out, capability);
    return out;
}

} // namespace

std::string toString(int value)
{
    return std::to_string(value);
}
std::string toString(const QvxResolution& value)
{
    return join(value.mWidth, "x", value.mHeight);
}
std::string toString(const QvxFrameRate& value)
{
    return join(value.mNumerator, "/", value.mDenominator);
}

std::string toString(const QvxColor& value)
{
    return join("RGBA(", value.mRed, ", ", value.mGreen, ", ", value.mBlue, ", ", value.mAlpha, ")");
}

std::string toString(const QvxBackground& value)
{
    const std::string type = join("Type: ", value.mType);
    if (value.mType == BACKGROUND_IMAGE)
        return join(type, ", Image: ", utf8FromWide(value.mImagePath.getString()));
    return join(type, ", Color: ", value.mColor);
}

std::string toString(const Graph::QvxPreviewProperty& value)
{
    return join("Window ID: ", value.mWindowId);
}

std::string toString(const Graph::Mixer::QvxVideoOverlayInfo& value)
{
    return join("Position X: ", value.mX, ", Position Y: ", value.mY);
}

std::string toString(const Graph::Mixer::QvxAudioMixerProperty& value)
{
    return join("Sample Rate: ", value.mSampleRate, ", Channels: ", value.mChannels);
}

std::string toString(const Graph::Mixer::QvxVideoMixerProperty& value)
{
    return join("Resolution: ", value.mResolution, ", Frame Rate: ", value.mFrameRate, ", Background { ",
                value.mBackground, " }", ", Latency: ", value.mLatency);
}

std::string toString(const Graph::Mixer::QvxVideoMixerParam& value)
{
    return join("Video Mixer Settings { ", "Background: { ", value.mBackground, " }",
                ", Latency: ", value.mLatency);
}

std::string toString(const Graph::QvxGraphFeature& value)
{
    const Graph::QvxVideoGraphFeature& video = value.mVideo.mValue;
    std::string out = "Video { ";
    if (value.mVideo.mEnabled)
        out +=
            join("Graphics API: ", video.mGraphicsAPI, ", Preview Properties { ", orDisabled(video.mPreview),
                 " }", ", Mixer Properties { ", orDisabled(video.mMixer), " }");
    else
        out += "Disabled";
    out += " }, Audio { ";
    if (value.mAudio.mEnabled)
        out += join("Mixer Properties { ", orDisabled(value.mAudio.mValue.mMixer), " }");
    else
        out += "Disabled";
    return out + " }";
}

std::string toString(const Source::QvxSourceProperty& value)
{
    std::string kind = "(Unknown)";
    if (const auto* video = dynamic_cast<const Source::QvxVideoSourceProperty*>(&value))
        kind = join(", Video Source Properties { ", devicePart(video->mDevice),
                    ", Format: ", static_cast<int>(video->mFormat), ", Resolution: ", video->mResolution,
                    ", Frame Rate: ", video->mFrameRate, " }");
    else if (const auto* audio = dynamic_cast<const Source::QvxAudioSourceProperty*>(&value))
        kind = join(", Audio Source Properties { ", devicePart(audio->mDevice), ", Format: ", audio->mFormat,
                    ", Sample Rate: ", audio->mSampleRate, ", Channels: ", audio->mChannels, " }");
    else if (value.mType == Source::SOURCE_TYPE_IMAGE)
        kind = ", Image Source Properties {  }";
    else if (const auto* reference = dynamic_cast<const Source::QvxReferenceSourceProperty*>(&value))
        kind = join(", Reference Source Properties { ",
                    "Graph: ", std::to_string(reinterpret_cast<std::uintptr_t>(reference->mGraph)),
                    " Source ID: ", reference->mSourceId, " }");
    return join("Source Properties { ", "Type: ", value.mType, kind, " }");
}

std::string toString(const Encoder::QvxEncoderParam& value)
{
    const Encoder::QvxVideoEncoderProfile& video = value.mVideoProfile;
    const Encoder::QvxAudioEncoderProfile& audio = value.mAudioProfile;
    return join("Encoder Parameters { ", "[Video Encoder: ", video.mEncoder,
                ", Resolution: ", video.mResultion, ", Frame Rate: ", video.mFrameRate,
                ", Bitrate: ", video.mBitrate, ", Keyframe Interval: ", video.mKeyFrameInterval,
                ", Keep Aspect Ratio: ", video.mKeepSourceAspectRatio, ", H264 Profile: ", video.mH264Profile,
                ", H265 Profile: ", video.mH265Profile, ", AV1 Profile: ", video.mAV1Profile, "]",
                "[Audio Encoder: ", audio.mEncoder, ", Sample Rate: ", audio.mSampleRate,
                ", Channel: ", audio.mChannel, ", Bitrate: ", audio.mBitrate, "]", "}");
}

std::string toString(const Sink::QvxRecordParam& value)
{
    return join("Record Parameters { ", "File format: ", value.mFileFormat, "}");
}

std::string toString(const Sink::QvxStreamParam& value)
{
    std::string kind = "(Unknown)";
    if (const auto* rtmp = dynamic_cast<const Sink::QvxRTMPStreamParam*>(&value))
        kind =
            join("RTMP Parameters { ", "Server: ", withoutSecrets(rtmp->mServer.getString()), ", Path: ***}");
    return join("Stream Parameters { ", "Type: ", value.mType, kind, " }");
}

std::string toString(const Device::QvxDevice& value)
{
    static constexpr const char* transports[] = {"UNKNOWN", "USB", "THUNDERBOLT", "VIRTUAL"};
    return join("Display Name: ", value.mDisplayName, " ID: ", value.mId,
                " Container ID: ", value.mContainerId,
                " Transport Type: ", nameOf(transports, value.mTransport), " Built-In: ", value.mBuiltIn);
}

std::string toString(const Device::QvxVideoSourceDevice& value)
{
    return withCapabilities(value, value.mCapabilities);
}
std::string toString(const Device::QvxAudioSourceDevice& value)
{
    return withCapabilities(value, value.mCapabilities);
}

std::string toString(const Device::QvxVideoDeviceCapability& value)
{
    return join("Format: ", value.mFormat, " Resolution: ", value.mResolution, " ");
}

std::string toString(const Device::QvxAudioDeviceCapability& value)
{
    std::string out = join("Format: ", GstHelper::getAudioMediaType(value.mFormat).formatName,
                           " Sample Rate: ", value.mSampleRate, " Channels: ");
    for (const int channels : value.mChannels) out += join(channels, " ");
    return out;
}

std::string toString(QvxVideoFormat value)
{
    static constexpr const char* names[] = {"UNKNOWN", "YUY2", "UYVY", "I420", "YV12", "NV12",
                                            "NV21",    "P010", "RGB",  "BGR",  "JPEG", "H.264",
                                            "H.265",   "TS",   "RGBA", "BGRA", "BGRX"};
    return nameOf(names, value);
}

std::string toString(Device::QvxDeviceType value)
{
    static constexpr const char* names[] = {"UNKNOWN", "VIDEO SOURCE", "AUDIO SOURCE"};
    return nameOf(names, value);
}

std::string toString(Device::QvxDeviceEvent value)
{
    return value == Device::DEVICE_EVENT_ARRIVED ? "ARRIVED" : "REMOVED";
}

std::string toString(Device::Controller::QvxDeviceSetting value)
{
    static constexpr const char* names[] = {"Brightness",
                                            "Contrast",
                                            "Saturation",
                                            "Hue",
                                            "Gamma",
                                            "Sharpness",
                                            "White Balance",
                                            "Gain",
                                            "Power line frequency",
                                            "Backlight compensation",
                                            "Exposure",
                                            "Focus",
                                            "Low light compensation",
                                            "Zoom",
                                            "Pan",
                                            "Tilt"};
    return nameOf(names, value);
}

} // namespace QVXSDK
