// The sink pad of d3d11compositor.
#pragma once
#include "still.h"
#include <gst/video/gstvideoaggregator.h>
#include <mutex>

namespace vc::elements {

// A picture that somebody hands to the pad in place of the stream's frames: a rendered text. Its owner
// redraws it in place between `lock` and `unlock`; the mix shows a copy meanwhile and never waits.
class PadImage {
public:
    ~PadImage() { set(nullptr); }
    void set(GstBuffer* buffer);
    void lock();
    void unlock();
    GstBuffer* get();

    // Held while the mix reads the picture.
    std::mutex reading;

private:
    GstBuffer *buffer_ = nullptr, *frozen_ = nullptr;
};

struct CompositorPad { // the settings are guarded by the object lock
    GstVideoAggregatorPad parent;
    int x, y, width, height, cropLeft, cropTop, cropRight, cropBottom, flip;
    double alpha;
    gboolean ignore;
    PadImage* image;
    Still* still; // of the streaming thread
};
struct CompositorPadClass {
    GstVideoAggregatorPadClass parent;
};
GType vc_compositor_pad_get_type();

// The pad's layer as its properties are now, without the picture; crop and place still need its size.
texture::Layer layerOf(CompositorPad* pad, int width, int height);
texture::Flip flipOf(int method);

} // namespace vc::elements
