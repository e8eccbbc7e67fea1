// Probes a media file. Images are identified by their header; everything else goes to GStreamer's discoverer,
// which decodes it and takes at least 100 ms.
#include "platform/gst/ptr.h"
#include "platform/text/text.h"
#include "qvxsdk/Log/Logger.h"
#include "qvxsdk/Source/SourceHelper.h"
#include <array>
#include <cstring>
#include <fstream>
#include <gdk-pixbuf/gdk-pixbuf.h>
#include <gst/pbutils/pbutils.h>
#include <memory>

namespace QVXSDK::Source::MediaInfoParser {
namespace {

const char logTag[] = "MediaInfoParser";
constexpr GstClockTime limit = 5 * GST_SECOND;

enum Container { Unknown = 0, Jpeg = 7, Png = 8, Bmp = 9 };

constexpr struct {
    const char* description;
    int code;
} containers[] = {{"ISO MP4/M4A", 1}, {"Matroska", 2}, {"AVI", 3},   {"Quicktime", 4}, {"Flash", 5},
                  {"JPEG", Jpeg},     {"PNG", Png},    {"BMP", Bmp}, {"ISO fMP4", 10}};

constexpr struct {
    const char* description;
    QvxMediaCodec codec;
} codecs[] = {{"H264", MEDIA_CODEC_H264},
              {"HEVC", MEDIA_CODEC_H265},
              {"MPEG-4 AAC audio", MEDIA_CODEC_AAC},
              {"MPEG-4 AAC", MEDIA_CODEC_AAC},
              {"Mu-law audio", MEDIA_CODEC_MULAW},
              {"Opus", MEDIA_CODEC_OPUS},
              {"JPEG", MEDIA_CODEC_JPEG},
              {"PNG", MEDIA_CODEC_PNG},
              {"BMP", MEDIA_CODEC_BMP}};

int containerOf(const char* description)
{
    for (const auto& container : containers)
        if (std::strcmp(description, container.description) == 0) return container.code;
    QVX_LOG_AS("parseMediaFormat", WARNING, "Unknown format %s", description);
    return Unknown;
}

QvxMediaCodec codecOf(const char* description)
{
    // These two descriptions have a profile appended.
    if (std::strstr(description, "H.264")) return MEDIA_CODEC_H264;
    if (std::strstr(description, "H.265")) return MEDIA_CODEC_H265;
    for (const auto& codec : codecs)
        if (std::strcmp(description, codec.description) == 0) return codec.codec;
    QVX_LOG_AS("parseMediaFormat", WARNING, "Unknown format %s", description);
    return MEDIA_CODEC_NONE;
}

std::string textOf(const GstTagList* tags, const char* tag)
{
    char* text = nullptr;
    if (!tags || !gst_tag_list_get_string(tags, tag, &text)) return {};
    const std::string result = text;
    g_free(text);
    return result;
}

// Phones store upright photos lying down, with a note on how to turn them.
bool isTurned(const std::string& path)
{
    std::ifstream file(path, std::ios::binary);
    const GstPtr<GdkPixbufLoader> loader(gdk_pixbuf_loader_new());
    std::array<char, 65536> part;
    bool accepted = true;
    // The picture exists once the header is complete; for a small file, once the loader is closed.
    while (accepted && file && !gdk_pixbuf_loader_get_pixbuf(loader.get())) {
        file.read(part.data(), part.size());
        accepted = gdk_pixbuf_loader_write(loader.get(), reinterpret_cast<const guchar*>(part.data()),
                                           gsize(file.gcount()), nullptr);
    }
    gdk_pixbuf_loader_close(loader.get(), nullptr);
    GdkPixbuf* const picture = gdk_pixbuf_loader_get_pixbuf(loader.get());
    const char* const orientation = picture ? gdk_pixbuf_get_option(picture, "orientation") : nullptr;
    return orientation && std::strchr("5678", *orientation);
}

bool parsePicture(const std::string& path, QvxMediaInfo& info)
{
    constexpr struct {
        const char* name;
        Container container;
        QvxMediaCodec codec;
    } pictures[] = {
        {"jpeg", Jpeg, MEDIA_CODEC_JPEG}, {"png", Png, MEDIA_CODEC_PNG}, {"bmp", Bmp, MEDIA_CODEC_BMP}};

    QvxMediaInfo::QvxVideoTrack track;
    GdkPixbufFormat* const format = gdk_pixbuf_get_file_info(path.c_str(), &track.mWidth, &track.mHeight);
    if (!format) return false;
    const GstPtr<char> name(gdk_pixbuf_format_get_name(format));
    for (const auto& picture : pictures) {
        if (std::strcmp(name.get(), picture.name) != 0) continue;
        track.mCodec = picture.codec;
        if (picture.container == Jpeg && isTurned(path)) std::swap(track.mWidth, track.mHeight);
        info = {};
        info.mContainer = picture.container;
        info.mVideoTracks.pushBack(track);
        return true;
    }
    return false;
}

// For a file without a container, its single stream gives the type.
int containerOf(GstDiscovererStreamInfo* first)
{
    const GstPtr<GstCaps> caps(first ? gst_discoverer_stream_info_get_caps(first) : nullptr);
    int code = Unknown;
    if (caps && gst_caps_is_fixed(caps.get())) {
        const GstPtr<char> description(gst_pb_utils_get_codec_description(caps.get()));
        code = containerOf(description.get());
    }
    if (!first) QVX_LOG_AS("parseMediaFormat", WARNING, "Container format not found");
    return code;
}

void parseVideoStream(GstDiscovererVideoInfo* stream, QvxMediaInfo& info)
{
    QvxMediaInfo::QvxVideoTrack track;
    const std::string codec =
        textOf(gst_discoverer_stream_info_get_tags(GST_DISCOVERER_STREAM_INFO(stream)), GST_TAG_VIDEO_CODEC);
    if (codec.empty())
        QVX_LOG(WARNING, "Video codec not found");
    else
        track.mCodec = codecOf(codec.c_str());
    track.mWidth = int(gst_discoverer_video_info_get_width(stream));
    track.mHeight = int(gst_discoverer_video_info_get_height(stream));
    track.mFrameRateNum = int(gst_discoverer_video_info_get_framerate_num(stream));
    track.mFrameRateDen = int(gst_discoverer_video_info_get_framerate_denom(stream));
    track.mBitrate = int(gst_discoverer_video_info_get_bitrate(stream));
    QVX_LOG(INFO, "Find video stream: Codec: %d, Width: %d, Height: %d, Bitrate: %d", track.mCodec,
            track.mWidth, track.mHeight, track.mBitrate);
    info.mVideoTracks.pushBack(track);
}

void parseAudioStream(GstDiscovererAudioInfo* stream, QvxMediaInfo& info)
{
    QvxMediaInfo::QvxAudioTrack track;
    const std::string codec =
        textOf(gst_discoverer_stream_info_get_tags(GST_DISCOVERER_STREAM_INFO(stream)), GST_TAG_AUDIO_CODEC);
    if (codec.empty())
        QVX_LOG(WARNING, "Audio codec not found");
    else
        track.mCodec = codecOf(codec.c_str());
    track.mChannels = int(gst_discoverer_audio_info_get_channels(stream));
    track.mSampleRate = int(gst_discoverer_audio_info_get_sample_rate(stream));
    track.mBitrate = int(gst_discoverer_audio_info_get_bitrate(stream));
    QVX_LOG(INFO, "Find audio stream: Codec: %d, Bitrate: %d", track.mCodec, track.mBitrate);
    info.mAudioTracks.pushBack(track);
}

void parseMediaFormat(GstDiscovererInfo* found, QvxMediaInfo& info)
{
    info = {};
    const GstPtr<GstDiscovererStreamInfo> first(gst_discoverer_info_get_stream_info(found));
    const std::string container = textOf(gst_discoverer_info_get_tags(found), GST_TAG_CONTAINER_FORMAT);
    info.mContainer = container.empty() ? containerOf(first.get()) : containerOf(container.c_str());
    info.mDurationMS = std::int64_t(gst_discoverer_info_get_duration(found) / GST_MSECOND);

    GList* const videos = gst_discoverer_info_get_video_streams(found);
    for (GList* stream = videos; stream; stream = stream->next)
        parseVideoStream(GST_DISCOVERER_VIDEO_INFO(stream->data), info);
    gst_discoverer_stream_info_list_free(videos);
    GList* const sounds = gst_discoverer_info_get_audio_streams(found);
    for (GList* stream = sounds; stream; stream = stream->next)
        parseAudioStream(GST_DISCOVERER_AUDIO_INFO(stream->data), info);
    gst_discoverer_stream_info_list_free(sounds);
}

} // namespace

QvxResult parse(const wchar_t* path, QvxMediaInfo& info)
{
    const std::string file = vc::text::toUtf8(path);
    if (parsePicture(file, info)) return SUCCESS;
    const GstPtr<GstDiscoverer> discoverer(gst_discoverer_new(limit, nullptr));
    if (!discoverer) {
        QVX_LOG(WARNING, "Failed to create discoverer instance.");
        return NOT_SUPPORTED;
    }
    const GstPtr<char> uri(gst_filename_to_uri(file.c_str(), nullptr));
    const GstPtr<GstDiscovererInfo> found(
        uri ? gst_discoverer_discover_uri(discoverer.get(), uri.get(), nullptr) : nullptr);
    const bool known = found && gst_discoverer_info_get_result(found.get()) == GST_DISCOVERER_OK;
    if (known) parseMediaFormat(found.get(), info);
    return known ? SUCCESS : NOT_SUPPORTED;
}

} // namespace QVXSDK::Source::MediaInfoParser
