// Pads an H.264 stream to a constant bit rate with filler NAL units, which decoders discard. Streaming
// services expect the announced rate even for a still scene. Padding here instead of in the encoder works
// with every encoder, and recordings that share it stay small.
#pragma once
#include <cstdint>
#include <gst/gst.h>

namespace QVXSDK::Sink {

class BitratePadding {
public:
    explicit BitratePadding(int kbitsPerSecond) : mBytesPerSecond(std::int64_t{kbitsPerSecond} * 125) {}

    // Takes ownership of an access unit in AVC format with 4-byte lengths and returns it, padded if the
    // stream is below its rate.
    [[nodiscard]] GstBuffer* pad(GstBuffer* frame);

private:
    const std::int64_t mBytesPerSecond;
    std::int64_t mMissingBytes = 0; // negative after frames larger than their share
};

} // namespace QVXSDK::Sink
