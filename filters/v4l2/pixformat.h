// The camera's formats in V4L2's terms.
#pragma once
#include "filters/QorvSource/format.h"
#include <linux/videodev2.h>

namespace vc::virtualcamera {

// In the order of PixelFormat.
inline constexpr struct V4l2PixelFormat {
    uint32_t fourcc;
    const char* description;
} v4l2PixelFormats[] = {{V4L2_PIX_FMT_YUYV, "YUYV 4:2:2"},
                        {V4L2_PIX_FMT_BGR24, "24-bit BGR 8-8-8"},
                        {V4L2_PIX_FMT_ABGR32, "32-bit BGRA 8-8-8-8"}};

inline v4l2_pix_format toV4l2(const Format& format)
{
    v4l2_pix_format pix{.width = uint32_t(format.size.width),
                        .height = uint32_t(format.size.height),
                        .pixelformat = v4l2PixelFormats[int(format.pixels)].fourcc,
                        .field = V4L2_FIELD_NONE,
                        .bytesperline = uint32_t(format.stride()),
                        .sizeimage = uint32_t(format.frameBytes()),
                        .colorspace = V4L2_COLORSPACE_SRGB,
                        .priv = V4L2_PIX_FMT_PRIV_MAGIC};
    if (format.pixels == PixelFormat::Yuy2) {
        pix.ycbcr_enc = V4L2_YCBCR_ENC_601;
        pix.quantization = V4L2_QUANTIZATION_LIM_RANGE;
    }
    return pix;
}

} // namespace vc::virtualcamera
