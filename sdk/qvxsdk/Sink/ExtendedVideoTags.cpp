#include "qvxsdk/Sink/ExtendedVideoTags.h"
#include "platform/tsan.h"
#include "qvxsdk/Sink/AV1Configuration.h"
#include <cstring>

namespace QVXSDK::Sink {
namespace {

constexpr guint8 videoTag = 9, metadataTag = 18;
constexpr gsize headerSize = 11, trailerSize = 4; // of a tag; the trailer repeats its size
constexpr gsize classicHead = 5, offsetSize = 3;
constexpr char codecKey[] = "videocodecid";

enum PacketType : guint8 { SequenceStart = 0, CodedFrames = 1, CodedFramesX = 3 }; // X: without a time offset
constexpr guint8 extendedFlag = 0x80, frameTypeMask = 0x70;

// The fields that the muxer reads, under the name of the codec that it accepts.
GstPtr<GstCaps> disguise(const GstCaps* caps, GstBuffer* record)
{
    GstPtr<GstCaps> disguised(gst_caps_copy(caps));
    GstStructure* const fields = gst_caps_get_structure(disguised.get(), 0);
    gst_structure_set_name(fields, "video/x-h264");
    gst_structure_set(fields, "stream-format", G_TYPE_STRING, "avc", "alignment", G_TYPE_STRING, "au",
                      nullptr);
    gst_structure_remove_field(fields, "profile");
    if (record) gst_structure_set(fields, "codec_data", GST_TYPE_BUFFER, record, nullptr);
    return disguised;
}

// Copies a tag and leaves a gap of `offsetSize` bytes behind its extended head.
GstBuffer* widen(GstBuffer* tag)
{
    constexpr gsize head = headerSize + classicHead;
    const gsize size = gst_buffer_get_size(tag);
    GstBuffer* const wide = gst_buffer_new_allocate(nullptr, size + offsetSize, nullptr);
    gst_buffer_copy_into(wide, tag, GST_BUFFER_COPY_METADATA, 0, -1);
    const BufferMap from(tag, GST_MAP_READ), to(wide, GST_MAP_WRITE);
    std::memcpy(to.data(), from.data(), head);
    std::memcpy(to.data() + head + offsetSize, from.data() + head, size - head);
    GST_WRITE_UINT24_BE(to.data() + 1, GST_READ_UINT24_BE(to.data() + 1) + offsetSize);
    guint8* const trailer = to.data() + size + offsetSize - trailerSize;
    GST_WRITE_UINT32_BE(trailer, GST_READ_UINT32_BE(trailer) + offsetSize);
    return wide;
}

} // namespace

ExtendedVideoTags::ExtendedVideoTags(QvxMediaCodec codec)
    : mIsAV1(codec == MEDIA_CODEC_AV1), mFourCC(mIsAV1 ? "av01" : "hvc1")
{
}

ExtendedVideoTags::~ExtendedVideoTags()
{
    vc::tsan::acquire(this);
}

void ExtendedVideoTags::connect(GstElement* videoSource, GstElement* muxer)
{
    const auto onVideo = [](GstPad* pad, GstPadProbeInfo* info, gpointer self) {
        return vc::tsan::Acquired<ExtendedVideoTags>(self)->onVideo(pad, info);
    };
    const auto onTags = [](GstPad*, GstPadProbeInfo* info, gpointer self) {
        return vc::tsan::acquire(static_cast<ExtendedVideoTags*>(self))->onTags(info);
    };
    constexpr auto data = GstPadProbeType(GST_PAD_PROBE_TYPE_DATA_DOWNSTREAM);
    const GstPtr<GstPad> video(gst_element_get_static_pad(videoSource, "src"));
    gst_pad_add_probe(video.get(), data, onVideo, vc::tsan::release(this), nullptr);
    const GstPtr<GstPad> tags(gst_element_get_static_pad(muxer, "src"));
    gst_pad_add_probe(tags.get(), data, onTags, vc::tsan::release(this), nullptr);
}

// --- Upstream of the muxer ------------------------------------------------------------------------------

GstPadProbeReturn ExtendedVideoTags::onVideo(GstPad* pad, GstPadProbeInfo* info)
{
    if (info->type & GST_PAD_PROBE_TYPE_BUFFER) {
        if (!mIsAV1) return GST_PAD_PROBE_OK;
        GstBuffer* const unit = GST_PAD_PROBE_INFO_BUFFER(info);
        if (!GST_BUFFER_FLAG_IS_SET(unit, GST_BUFFER_FLAG_DELTA_UNIT)) announceAV1(pad, unit);
        GST_PAD_PROBE_INFO_DATA(info) = removeTemporalDelimiter(unit);
    } else if (GST_EVENT_TYPE(info->data) == GST_EVENT_CAPS) {
        GstEvent* const event = GST_PAD_PROBE_INFO_EVENT(info);
        GstCaps* caps = nullptr;
        gst_event_parse_caps(event, &caps);
        GST_PAD_PROBE_INFO_DATA(info) = gst_event_new_caps(disguise(caps, mRecord.get()).get());
        gst_event_unref(event);
    }
    return GST_PAD_PROBE_OK;
}

// No parser puts AV1's configuration into the caps. The muxer sends it whenever the caps bring a new one.
void ExtendedVideoTags::announceAV1(GstPad* pad, GstBuffer* unit)
{
    GstPtr<GstBuffer> record = createAV1Configuration(unit);
    if (!record) return;
    const BufferMap bytes(record.get(), GST_MAP_READ);
    if (mRecord && gst_buffer_get_size(mRecord.get()) == bytes.size() &&
        !gst_buffer_memcmp(mRecord.get(), 0, bytes.data(), bytes.size()))
        return;
    mRecord = vc::addRef(record.get());
    const GstPtr<GstCaps> caps(gst_pad_get_current_caps(pad));
    gst_pad_push_event(pad, gst_event_new_caps(disguise(caps.get(), mRecord.get()).get()));
}

// --- Downstream of the muxer ----------------------------------------------------------------------------

GstPadProbeReturn ExtendedVideoTags::onTags(GstPadProbeInfo* info) const
{
    if (info->type & GST_PAD_PROBE_TYPE_BUFFER) {
        GST_PAD_PROBE_INFO_DATA(info) = extend(GST_PAD_PROBE_INFO_BUFFER(info));
    } else if (info->type & GST_PAD_PROBE_TYPE_BUFFER_LIST) {
        GstBufferList* const list = gst_buffer_list_make_writable(GST_PAD_PROBE_INFO_BUFFER_LIST(info));
        const auto extendOne = [](GstBuffer** buffer, guint, gpointer self) -> gboolean {
            *buffer = static_cast<const ExtendedVideoTags*>(self)->extend(*buffer);
            return TRUE;
        };
        gst_buffer_list_foreach(list, extendOne, const_cast<ExtendedVideoTags*>(this));
        GST_PAD_PROBE_INFO_DATA(info) = list;
    } else if (GST_EVENT_TYPE(info->data) == GST_EVENT_CAPS) {
        GST_PAD_PROBE_INFO_DATA(info) = extendHeaders(GST_PAD_PROBE_INFO_EVENT(info));
    }
    return GST_PAD_PROBE_OK;
}

// rtmp2sink sends the first tags from the caps.
GstEvent* ExtendedVideoTags::extendHeaders(GstEvent* event) const
{
    GstCaps* caps = nullptr;
    gst_event_parse_caps(event, &caps);
    const GValue* const headers = gst_structure_get_value(gst_caps_get_structure(caps, 0), "streamheader");
    if (!headers) return event;
    GValue extended = G_VALUE_INIT;
    g_value_init(&extended, GST_TYPE_ARRAY);
    for (guint i = 0; i < gst_value_array_get_size(headers); ++i) {
        GstBuffer* const header = gst_value_get_buffer(gst_value_array_get_value(headers, i));
        GValue item = G_VALUE_INIT;
        g_value_init(&item, GST_TYPE_BUFFER);
        gst_value_take_buffer(&item, extend(gst_buffer_copy_deep(header)));
        gst_value_array_append_and_take_value(&extended, &item);
    }
    const GstPtr<GstCaps> changed(gst_caps_copy(caps));
    gst_structure_take_value(gst_caps_get_structure(changed.get(), 0), "streamheader", &extended);
    gst_event_unref(event);
    return gst_event_new_caps(changed.get());
}

GstBuffer* ExtendedVideoTags::extend(GstBuffer* tag) const
{
    guint8 type = 0;
    if (gst_buffer_get_size(tag) < headerSize + classicHead + trailerSize) return tag;
    gst_buffer_extract(tag, 0, &type, 1);
    if (type == videoTag) return extendVideo(tag);
    return type == metadataTag ? extendMetadata(tag) : tag;
}

GstBuffer* ExtendedVideoTags::extendVideo(GstBuffer* tag) const
{
    guint8 classic[classicHead];
    gst_buffer_extract(tag, headerSize, classic, classicHead);
    const guint8* const offset = classic + 2;
    const bool isFrame = classic[1] == CodedFrames;
    const bool hasOffset = isFrame && !mIsAV1 && GST_READ_UINT24_BE(offset);
    if (hasOffset) {
        GstBuffer* const wide = widen(tag);
        gst_buffer_unref(tag);
        tag = wide;
        gst_buffer_fill(tag, headerSize + classicHead, offset, offsetSize);
    }
    const guint8 type = isFrame && !mIsAV1 && !hasOffset ? guint8{CodedFramesX} : classic[1];
    const guint8 first = extendedFlag | (classic[0] & frameTypeMask) | type;
    tag = gst_buffer_make_writable(tag);
    gst_buffer_fill(tag, headerSize, &first, 1);
    gst_buffer_fill(tag, headerSize + 1, mFourCC, 4);
    return tag;
}

// The codec's number, 7 for H.264, becomes the FourCC as a number.
GstBuffer* ExtendedVideoTags::extendMetadata(GstBuffer* tag) const
{
    tag = gst_buffer_make_writable(tag);
    const BufferMap map(tag, GST_MAP_READWRITE);
    constexpr gsize keySize = sizeof codecKey - 1, valueSize = 1 + sizeof(double); // with its type
    auto* const key = static_cast<guint8*>(memmem(map.data(), map.size(), codecKey, keySize));
    if (key && key + keySize + valueSize <= map.data() + map.size())
        GST_WRITE_DOUBLE_BE(key + keySize + 1, GST_READ_UINT32_BE(mFourCC));
    return tag;
}

} // namespace QVXSDK::Sink
