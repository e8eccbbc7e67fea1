// Pads a video stream to a constant bit rate with filler data, which decoders discard. Streaming services
// expect the announced rate even for a still scene. Padding here instead of in the encoder works with every
// encoder, and recordings that share it stay small.
#pragma once
#include <cstdint>
#include <gst/gst.h>
#include <qvxsdk/QvxFormat.h>

namespace QVXSDK::Sink {

class BitratePadding {
public:
    BitratePadding(QvxMediaCodec codec, int kbitsPerSecond)
        : mCodec(codec), mBytesPerSecond(std::int64_t{kbitsPerSecond} * 125)
    {
    }

    // Takes ownership of a frame and returns it, padded if the stream is below its rate. H.264 and HEVC have
    // 4-byte lengths; AV1 is an OBU stream.
    [[nodiscard]] GstBuffer* pad(GstBuffer* frame);

private:
    const QvxMediaCodec mCodec;
    const std::int64_t mBytesPerSecond;
    std::int64_t mMissingBytes = 0; // negative after frames larger than their share
};

} // namespace QVXSDK::Sink
