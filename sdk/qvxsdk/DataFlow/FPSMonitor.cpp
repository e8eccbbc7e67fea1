// The streaming thread measures the rate over at least a second. A timer on the SDK thread reports it, so
// that a stalled stream is reported too.
#include "qvxsdk/DataFlow/FPSMonitor.h"
#include "platform/gst/ptr.h"
#include "qvxsdk/DataFlow/Probe.h"
#include "qvxsdk/Pipeline/SdkThread.h"
#include <atomic>
#include <chrono>
#include <memory>

namespace QVXSDK::DataFlow {
namespace {

using Clock = std::chrono::steady_clock;
using namespace std::chrono_literals;

constexpr int rateTopic = 1000; // of the owner's reports in the queue
constexpr guint reportMs = 1000;
constexpr auto fullSecond = 1s;
constexpr auto stallTime = 2001ms;

// Owned by the monitor, its timer, its probe and the reports that wait in the queue.
struct Counter {
    std::mutex lock;
    QvxFeature<Source::QvxSourceFPS> info;
    int sourceId = -1;
    double rate = 0;
    std::uint64_t count = 0;
    Clock::time_point since = Clock::now(); // of the last measurement

    void countBuffer()
    {
        std::lock_guard guard(lock);
        ++count;
        const auto now = Clock::now();
        if (now - since < fullSecond) return;
        rate = double(count) / std::chrono::duration<double>(now - since).count();
        count = 0;
        since = now;
    }

    void report() // calls the host without the lock
    {
        std::unique_lock guard(lock);
        if (!info.mEnabled || !info.mValue.mCallback) return;
        const Source::QvxSourceFPS callback = info.mValue;
        const int id = sourceId;
        const double fps = Clock::now() - since < stallTime ? rate : 0;
        guard.unlock();
        callback.mCallback(id, 0, fps, callback.mUserData);
    }
};
using Share = std::shared_ptr<Counter>;

} // namespace

struct FPSMonitor::State {
    CallbackQueue& queue;
    const CallbackQueue::Owner owner;
    Share counter = std::make_shared<Counter>();
    GstPtr<GstPad> pad;
    gulong probe = 0;
    std::unique_ptr<GSource, decltype(&g_source_unref)> timer{nullptr, g_source_unref};

    // What the timer needs; `queue` is null once the monitor wants no more reports.
    struct Timer {
        std::mutex lock;
        CallbackQueue* queue;
        CallbackQueue::Owner owner;
        Share counter;
    };
    std::shared_ptr<Timer> running;

    void startTimer()
    {
        if (timer) return;
        running = std::make_shared<Timer>();
        running->queue = &queue;
        running->owner = owner;
        running->counter = counter;
        const auto tick = [](gpointer data) -> gboolean {
            const std::shared_ptr<Timer> self =
                *static_cast<std::shared_ptr<Timer>*>(vc::tsan::acquire(data));
            std::lock_guard guard(self->lock);
            if (!self->queue) return G_SOURCE_REMOVE;
            self->queue->postLatest(self->owner, rateTopic, [counter = self->counter] { counter->report(); });
            return G_SOURCE_CONTINUE;
        };
        timer.reset(g_timeout_source_new(reportMs));
        g_source_set_callback(timer.get(), tick, vc::tsan::release(new std::shared_ptr<Timer>(running)),
                              destroyData<std::shared_ptr<Timer>>);
        g_source_attach(timer.get(), SdkThread::context());
    }

    void stopTimer()
    {
        if (!timer) return;
        {
            std::lock_guard guard(running->lock);
            running->queue = nullptr;
        }
        g_source_destroy(timer.get());
        timer.reset();
        running.reset();
    }

    bool isWanted() const
    {
        std::lock_guard guard(counter->lock);
        return counter->info.mEnabled;
    }
};

FPSMonitor::FPSMonitor(CallbackQueue& queue, CallbackQueue::Owner owner) : mState(new State{queue, owner}) {}

FPSMonitor::~FPSMonitor()
{
    setCallback({}, -1);
    detach();
}

void FPSMonitor::setCallback(const QvxFeature<Source::QvxSourceFPS>& info, int sourceId)
{
    {
        std::lock_guard guard(mState->counter->lock);
        mState->counter->info = info;
        mState->counter->sourceId = sourceId;
    }
    if (info.mEnabled && mState->pad)
        mState->startTimer();
    else if (!info.mEnabled)
        mState->stopTimer();
}

void FPSMonitor::attach(GstPad* pad)
{
    detach();
    {
        std::lock_guard guard(mState->counter->lock);
        mState->counter->rate = 0;
        mState->counter->count = 0;
        mState->counter->since = Clock::now();
    }
    mState->pad = vc::addRef(pad);
    mState->probe =
        addProbe(pad, GST_PAD_PROBE_TYPE_BUFFER, [counter = mState->counter](GstPad*, GstPadProbeInfo*) {
            counter->countBuffer();
            return GST_PAD_PROBE_OK;
        });
    if (mState->isWanted()) mState->startTimer();
}

void FPSMonitor::detach()
{
    mState->stopTimer();
    if (!mState->pad) return;
    gst_pad_remove_probe(mState->pad.get(), mState->probe);
    mState->pad.reset();
}

bool FPSMonitor::isAttached() const
{
    return mState->pad != nullptr;
}

} // namespace QVXSDK::DataFlow
