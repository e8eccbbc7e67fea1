// A text source. Text changes rarely, so it is not streamed: the mixer's pad shows the rendered image in
// place of its frames, which are one transparent pixel each and only carry the time.
//
//     testsource ! proxysink
//     appsrc ! texture ! window        the preview
//
// A worker thread renders at most 30 times a second, however often the text is set.
#include "platform/gst/ptr.h"
#include "qvxsdk/DataFlow/FrameGate.h"
#include "qvxsdk/DataFlow/Snapshot.h"
#include "qvxsdk/Log/Logger.h"
#include "qvxsdk/Pipeline/AppSrc.h"
#include "qvxsdk/Pipeline/GstHelper.h"
#include "qvxsdk/Source/ProxiedSource.h"
#include "qvxsdk/Source/Text/TextImage.h"
#include "qvxsdk/Util/ToString.h"
#include <condition_variable>
#include <gst/video/video.h>
#include <gst/video/videooverlay.h>
#include <optional>
#include <thread>

using namespace std::chrono_literals;

namespace QVXSDK::Source {
namespace {

const char logTag[] = "TextSource";
constexpr auto drawingInterval = 33ms;

using Sample = GstPtr<GstSample>;

// PNG stores straight, not premultiplied, alpha.
void divideByAlpha(std::uint8_t* pixels, std::size_t count)
{
    for (std::uint8_t* pixel = pixels; pixel != pixels + count * 4; pixel += 4)
        for (int channel = 0; pixel[3] && channel < 3; ++channel)
            pixel[channel] = std::uint8_t(std::min((pixel[channel] * 255 + pixel[3] / 2) / pixel[3], 255));
}

Sample draw(const QvxTextParam& text, bool hdr = false, bool premultiplied = true)
{
    const QvxResolution size = text.mSize;
    const std::size_t count = std::size_t(size.mWidth) * size.mHeight;
    const GstPtr<GstBuffer> buffer(gst_buffer_new_allocate(nullptr, count * 4, nullptr));
    GstMapInfo memory;
    gst_buffer_map(buffer.get(), &memory, GST_MAP_WRITE);
    drawText(text, memory.data, hdr);
    if (!premultiplied) divideByAlpha(memory.data, count);
    gst_buffer_unmap(buffer.get(), &memory);
    gst_buffer_add_video_meta(buffer.get(), GST_VIDEO_FRAME_FLAG_NONE, GST_VIDEO_FORMAT_BGRA,
                              guint(size.mWidth), guint(size.mHeight));
    const GstPtr<GstCaps> caps(GstHelper::getTextVideoCaps(VIDEO_FORMAT_BGRA, size));
    gst_caps_set_simple(caps.get(), "framerate", GST_TYPE_FRACTION, 0, 1, nullptr);
    Sample sample(gst_sample_new(buffer.get(), caps.get(), nullptr, nullptr));
    return sample;
}

class TextSource final : public SourceOf<QvxTextSourceProperty, VideoOnlySource>, public TextOperations {
public:
    explicit TextSource(const SourceArguments& arguments)
        : SourceOf(arguments), mFrameRate(arguments.mixerFrameRate), mText(mProperty.mParam)
    {
    }
    ~TextSource() override { endPipeline(); }

    QvxResolution getResolution() const override { return mProperty.mParam.mSize; }
    QvxFrameRate getFrameRate() const override { return mFrameRate; }

    // Render now, so that the first mixed frame has the text.
    void attachToMixer(GstPad* mixerPad) override
    {
        mMixerPad = GST_PAD(gst_object_ref(mixerPad));
        show(mText);
        mThread = std::thread([this] { drawChanges(); });
    }

    QvxResult getTextParam(QvxTextParam& param) const override
    {
        param = mProperty.mParam;
        return SUCCESS;
    }

    QvxResult setTextParam(const QvxTextParam& param) override
    {
        if (!canDraw(param.mSize)) {
            QVX_LOG(WARNING, "Resolution is not supported. [%s]", toString(param.mSize).c_str());
            return INVALID_PARAMETER;
        }
        mProperty.mParam = param;
        std::lock_guard guard(mLock);
        mText = param;
        mChanged = true;
        mWake.notify_all();
        return SUCCESS;
    }

