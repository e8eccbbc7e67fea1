// A still image as a live source:
//
//     appsrc ! texture in the graph's format ! [SDR to HDR] ! imagefreeze ! proxysink
//
// A worker thread decodes the file: a large one takes long, and one on a dead network drive blocks the thread
// for minutes. Its frames can be smaller than getResolution(), which the mixer therefore takes as the base of
// the crop.
#include "platform/text/text.h"
#include "qvxsdk/DataFlow/FrameGate.h"
#include "qvxsdk/Log/Logger.h"
#include "qvxsdk/Source/ProxiedSource.h"
#include "qvxsdk/Source/Video/ImageFile.h"
#include "qvxsdk/Util/ToString.h"
#include <condition_variable>
#include <gst/app/gstappsrc.h>
#include <gst/video/video.h>
#include <thread>
#include <utility>

namespace QVXSDK::Source {
namespace {

const char logTag[] = "ImageSource";

constexpr std::chrono::milliseconds cancelLimit(50);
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
        if (mProperty.mIsStandIn) return SUCCESS;
        mReading = std::make_shared<Reading>();
        mReading->source = this;
        std::thread(read, mReading, vc::text::toUtf8(mProperty.mPath.getString())).detach();
        return SUCCESS;
    }

    QvxResult predestroyPipeline() override
    {
        mPacer.reset();
        if (const auto reading = std::exchange(mReading, nullptr)) {
            g_cancellable_cancel(reading->cancel.get());
            std::unique_lock lock(reading->mutex);
            reading->ended.wait_for(lock, cancelLimit, [&] { return !reading->source; });
            reading->source = nullptr;
        }
        return SUCCESS;
    }

    void onBusMessage(GstMessage* message) override { postFirstError(message); }

    // Shared with the worker thread, which may outlive the source.
    struct Reading {
        const GstPtr<GCancellable> cancel{g_cancellable_new()};
        std::mutex mutex;
        std::condition_variable ended;
        ImageSource* source = nullptr; // null when the thread has ended or the source is gone
    };

    static void read(const std::shared_ptr<Reading>& reading, const std::string& path)
    {
        GError* error = nullptr;
        GstPtr<GdkPixbuf> picture = decodeImage(path, reading->cancel.get(), &error);
        const GstPtr<GError> failure(error);
        const std::lock_guard lock(reading->mutex);
        ImageSource* const source = std::exchange(reading->source, nullptr);
        if (source)
            source->show(std::move(picture), failure ? failure->message : "Failed to decode the image.",
                         g_cancellable_is_cancelled(reading->cancel.get()));
        reading->ended.notify_all();
    }

    void show(GstPtr<GdkPixbuf> picture, const char* failure, bool isCancelled)
    {
        if (picture) {
            gst_app_src_push_sample(GST_APP_SRC(mInput), wrap(picture.release()).get());
        } else if (!isCancelled) {
            QVX_LOG(WARNING, "%s", failure);
            postEvent(Event::SOURCE_EVENT_ERROR);
        }
    }

    const QvxMediaInfo::QvxVideoTrack mPicture;
    const QvxFrameRate mFrameRate;
    DataFlow::Connection mPacer;
    GstElement* mInput = nullptr; // of the pipeline
    std::shared_ptr<Reading> mReading;
};

} // namespace

BaseSource* makeImageSource(const SourceArguments& arguments)
{
    return new ImageSource(arguments);
}

} // namespace QVXSDK::Source
