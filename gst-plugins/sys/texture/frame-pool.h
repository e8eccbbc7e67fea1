// Frames whose memory is reused, because new memory costs a page fault for every 4 KB. A GstBufferPool loses
// it whenever an element behind it makes a shallow copy of the buffer.
#pragma once
#include "platform/gst/ptr.h"
#include <memory>

namespace vc::elements {

// Thread-safe. Frames may outlive it.
class FramePool {
public:
    explicit FramePool(gsize size);
    // Returns a writable buffer without metadata, or null when there is no memory.
    GstPtr<GstBuffer> acquire() const;

private:
    struct Frames;
    const std::shared_ptr<Frames> frames_;
};

} // namespace vc::elements
