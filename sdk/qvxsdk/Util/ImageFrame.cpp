#include "qvxsdk/Util/ImageFrame.h"
#include <gst/video/video.h>
#include <memory>
#include <utility>

namespace QVXSDK {

struct QvxImageFrame::Mapping {
    explicit Mapping(GstSample* taken) : sample(taken) {}
    ~Mapping()
    {
        if (video.buffer) gst_video_frame_unmap(&video);
        gst_sample_unref(sample);
    }

    GstSample* sample;
    GstVideoFrame video{};
};

struct ImageFrameAccess {
    static bool fill(QvxImageFrame& frame, GstSample* sample)
    {
        releaseImageFrame(frame);
        auto mapping = std::make_unique<QvxImageFrame::Mapping>(sample);
        GstCaps* caps = gst_sample_get_caps(sample);
        GstBuffer* buffer = gst_sample_get_buffer(sample);
        GstVideoInfo info;
        if (!caps || !buffer || !gst_video_info_from_caps(&info, caps)) return false;
        if (!gst_video_frame_map(&mapping->video, &info, buffer, GST_MAP_READ)) {
            mapping->video.buffer = nullptr;
            return false;
        }

        GstVideoAlignment alignment;
        gst_video_alignment_reset(&alignment);
        gsize planeSize[GST_VIDEO_MAX_PLANES] = {};
        GstVideoInfo aligned = info;
        gst_video_info_align_full(&aligned, &alignment, planeSize);

        const GstVideoFrame& video = mapping->video;
        frame.mWidth = GST_VIDEO_FRAME_WIDTH(&video);
        frame.mHeight = GST_VIDEO_FRAME_HEIGHT(&video);
        frame.mPlaneCount = static_cast<int>(GST_VIDEO_FRAME_N_PLANES(&video));
        frame.mComponentCount = static_cast<int>(GST_VIDEO_FRAME_N_COMPONENTS(&video));
        for (int i = 0; i < frame.mPlaneCount; ++i) {
            const int stride = GST_VIDEO_INFO_PLANE_STRIDE(&aligned, i);
            frame.mData[i] = static_cast<std::uint8_t*>(GST_VIDEO_FRAME_PLANE_DATA(&video, i));
            frame.mStride[i] = GST_VIDEO_FRAME_PLANE_STRIDE(&video, i);
            frame.mPlaneHeight[i] = stride ? static_cast<int>(planeSize[i] / static_cast<gsize>(stride)) : 0;
        }
        frame.mMapping = mapping.release();
        return true;
    }
};

QvxImageFrame::QvxImageFrame() = default;

QvxImageFrame::QvxImageFrame(QvxImageFrame&& other) noexcept
{
    *this = std::move(other);
}

QvxImageFrame& QvxImageFrame::operator=(QvxImageFrame&& other) noexcept
{
    if (this == &other) return *this;
    static const QvxImageFrame empty;
    delete mMapping;
    *this = std::as_const(other);
    other = empty;
    return *this;
}

QvxImageFrame::~QvxImageFrame()
{
    delete mMapping;
}

bool fillImageFrame(QvxImageFrame& frame, GstSample* sample)
{
    return sample && ImageFrameAccess::fill(frame, sample);
}

void releaseImageFrame(QvxImageFrame& frame)
{
    frame = QvxImageFrame();
}

} // namespace QVXSDK
