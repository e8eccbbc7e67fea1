#include "qvxsdk/Sink/BitratePadding.h"
#include <algorithm>
#include <cstring>

namespace QVXSDK::Sink {
namespace {

constexpr int lengthSize = 4;
constexpr guint8 fillerByte = 0xff, trailingBits = 0x80;

// The header bytes of a filler NAL unit, or of a padding OBU with a size field.
constexpr guint8 h264Filler = 12, hevcFiller[] = {38 << 1, 1}, av1Padding = 15 << 3 | 1 << 1;

constexpr int smallestFiller(QvxMediaCodec codec)
{
    return lengthSize + (codec == MEDIA_CODEC_H265 ? 2 : 1) + 1; // with the trailing bits
}

void writeLEB128(guint8* to, gsize value)
{
    for (int i = 0; i < lengthSize; ++i)
        to[i] = guint8((value >> 7 * i & 0x7f) | (i < lengthSize - 1 ? 0x80 : 0));
}

GstMemory* createFiller(QvxMediaCodec codec, gsize size)
{
    auto* const data = static_cast<guint8*>(g_malloc(size));
    std::memset(data, fillerByte, size);
    data[size - 1] = trailingBits;
    if (codec == MEDIA_CODEC_AV1) {
        data[0] = av1Padding;
        writeLEB128(data + 1, size - 1 - lengthSize);
    } else {
        GST_WRITE_UINT32_BE(data, size - lengthSize);
        if (codec == MEDIA_CODEC_H265)
            std::memcpy(data + lengthSize, hevcFiller, sizeof hevcFiller);
        else
            data[lengthSize] = h264Filler;
    }
    return gst_memory_new_wrapped(GstMemoryFlags(0), data, size, 0, size, data, g_free);
}

} // namespace

GstBuffer* BitratePadding::pad(GstBuffer* frame)
{
    if (!GST_BUFFER_DURATION_IS_VALID(frame)) return frame;
    const auto share =
        std::int64_t(gst_util_uint64_scale(mBytesPerSecond, GST_BUFFER_DURATION(frame), GST_SECOND));
    // An excess is remembered for one second's worth of data: enough to even out a key frame.
    mMissingBytes =
        std::max(mMissingBytes + share - std::int64_t(gst_buffer_get_size(frame)), -mBytesPerSecond);
    if (mMissingBytes < smallestFiller(mCodec)) return frame;
    frame = gst_buffer_make_writable(frame);
    gst_buffer_append_memory(frame, createFiller(mCodec, mMissingBytes));
    mMissingBytes = 0;
    return frame;
}

} // namespace QVXSDK::Sink
