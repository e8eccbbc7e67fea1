#include "qvxsdk/Sink/Mp4Writer.h"
#include "platform/files/files.h"
#include <algorithm>
#include <gst/gst.h>

namespace QVXSDK::Sink {
namespace {
constexpr std::size_t bufferSize = 1 << 20;
} // namespace

void Mp4Writer::put(std::span<const std::uint8_t> bytes)
{
    mBuffer.insert(mBuffer.end(), bytes.begin(), bytes.end());
    if (mBuffer.size() >= bufferSize) (void)flush(); // a failure is kept for the last call
}

void Mp4Writer::put32(std::uint64_t value)
{
    std::uint8_t bytes[4];
    GST_WRITE_UINT32_BE(bytes, std::uint32_t(value));
    put(bytes);
}

void Mp4Writer::put64(std::uint64_t value)
{
    put32(value >> 32);
    put32(value);
}

int Mp4Writer::flush()
{
    write(mFlushed, mBuffer);
    mFlushed += mBuffer.size();
    mBuffer.clear();
    return mError;
}

void Mp4Writer::write(std::uint64_t position, std::span<const std::uint8_t> data)
{
    if (!mError) mError = vc::files::writeAll(mFile, position, std::as_bytes(data));
}

Mp4Writer::Box::Box(Mp4Writer& writer, const char* type) : mWriter(writer), mStart(writer.position())
{
    writer.put32(0);
    writer.put({reinterpret_cast<const std::uint8_t*>(type), 4});
}

Mp4Writer::Box::~Box()
{
    std::uint8_t size[4];
    GST_WRITE_UINT32_BE(size, std::uint32_t(mWriter.position() - mStart));
    if (mStart >= mWriter.mFlushed)
        std::copy_n(size, sizeof size, mWriter.mBuffer.begin() + std::ptrdiff_t(mStart - mWriter.mFlushed));
    else
        mWriter.write(mStart, size);
}

} // namespace QVXSDK::Sink
