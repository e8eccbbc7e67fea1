#include "qvxsdk/DataFlow/FrameGate.h"
#include "platform/gst/ptr.h"
#include "qvxsdk/DataFlow/Probe.h"
#include <atomic>
#include <condition_variable>
#include <utility>

using namespace std::chrono_literals;

namespace QVXSDK::DataFlow {
namespace {

using Clock = std::chrono::steady_clock;

GstPtr<GstPad> inputPadOf(GstElement* queue)
{
    if (!GST_IS_BIN(queue)) return GstPtr<GstPad>(gst_element_get_static_pad(queue, "sink"));
    const GstPtr<GstIterator> queues(gst_bin_iterate_all_by_element_factory_name(GST_BIN(queue), "queue"));
    GValue inner = G_VALUE_INIT;
    if (gst_iterator_next(queues.get(), &inner) != GST_ITERATOR_OK) return nullptr;
    GstPtr<GstPad> pad = inputPadOf(GST_ELEMENT(g_value_get_object(&inner)));
    g_value_unset(&inner);
    return pad;
}

class Gate {
public:
    GstPadProbeReturn onData(GstPadProbeInfo* info)
    {
        const std::lock_guard lock(mLock);
        if (info->type & GST_PAD_PROBE_TYPE_BUFFER) {
            mHeld = mOpen ? nullptr : vc::addRef(GST_PAD_PROBE_INFO_BUFFER(info));
            return mOpen ? GST_PAD_PROBE_OK : GST_PAD_PROBE_DROP;
        }
        const GstEventType type = GST_EVENT_TYPE(GST_PAD_PROBE_INFO_EVENT(info));
        if (type == GST_EVENT_CAPS || type == GST_EVENT_EOS) mHeld.reset();
        return GST_PAD_PROBE_OK;
    }

    // The stream lock keeps the held frame in order with those of the streaming thread.
    void onDemand(GstPad* pad, Demand::Level level)
    {
        if (level == Demand::Idle) return void(setOpen(false));
        GST_PAD_STREAM_LOCK(pad);
        if (GstPtr<GstBuffer> held = setOpen(true)) gst_pad_chain(pad, held.release());
        setOpen(level == Demand::Full);
        GST_PAD_STREAM_UNLOCK(pad);
    }

private:
    GstPtr<GstBuffer> setOpen(bool open)
    {
        const std::lock_guard lock(mLock);
        mOpen = open;
        return std::move(mHeld);
    }

    std::mutex mLock;
    bool mOpen = false;
    GstPtr<GstBuffer> mHeld;
};

class Pacer {
public:
    explicit Pacer(Clock::duration interval) : mInterval(interval) {}

    // Returns false when the stream is to stop.
    bool waitForTurn(GstPad* pad)
    {
        std::unique_lock lock(mLock);
        // The time-out lets a pipeline stop that failed to start and has not disconnected.
        while (!mStopped && !mRequested && !(mContinuous && Clock::now() >= mNext) && gst_pad_is_active(pad))
            mChanged.wait_until(lock, mContinuous ? mNext : Clock::now() + 2s);
        mRequested = false;
        const Clock::time_point now = Clock::now();
        mNext = (now < mNext || now > mNext + mInterval ? now : mNext) + mInterval;
        return !mStopped;
    }

    void onDemand(Demand::Level level)
    {
        const std::lock_guard lock(mLock);
        mContinuous = level == Demand::Full;
        mRequested = level != Demand::Idle;
        mChanged.notify_all();
    }

    void stop()
    {
        const std::lock_guard lock(mLock);
        mStopped = true;
        mChanged.notify_all();
    }

private:
    const Clock::duration mInterval;
    std::mutex mLock;
    std::condition_variable mChanged;
    bool mContinuous = false, mRequested = false, mStopped = false;
    Clock::time_point mNext;
};

} // namespace

Connection gateFrames(GstElement* queue, const Demand& demand)
{
    const std::shared_ptr<GstPad> pad = inputPadOf(queue);
    if (!pad) return nullptr;
    const auto gate = std::make_shared<Gate>();
    const gulong probe = addProbe(pad.get(), GST_PAD_PROBE_TYPE_BUFFER | GST_PAD_PROBE_TYPE_EVENT_DOWNSTREAM,
                                  [gate](GstPad*, GstPadProbeInfo* info) { return gate->onData(info); });
    Connection observer =
        demand.observe([gate, pad](Demand::Level level) { gate->onDemand(pad.get(), level); });
    return Connection(gate.get(), [observer, pad, probe](void*) { gst_pad_remove_probe(pad.get(), probe); });
}

Connection paceFrames(GstElement* element, QvxFrameRate rate, const Demand& demand)
{
    const auto pacer = std::make_shared<Pacer>(std::chrono::nanoseconds(
        gst_util_uint64_scale(GST_SECOND, rate.mDenominator, std::max(rate.mNumerator, 1u))));
    const GstPtr<GstPad> pad(gst_element_get_static_pad(element, "src"));
    addProbe(pad.get(), GST_PAD_PROBE_TYPE_BUFFER, [pacer](GstPad* pad, GstPadProbeInfo* info) {
        GstPtr<GstBuffer> buffer(gst_buffer_make_writable(GST_PAD_PROBE_INFO_BUFFER(info)));
        if (!pacer->waitForTurn(pad)) {
            GST_PAD_PROBE_INFO_FLOW_RETURN(info) = GST_FLOW_FLUSHING;
            return GST_PAD_PROBE_HANDLED;
        }
        GST_BUFFER_PTS(buffer.get()) = GST_BUFFER_DTS(buffer.get()) = GST_CLOCK_TIME_NONE;
        info->data = buffer.release();
        return GST_PAD_PROBE_OK;
    });
    Connection observer = demand.observe([pacer](Demand::Level level) { pacer->onDemand(level); });
    return Connection(pacer.get(), [observer, pacer](void*) { pacer->stop(); });
}

} // namespace QVXSDK::DataFlow
