#include "qvxsdk/Pipeline/GstHelper.h"
#include "platform/gst/ptr.h"
#include "qvxsdk/Log/Logger.h"
#include <algorithm>
#include <cstring>
#include <gst/video/video.h>

namespace QVXSDK::GstHelper {
namespace {

const char logTag[] = "GstHelper";

// One row per lookup, one column per QvxGraphicsAPI; null where the API has no such element.
struct ApiNames {
    const char* lookup;
    const char* names[5];
};

constexpr ApiNames mixers{
    "getMixerName", {"glvideomixer", "qvxvulkanmixer", "d3d11compositor", "nvcompositor", "qtivcomposer"}};
constexpr ApiNames uploads{"getUploadName",
                           {"glupload", "vulkanupload", "d3d11upload", "nvvidconv", "qtivtransform"}};
constexpr ApiNames downloads{"getDownloadName",
                             {"gldownload", "vulkandownload", "d3d11download", "nvvidconv", "qtivtransform"}};
constexpr ApiNames converters{
    "getConvertName",
    {"glcolorconvert", "vulkancolorconvert", "d3d11colorconvert", "nvvidconv", "qtivtransform"}};
constexpr ApiNames transformations{
    "getTransformationName",
    {"qvxgltransformation", "qvxvulkantransformation", "qvxd3d11transformation", nullptr, "qtivtransform"}};
constexpr ApiNames previews{
    "getPreviewName", {"glimagesinkelement", "vulkansink", "d3d11videosink", "xvimagesink", "waylandsink"}};
constexpr ApiNames tests{"getTestName",
                         {"videotestsrc", "videotestsrc", "d3d11testsrc", "videotestsrc", "videotestsrc"}};
constexpr ApiNames memories{
    "getMemoryName",
    {"(memory:GLMemory)", "(memory:VulkanImage)", "(memory:D3D11Memory)", "(memory:NVMM)", "(memory:GBM)"}};
constexpr ApiNames beautyFaces{
    "getBeautyFaceName", {"qvxbeautyface", "qvxvulkanbeautyface", "qvxd3d11beautyface", nullptr, nullptr}};
constexpr ApiNames temporalDenoisers{"getATANRName",
                                     {nullptr, "qvxvulkanatanr", "qvxd3d11atanr", nullptr, nullptr}};
constexpr ApiNames denoisers{"getNL2DNRName", {nullptr, "qvxvulkannr", "qvxd3d11nr", nullptr, nullptr}};
constexpr ApiNames perspectives{"getPerspectiveTransformName",
                                {nullptr, "qvxvulkankeystone", "qvxd3d11keystone", nullptr, nullptr}};
constexpr ApiNames blurs{"getBlurName", {nullptr, nullptr, "qvxd3d11blur", nullptr, nullptr}};

std::string nameFor(const ApiNames& row, QvxGraphicsAPI api)
{
    const auto column = static_cast<unsigned>(api);
    if (column < std::size(row.names) && row.names[column]) return row.names[column];
    QVX_LOG_AS(row.lookup, WARNING, "Unknown graphics API %d.", static_cast<int>(api));
    return {};
}

struct VideoType {
    QvxVideoFormat format;
    const char* mediaType;
    const char* formatName; // empty for coded video
};

constexpr char raw[] = "video/x-raw";
constexpr VideoType videoTypes[] = {{VIDEO_FORMAT_YUY2, raw, "YUY2"},
                                    {VIDEO_FORMAT_UYVY, raw, "UYVY"},
                                    {VIDEO_FORMAT_I420, raw, "I420"},
                                    {VIDEO_FORMAT_YV12, raw, "YV12"},
                                    {VIDEO_FORMAT_NV12, raw, "NV12"},
                                    {VIDEO_FORMAT_NV21, raw, "NV21"},
                                    {VIDEO_FORMAT_P010, raw, "P010_10LE"},
                                    {VIDEO_FORMAT_RGB, raw, "RGB"},
                                    {VIDEO_FORMAT_BGR, raw, "BGR"},
                                    {VIDEO_FORMAT_JPEG, "image/jpeg", ""},
                                    {VIDEO_FORMAT_H264, "video/x-h264", ""},
                                    {VIDEO_FORMAT_H265, "video/x-h265", ""},
                                    {VIDEO_FORMAT_TS, "video/mpegts", ""},
                                    {VIDEO_FORMAT_RGBA, raw, "RGBA"},
                                    {VIDEO_FORMAT_BGRA, raw, "BGRA"},
                                    {VIDEO_FORMAT_BGRX, raw, "BGRx"},
                                    {VIDEO_FORMAT_RGB10_A2, raw, "RGB10A2_LE"}};

// By QvxAudioFormat; 16 and 17 have no raw format.
constexpr const char* sampleFormats[] = {
    "",         "S8",       "U8",       "S16LE", "S16BE", "U16LE", "U16BE", "S24_32LE",
    "S24_32BE", "U24_32LE", "U24_32BE", "S32LE", "S32BE", "U32LE", "U32BE", "S24LE",
    "",         "",         "U24BE",    "S20LE", "S20BE", "U20LE", "U20BE", "S18LE",
    "S18BE",    "U18LE",    "U18BE",    "F32LE", "F32BE", "F64LE", "F64BE"};

const GstCapsFeatures* features(const GstCaps* caps)
{
    return caps && gst_caps_get_size(caps) > 0 ? gst_caps_get_features(caps, 0) : nullptr;
}

bool hasFeature(const GstCaps* caps, const char* feature)
{
    const GstCapsFeatures* const all = features(caps);
    return all && gst_caps_features_contains(all, feature);
}

std::string field(const char* name, const std::string& value)
{
    return value.empty() ? std::string() : std::string(", ") + name + "=" + value;
}

std::string sizeFields(const QvxResolution& size)
{
    return field("width", std::to_string(size.mWidth)) + field("height", std::to_string(size.mHeight));
}

std::string rateField(const QvxFrameRate& rate)
{
    return field("framerate", std::to_string(rate.mNumerator) + "/" + std::to_string(rate.mDenominator));
}

// `memory` is a caps feature in parentheses, or empty for ordinary memory.
GstCaps* videoCaps(QvxVideoFormat format, const std::string& memory, const std::string& fields)
{
    const MediaType type = getVideoMediaType(format);
    if (type.mediaType.empty()) return nullptr;
    return gst_caps_from_string(
        (type.mediaType + memory + field("format", type.formatName) + fields).c_str());
}

} // namespace

GstElement* createElement(GstElement* bin, const char* factory, const char* name)
{
    GstElement* const element = createElement(factory, name);
    if (!element || gst_bin_add(GST_BIN(bin), element)) return element;
    return nullptr; // the name is taken; the bin has released the element
}

GstElement* createElement(const char* factory, const char* name)
{
    GstElement* const element = gst_element_factory_make(factory, name);
    if (!element) QVX_LOG(WARNING, "Failed to create %s plugin", factory);
    return element;
}

std::string getMixerName(QvxGraphicsAPI api)
{
    return nameFor(mixers, api);
}
std::string getUploadName(QvxGraphicsAPI api)
{
    return nameFor(uploads, api);
}
std::string getDownloadName(QvxGraphicsAPI api)
{
    return nameFor(downloads, api);
}
std::string getConvertName(QvxGraphicsAPI api)
{
    return nameFor(converters, api);
}
std::string getTransformationName(QvxGraphicsAPI api)
{
    return nameFor(transformations, api);
}
std::string getPreviewName(QvxGraphicsAPI api)
{
    return nameFor(previews, api);
}
std::string getTestName(QvxGraphicsAPI api)
{
    return nameFor(tests, api);
}
std::string getMemoryName(QvxGraphicsAPI api)
{
    return nameFor(memories, api);
}
std::string getBeautyFaceName(QvxGraphicsAPI api)
{
    return nameFor(beautyFaces, api);
}
std::string getATANRName(QvxGraphicsAPI api)
{
    return nameFor(temporalDenoisers, api);
}
std::string getNL2DNRName(QvxGraphicsAPI api)
{
    return nameFor(denoisers, api);
}
std::string getPerspectiveTransformName(QvxGraphicsAPI api)
{
    return nameFor(perspectives, api);
}
std::string getBlurName(QvxGraphicsAPI api)
{
    return nameFor(blurs, api);
}

std::string getFormatName(QvxGraphicsAPI api, bool tenBit)
{
    static constexpr ApiNames formats{"getFormatName", {"RGBA", "BGRA", "BGRA", "RGBA", "NV12"}};
    if (api == Graph::GRAPHICS_API_D3D11 && tenBit) return "RGB10A2_LE";
    return nameFor(formats, api);
}

unsigned getFlipMethod(QvxFlipMethod flip)
{
    static constexpr unsigned methods[] = {0, 1, 2, 3, 4, 5, 2002, 2003};
    const auto index = static_cast<unsigned>(flip);
    return index < std::size(methods) ? methods[index] : 0;
}

QvxAudioFormat getInternalAudioFormat()
{
    return AUDIO_FORMAT_F32LE;
}

MediaType getAudioMediaType(QvxAudioFormat format)
{
    if (format == AUDIO_FORMAT_AC3) return {"audio/x-ac3", ""};
    const auto index = static_cast<unsigned>(format);
    if (index >= std::size(sampleFormats) || !*sampleFormats[index]) return {};
    return {"audio/x-raw", sampleFormats[index]};
}

MediaType getVideoMediaType(QvxVideoFormat format)
{
    for (const VideoType& type : videoTypes)
        if (type.format == format) return {type.mediaType, type.formatName};
    return {};
}

int getVideoMediaTypeChecked(QvxVideoFormat format, std::string& mediaType, std::string& formatName)
{
    const MediaType type = getVideoMediaType(format);
    if (type.mediaType.empty() || format == VIDEO_FORMAT_RGB10_A2) return -8;
    mediaType = type.mediaType;
    if (!type.formatName.empty()) formatName = type.formatName;
    return 0;
}

QvxVideoFormat parseVideoFormat(const std::string& name)
{
    for (const VideoType& type : videoTypes)
        if (name == (*type.formatName ? type.formatName : type.mediaType)) return type.format;
    return VIDEO_FORMAT_UNKNOWN;
}

bool isRGBVideoFormat(QvxVideoFormat format)
{
    static constexpr QvxVideoFormat all[] = {VIDEO_FORMAT_RGB,  VIDEO_FORMAT_BGR,  VIDEO_FORMAT_RGBA,
                                             VIDEO_FORMAT_BGRA, VIDEO_FORMAT_BGRX, VIDEO_FORMAT_RGB10_A2};
    return std::find(std::begin(all), std::end(all), format) != std::end(all);
}

bool hasD3D11Memory(const GstCaps* caps)
{
    return hasFeature(caps, "memory:D3D11Memory");
}
bool hasGLMemory(const GstCaps* caps)
{
    return hasFeature(caps, "memory:GLMemory");
}
bool hasSystemMemory(const GstCaps* caps)
{
    return hasFeature(caps, "memory:SystemMemory");
}
bool hasVulkanImage(const GstCaps* caps)
{
    return hasFeature(caps, "memory:VulkanImage");
}

std::string getCapsMemoryType(const GstCaps* caps)
{
    const GstCapsFeatures* const all = features(caps);
    if (!all) return {};
    const GstPtr<char> text(gst_caps_features_to_string(all));
    const std::string name = text.get();
    constexpr std::size_t prefix = sizeof "memory:" - 1;
    return name.size() > prefix ? name.substr(prefix) : std::string();
}

std::string getColorimetry(const QvxResolution& size)
{
    return size.mHeight < 720 ? "2:4:16:4" : "2:3:5:1";
}

GstCaps* createCaps(QvxAudioFormat format, int rate, unsigned channels, const std::string& channelMask)
{
    std::string layout;
    if (channels == 6 || channels == 8) {
        const char* const usual = channels == 6 ? "0x3F" : "0xC3F";
        layout =
            ", channel-mask=(bitmask)" + (channelMask.empty() ? usual : channelMask) + ", layout=interleaved";
    } else if (channels != 1 && channels != 2) {
        QVX_LOG(WARNING, "Unsupported number of channels: %u", channels);
        return nullptr;
    }
    const MediaType type = getAudioMediaType(format);
    if (type.mediaType.empty()) return nullptr;
    return gst_caps_from_string((type.mediaType + field("format", type.formatName) +
                                 field("rate", std::to_string(rate)) +
                                 field("channels", std::to_string(channels)) + layout)
                                    .c_str());
}

GstCaps* getSourceVideoCaps(QvxGraphicsAPI api, const QvxResolution& size, const QvxFrameRate& rate,
                            bool tenBit, bool squarePixels)
{
    return videoCaps(parseVideoFormat(getFormatName(api, tenBit)), getMemoryName(api),
                     sizeFields(size) + rateField(rate) + (squarePixels ? ", pixel-aspect-ratio=1/1" : ""));
}

GstCaps* getTextVideoCaps(QvxVideoFormat format, const QvxResolution& size)
{
    return videoCaps(format, "", sizeFields(size));
}

GstCaps* getVideoCaps(QvxVideoFormat format, const QvxResolution& size, const QvxFrameRate& rate)
{
    return videoCaps(format, "", sizeFields(size) + rateField(rate));
}

GstCaps* getMemoryVideoCaps(QvxVideoFormat format, QvxGraphicsAPI api, const QvxResolution& size,
                            const QvxFrameRate& rate)
{
    return videoCaps(format, getMemoryName(api), sizeFields(size) + rateField(rate));
}

} // namespace QVXSDK::GstHelper
