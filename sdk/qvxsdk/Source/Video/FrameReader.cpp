#include "qvxsdk/Source/Video/FrameReader.h"
#include "platform/gst/ptr.h"
#include "platform/texture/texture.h"
#include "platform/tsan.h"
#include <chrono>
#include <condition_variable>
#include <cstring>
#include <gst/video/video.h>
#include <thread>
#include <utility>
#include <vector>

namespace QVXSDK::Source {

using namespace vc;

struct FrameReader::State {
    CallbackQueue& queue; // only while it is not stopped, or a call is entered
    const CallbackQueue::Owner owner;
    const QvxResolution size;
    const std::chrono::milliseconds interval;
    const Callback callback;
    void* const user;

    std::mutex lock;
    std::condition_variable changed;
    GstPtr<GstSample> newest;
    bool stopped = false;

    // The rest is used only by the thread.
    texture::Mixer scaler;
    std::vector<std::uint8_t> bytes;

    void run()
    {
        for (std::unique_lock guard(lock); !stopped;) {
            changed.wait_for(guard, interval, [this] { return stopped; });
            changed.wait(guard, [this] { return stopped || newest; });
            if (stopped) return;
            GstPtr<GstSample> sample = std::move(newest);
            guard.unlock();
            QvxVideoFormat format;
            const bool readable = read(sample.get(), format);
            sample.reset(); // return the buffer to its pool before the host is called
            guard.lock();
            if (stopped) return;
            if (!readable) continue;
            const auto call = queue.enterCall(owner);
            guard.unlock();
            callback(format, size, bytes.data(), bytes.size(), user);
            guard.lock();
        }
    }

    bool read(GstSample* sample, QvxVideoFormat& format)
    {
        GstVideoInfo info;
        GstVideoFrame frame;
        if (!gst_video_info_from_caps(&info, gst_sample_get_caps(sample)) ||
            !gst_video_frame_map(&frame, &info, gst_sample_get_buffer(sample), GST_MAP_READ))
            return false;
        const bool tenBit = GST_VIDEO_INFO_FORMAT(&info) == GST_VIDEO_FORMAT_RGB10A2_LE;
        format = tenBit ? VIDEO_FORMAT_RGB10_A2 : VIDEO_FORMAT_BGRA;
        const auto kind = tenBit ? texture::Format::rgb10a2 : texture::Format::bgra;
        bytes.resize(std::size_t(size.mWidth) * size.mHeight * 4);
        const texture::Picture in{static_cast<std::uint8_t*>(GST_VIDEO_FRAME_PLANE_DATA(&frame, 0)),
                                  GST_VIDEO_FRAME_PLANE_STRIDE(&frame, 0), info.width, info.height, kind};
        copy(in, {bytes.data(), size.mWidth * 4, size.mWidth, size.mHeight, kind});
        gst_video_frame_unmap(&frame);
        return true;
    }

    void copy(const texture::Picture& in, const texture::Picture& out)
    {
        if (in.width != out.width || in.height != out.height) {
            texture::Layer layer{.picture = in, .place = {0, 0, out.width, out.height}};
            layer.crop = {0, 0, in.width, in.height};
            layer.alpha = texture::Alpha::premultiplied; // over nothing, that leaves the colours as they are
            scaler.mix(out, {.alpha = 0}, {&layer, 1});
            return;
        }
        for (int y = 0; y < out.height; ++y)
            std::memcpy(out.data + std::size_t(y) * out.stride, in.data + std::ptrdiff_t(y) * in.stride,
                        out.stride);
    }
};

GstPadProbeReturn FrameReader::keepFrame(GstPad* pad, GstPadProbeInfo* info, gpointer data)
{
    State& state = **static_cast<std::shared_ptr<State>*>(tsan::acquire(data));
    const GstPtr<GstCaps> caps(gst_pad_get_current_caps(pad));
    GstPtr<GstSample> sample(gst_sample_new(GST_PAD_PROBE_INFO_BUFFER(info), caps.get(), nullptr, nullptr));
    {
        std::lock_guard guard(state.lock);
        std::swap(sample, state.newest);
        state.changed.notify_all();
    }
    return GST_PAD_PROBE_OK;
}

void FrameReader::start(GstPad* pad, const QvxResolution& size, int intervalMs, Callback callback, void* user)
{
    stop();
    mState.reset(new State{mQueue, mOwner, size, std::chrono::milliseconds(intervalMs), callback, user});
    mPad = GST_PAD(gst_object_ref(pad));
    mProbe = gst_pad_add_probe(pad, GST_PAD_PROBE_TYPE_BUFFER, keepFrame,
                               tsan::release(new std::shared_ptr<State>(mState)),
                               [](gpointer data) { delete static_cast<std::shared_ptr<State>*>(data); });
    std::thread([state = mState] { state->run(); }).detach();
}

void FrameReader::stop()
{
    if (!mState) return;
    gst_pad_remove_probe(mPad, mProbe);
    gst_clear_object(&mPad);
    {
        std::lock_guard guard(mState->lock);
        mState->stopped = true;
        mState->changed.notify_all();
    }
    mState.reset();
}

} // namespace QVXSDK::Source
