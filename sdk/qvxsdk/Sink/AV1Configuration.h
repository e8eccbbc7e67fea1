// Derives what containers need to know of an AV1 stream, which no GStreamer element tells.
#pragma once
#include "platform/gst/ptr.h"

namespace QVXSDK::Sink {

// The decoder configuration record ("av1C") of a temporal unit's sequence header; null if it has none.
GstPtr<GstBuffer> createAV1Configuration(GstBuffer* unit);

// Containers mark temporal units themselves. Takes ownership.
[[nodiscard]] GstBuffer* removeTemporalDelimiter(GstBuffer* unit);

} // namespace QVXSDK::Sink
