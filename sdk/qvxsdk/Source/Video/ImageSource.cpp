// A still image as a live source:
//
//     appsrc ! texture in the graph's format ! [SDR to HDR] ! imagefreeze ! proxysink
//
// A worker thread decodes the file, since a large one takes too long to block on. Its frames can be smaller
// than getResolution(), which the mixer therefore takes as the base of the crop.
#include "platform/text/text.h"
#include "qvxsdk/DataFlow/FrameGate.h"
#include "qvxsdk/Log/Logger.h"
#include "qvxsdk/Source/ProxiedSource.h"
#include "qvxsdk/Source/Video/ImageFile.h"
#include "qvxsdk/Util/ToString.h"
#include <gst/app/gstappsrc.h>
#include <gst/video/video.h>
#include <thread>

namespace QVXSDK::Source {
namespace {

const char logTag[] = "ImageSource";

constexpr int sizeLimit = 16384; // a larger image would take many seconds to decode

// Takes ownership of the picture.
GstPtr<GstSample> wrap(GdkPixbuf* picture)
{
    const int width = gdk_pixbuf_get_width(picture), height = gdk_pixbuf_get_height(picture);
    const GstVideoFormat format =
        gdk_pixbuf_get_has_alpha(picture) ? GST_VIDEO_FORMAT_RGBA : GST_VIDEO_FORMAT_RGB;
    GstVideoInfo info;
    gst_video_info_set_format(&info, format, guint(width), guint(height));
    info.colorimetry.range = GST_VIDEO_COLOR_RANGE_0_255;
    const gsize size = gdk_pixbuf_get_byte_length(picture);
    gsize offsets[GST_VIDEO_MAX_PLANES] = {};
    gint strides[GST_VIDEO_MAX_PLANES] = {gdk_pixbuf_get_rowstride(picture)};
    const GstPtr<GstBuffer> buffer(gst_buffer_new_wrapped_full(
        GST_MEMORY_FLAG_READONLY, gdk_pixbuf_get_pixels(picture), size, 0, size, picture, g_object_unref));
    gst_buffer_add_video_meta_full(buffer.get(), GST_VIDEO_FRAME_FLAG_NONE, format, guint(width),
                                   guint(height), 1, offsets, strides);
    const GstPtr<GstCaps> caps(gst_video_info_to_caps(&info));
    return GstPtr<GstSample>(gst_sample_new(buffer.get(), caps.get(), nullptr, nullptr));
}

class ImageSource final : public SourceOf<QvxImageSourceProperty, VideoOnlySource> {
public:
    explicit ImageSource(const SourceArguments& arguments)
        : SourceOf(arguments), mPicture(arguments.media.mVideoTracks.at(0)),
          mFrameRate(arguments.mixerFrameRate)
    {
    }
    ~ImageSource() override { endPipeline(); }

    QvxResolution getResolution() const override { return {mPicture.mWidth, mPicture.mHeight}; }
    QvxFrameRate getFrameRate() const override { return mFrameRate; }

private:
    QvxResult implementPipeline() override
    {
        if (std::max(mPicture.mWidth, mPicture.mHeight) >= sizeLimit) {
            QVX_LOG(WARNING, "The image is too large: %dx%d.", mPicture.mWidth, mPicture.mHeight);
            return INVALID_PARAMETER;
        }
        Chain chain(getPipeline());
        mInput = chain.add("appsrc");
        addTexture(chain);
        if (mHDRGraph) chain.add("qvxd3d11sdr2hdr");
        GstElement* const freeze = chain.add("imagefreeze");
        if (!freeze) return CREATE_FAILED;
        g_object_set(mInput, "format", GST_FORMAT_TIME, "is-live", TRUE, nullptr);
        mPacer = DataFlow::paceFrames(freeze, mFrameRate, mGraph.getVideoFeed().demand);
        chain.addCaps(parseCaps("video/x-raw(ANY), framerate=" + toString(mFrameRate)));
        return finishVideo(chain, mHDRGraph);
    }

    QvxResult postrunPipeline() override
    {
        g_cancellable_reset(mCancel.get());
        mReader = std::thread([this] { read(); });
        return SUCCESS;
    }

    QvxResult predestroyPipeline() override
    {
        mPacer.reset();
        g_cancellable_cancel(mCancel.get());
        if (mReader.joinable()) mReader.join();
        return SUCCESS;
    }

    void onBusMessage(GstMessage* message) override { postFirstError(message); }

    void read()
    {
        GError* error = nullptr;
        GstPtr<GdkPixbuf> picture =
            decodeImage(vc::text::toUtf8(mProperty.mPath.getString()), mCancel.get(), &error);
        const GstPtr<GError> failure(error);
        if (picture) {
            gst_app_src_push_sample(GST_APP_SRC(mInput), wrap(picture.release()).get());
        } else if (!g_cancellable_is_cancelled(mCancel.get())) {
            QVX_LOG(WARNING, "%s", failure ? failure->message : "Failed to decode the image.");
            postEvent(Event::SOURCE_EVENT_ERROR);
        }
    }

    const QvxMediaInfo::QvxVideoTrack mPicture;
    const QvxFrameRate mFrameRate;
    DataFlow::Connection mPacer;
    GstElement* mInput = nullptr; // of the pipeline
    const GstPtr<GCancellable> mCancel{g_cancellable_new()};
    std::thread mReader;
};

} // namespace

BaseSource* makeImageSource(const SourceArguments& arguments)
{
    return new ImageSource(arguments);
}

} // namespace QVXSDK::Source
