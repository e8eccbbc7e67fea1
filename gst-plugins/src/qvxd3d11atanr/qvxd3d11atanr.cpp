/*
qvxd3d11atanr reduces noise in the still parts of a video by averaging over the last eight frames, whose
buffers it holds. Moving parts are left as they are. The output is opaque.

    gst-launch-1.0 d3d11testsrc num-buffers=30 ! qvxd3d11atanr ! d3d11videosink
*/
#include "gst-plugins/src/videocommon/element.h"
#include "platform/gst/ptr.h"
#include "video/denoise/denoise.h"
using namespace vc::video;

namespace {

// Keeps a buffer's pixels mapped.
struct HeldBuffer {
    explicit HeldBuffer(GstBuffer* held) : buffer(vc::addRef(held)), map(held, GST_MAP_READ) {}
    const GstPtr<GstBuffer> buffer;
    const BufferMap map;
};

} // namespace

class TemporalDenoise : public Effect {
public:
    void stop() override { denoiser_.reset(); }

    void process(const Frame& in, const Frame& out, GstBuffer* buffer) override
    {
        // `in` is valid only during this call; a second mapping may be at another address.
        const auto held = std::make_shared<HeldBuffer>(buffer);
        if (!held->map) throw std::runtime_error("Couldn't map memory");
        const GstVideoMeta* const meta = gst_buffer_get_video_meta(buffer);
        Frame frame = in;
        frame.data = held->map.data() + (meta ? meta->offset[0] : 0);
        denoiser_.process(frame, held, out);
    }

private:
    TemporalDenoiser denoiser_;
};

static const Description element = {"qvxd3d11atanr",      "GstQvxD3D11ATANR", "QvxD3D11ATANR", "NR", {},
                                    make<TemporalDenoise>};

VC_ELEMENT_PLUGIN(qvxd3d11atanr, "Quorvane D3D11 ATA Denoise", element)
