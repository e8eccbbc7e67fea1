// Textures in the YUV formats that platform/texture converts, and frames that are converted only when
// somebody reads them.
//
// d3d11colorconvert passes such a frame on as an ordinary BGRA texture. Most of them only go into a mixer,
// which converts their rows while it mixes them: that is cheaper than a converted frame in memory.
#pragma once
#include "frame-pool.h"
#include "platform/texture/yuv.h"
#include "texture-element.h"

namespace vc::elements {

bool isYuv8(const GstVideoInfo& info);
// A view of a mapped frame of these formats.
texture::Yuv yuv(const GstVideoFrame& frame);
// Returns false if the colorimetry has no YUV matrix.
bool coloursOf(const GstVideoInfo& info, texture::YuvColours& colours);

// Makes the BGRA frames of one stream. They may outlive it.
class DeferredConversion {
public:
    // `yuv` must be of a format with isYuv8 and coloursOf.
    explicit DeferredConversion(const GstVideoInfo& yuv);

    // Returns a buffer without metadata, or null on failure.
    GstPtr<GstBuffer> defer(GstBuffer* yuv) const;

private:
    GstPtr<GstBuffer> owned(GstBuffer* yuv) const;

    const GstVideoInfo info_;
    const FramePool copies_;
    const std::shared_ptr<const FramePool> pictures_;
};

// Maps a texture for reading as a mixer prefers it: a deferred one as the YUV frame behind it.
bool mapForMixer(GstVideoFrame& frame, const GstVideoInfo& info, GstBuffer* buffer);

} // namespace vc::elements
