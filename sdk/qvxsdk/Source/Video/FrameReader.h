// Delivers the frames that pass a pad to the host, on its own thread. Only the newest frame is kept for a
// slow host.
//
// After stop() and CallbackQueue::finish(owner) the host is not called any more. The thread ends by itself,
// so that no lock holder has to wait for the host.
#pragma once
#include "qvxsdk/Pipeline/CallbackQueue.h"
#include <gst/gst.h>
#include <memory>
#include <qvxsdk/QvxFormat.h>
#include <qvxsdk/QvxResolution.h>

namespace QVXSDK::Source {

class FrameReader {
public:
    using Callback = void (*)(QvxVideoFormat format, QvxResolution size, const std::uint8_t* bytes,
                              std::uint64_t length, void* user);

    FrameReader(CallbackQueue& queue, CallbackQueue::Owner owner) : mQueue(queue), mOwner(owner) {}
    ~FrameReader() { stop(); }
    FrameReader(const FrameReader&) = delete;

    // Frames are delivered in their own format, without row padding.
    void start(GstPad* pad, const QvxResolution& size, int intervalMs, Callback callback, void* user);
    void stop();
    bool isRunning() const { return mState != nullptr; }

private:
    struct State;
    static GstPadProbeReturn keepFrame(GstPad* pad, GstPadProbeInfo* info, gpointer state);

    CallbackQueue& mQueue;
    const CallbackQueue::Owner mOwner;
    std::shared_ptr<State> mState;
    GstPad* mPad = nullptr;
    gulong mProbe = 0;
};

} // namespace QVXSDK::Source
