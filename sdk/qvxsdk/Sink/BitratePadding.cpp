#include "qvxsdk/Sink/BitratePadding.h"
#include <algorithm>
#include <cstring>

namespace QVXSDK::Sink {
namespace {

constexpr int lengthSize = 4;
constexpr int smallestFiller = lengthSize + 2; // with the NAL header and the trailing bits
constexpr guint8 fillerNalType = 12, fillerByte = 0xff, trailingBits = 0x80;

GstMemory* createFiller(gsize size)
{
    auto* const data = static_cast<guint8*>(g_malloc(size));
    std::memset(data, fillerByte, size);
    GST_WRITE_UINT32_BE(data, size - lengthSize);
    data[lengthSize] = fillerNalType;
    data[size - 1] = trailingBits;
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
    if (mMissingBytes < smallestFiller) return frame;
    frame = gst_buffer_make_writable(frame);
    gst_buffer_append_memory(frame, createFiller(mMissingBytes));
    mMissingBytes = 0;
    return frame;
}

} // namespace QVXSDK::Sink
