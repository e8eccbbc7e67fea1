// Frames that are reused, because a new one costs a page fault for every 4 KB.
#pragma once
#include "platform/gst/ptr.h"

namespace vc::elements {

// Thread-safe. Frames may outlive it.
class FramePool {
public:
    explicit FramePool(gsize size) : pool_(gst_buffer_pool_new())
    {
        GstStructure* const config = gst_buffer_pool_get_config(pool_.get());
        gst_buffer_pool_config_set_params(config, nullptr, guint(size), 0, 0);
        gst_buffer_pool_set_config(pool_.get(), config);
        gst_buffer_pool_set_active(pool_.get(), TRUE);
    }
    ~FramePool() { gst_buffer_pool_set_active(pool_.get(), FALSE); }
    FramePool(const FramePool&) = delete;
    FramePool& operator=(const FramePool&) = delete;

    GstPtr<GstBuffer> acquire() const // null when there is no memory
    {
        GstBuffer* buffer = nullptr;
        gst_buffer_pool_acquire_buffer(pool_.get(), &buffer, nullptr);
        return GstPtr<GstBuffer>(buffer);
    }

private:
    const GstPtr<GstBufferPool> pool_;
};

} // namespace vc::elements