    QvxResult showPreview(std::uint64_t windowHandle) override
    {
        if (getState() != Running) {
            QVX_LOG(WARNING, "Can not show preview if not running");
            return NOT_RUNNING;
        }
        if (mPreview) {
            QVX_LOG(WARNING, "Preview is already started");
            return ALREADY_IN_STATE;
        }
        mPreview.emplace(getPipeline());
        GstElement* const input = mPreview->add("appsrc");
        mPreview->add(GstHelper::getUploadName(mApi));
        GstElement* const window = mPreview->add(GstHelper::getPreviewName(mApi));
        if (!window) {
            mPreview->drop();
            mPreview.reset();
            return CREATE_FAILED;
        }
        g_object_set(input, "format", GST_FORMAT_TIME, "is-live", TRUE, "do-timestamp", TRUE, nullptr);
        g_object_set(window, "sync", FALSE, "vsync", mGraph.getVideoFeature().mPreview.mValue.mVsync,
                     nullptr);
        if (windowHandle) gst_video_overlay_set_window_handle(GST_VIDEO_OVERLAY(window), windowHandle);
        mPreview->play();
        std::lock_guard guard(mLock);
        mPreviewInput = input;
        mChanged = true;
        mWake.notify_all();
        return SUCCESS;
    }

    QvxResult stopPreview() override
    {
        if (getState() != Running) {
            QVX_LOG(WARNING, "Can not show preview if not running");
            return NOT_RUNNING;
        }
        if (!mPreview) {
            QVX_LOG(WARNING, "Preview is already stopped");
            return ALREADY_IN_STATE;
        }
        {
            std::lock_guard guard(mLock);
            mPreviewInput = nullptr;
        }
        mPreview->drop();
        mPreview.reset();
        return SUCCESS;
    }

    Unlocked takeSnapshot(const QvxImageFormat& format, const wchar_t* path) override
    {
        if (getState() != Running) {
            QVX_LOG(WARNING, "Source is not running.");
            return [] { return NOT_RUNNING; };
        }
        return [name = getName(), text = mProperty.mParam, format, file = std::wstring(path ? path : L"")] {
            const Sample sample = draw(text, false, format != IMAGE_FORMAT_PNG);
            return DataFlow::Snapshot::fromSample(name, sample.get(), format, file.c_str(), 0);
        };
    }

private:
    QvxResult implementPipeline() override
    {
        if (!canDraw(mProperty.mParam.mSize)) {
            QVX_LOG(WARNING, "Resolution is not supported. [%s]", toString(mProperty.mParam.mSize).c_str());
            return INVALID_PARAMETER;
        }
        Chain chain(getPipeline());
        GstElement* const clock = chain.add(GstHelper::getTestName(mApi));
        if (!clock) return CREATE_FAILED;
        mPacer = DataFlow::paceFrames(clock, mFrameRate, mGraph.getVideoFeed().demand);
        GstCaps* const caps = GstHelper::getMemoryVideoCaps(
            GstHelper::parseVideoFormat(GstHelper::getFormatName(mApi, false)), mApi, {1, 1}, mFrameRate);
        chain.addCaps(caps);
        return finishVideo(chain, mHDRGraph);
    }

    QvxResult predestroyPipeline() override
    {
        mPacer.reset();
        if (!mThread.joinable()) return SUCCESS;
        {
            std::lock_guard guard(mLock);
            mEnd = true;
            mWake.notify_all();
        }
        mThread.join();
        mEnd = false;
        mPreviewInput = nullptr;
        mPreview.reset(); // its elements go with the pipeline
        g_object_set(mMixerPad, "image-buffer", nullptr, nullptr);
        gst_clear_object(&mMixerPad);
        return SUCCESS;
    }

    void drawChanges()
    {
        std::unique_lock lock(mLock);
        for (;;) {
            mWake.wait(lock, [this] { return mChanged || mEnd; });
            if (mEnd) return;
            mChanged = false;
            const QvxTextParam text = mText;
            lock.unlock();
            show(text);
            lock.lock();
            mWake.wait_for(lock, drawingInterval, [this] { return mEnd; });
        }
    }

    void show(const QvxTextParam& text)
    {
        const Sample mixed = draw(text, mHDRGraph);
        g_object_set(mMixerPad, "image-buffer", gst_sample_get_buffer(mixed.get()), nullptr);
        std::lock_guard guard(mLock);
        if (!mPreviewInput) return;
        const Sample plain = mHDRGraph ? draw(text) : nullptr;
        pushNow(mPreviewInput, plain ? plain.get() : mixed.get());
    }

    const QvxFrameRate mFrameRate;
    DataFlow::Connection mPacer;
    GstPad* mMixerPad = nullptr; // our reference, while the thread runs
    std::optional<Chain> mPreview;

    std::mutex mLock; // guards what follows
    std::condition_variable mWake;
    QvxTextParam mText;
    bool mChanged = false;
    bool mEnd = false;
    GstElement* mPreviewInput = nullptr; // the preview's appsrc
    std::thread mThread;
};

} // namespace

BaseSource* makeTextSource(const SourceArguments& arguments)
{
    return new TextSource(arguments);
}

} // namespace QVXSDK::Source
