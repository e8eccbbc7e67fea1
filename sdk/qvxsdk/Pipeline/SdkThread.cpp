#include "qvxsdk/Pipeline/SdkThread.h"
#include <atomic>
#include <condition_variable>
#include <mutex>
#include <thread>
#include <utility>

namespace QVXSDK {
namespace {

// Never destroyed: a host that exits without uninit would end with an abort.
std::thread& thread = *new std::thread;
std::atomic<std::thread::id> threadId;

gboolean quit(gpointer loop)
{
    g_main_loop_quit(static_cast<GMainLoop*>(loop));
    return G_SOURCE_REMOVE;
}

GMainLoop* mainLoop()
{
    static GMainLoop* const loop = g_main_loop_new(SdkThread::context(), FALSE);
    return loop;
}

} // namespace

GMainContext* SdkThread::context()
{
    static GMainContext* const context = g_main_context_new();
    return context;
}

void SdkThread::start()
{
    if (thread.joinable()) return;
    GMainLoop* const loop = mainLoop();
    thread = std::thread([loop] {
        threadId = std::this_thread::get_id();
        // Make this the thread-default context, instead of the host's.
        g_main_context_push_thread_default(context());
        g_main_loop_run(loop);
        g_main_context_pop_thread_default(context());
        threadId = std::thread::id();
    });
}

// The loop is ended from within: a quit that comes before the loop runs would be lost.
void SdkThread::stop()
{
    if (!thread.joinable()) return;
    GSource* const source = g_idle_source_new();
    g_source_set_priority(source, G_PRIORITY_DEFAULT);
    g_source_set_callback(source, quit, mainLoop(), nullptr);
    g_source_attach(source, context());
    g_source_unref(source);
    thread.join();
}

bool SdkThread::isCurrent()
{
    return threadId == std::this_thread::get_id();
}

// Owned by its GSource. All access goes through its lock, which also shows the hand-over to ThreadSanitizer.
struct BusWatch::Record {
    std::recursive_mutex lock; // a handler may remove its own watch
    Handler handler;           // empty: removed
};

void BusWatch::add(GstBus* bus, Handler handler)
{
    remove();
    mRecord = new Record;
    {
        std::lock_guard guard(mRecord->lock);
        mRecord->handler = std::move(handler);
    }
    mSource = gst_bus_create_watch(bus);
    g_source_set_callback(mSource, G_SOURCE_FUNC(dispatch), mRecord, release);
    g_source_attach(mSource, SdkThread::context());
}

void BusWatch::remove()
{
    if (!mSource) return;
    GSource* const source = std::exchange(mSource, nullptr);
    {
        std::lock_guard guard(mRecord->lock);
        mRecord->handler = nullptr;
    }
    g_source_destroy(source);
    g_source_unref(source);
    mRecord = nullptr;
}

void BusWatch::waitForHandler()
{
    if (mRecord) std::lock_guard guard(mRecord->lock);
}

gboolean BusWatch::dispatch(GstBus*, GstMessage* message, gpointer data)
{
    auto* const record = static_cast<Record*>(data);
    std::lock_guard guard(record->lock);
    // Call a copy: the handler may remove the watch and thereby destroy itself.
    if (const Handler handler = record->handler) handler(message);
    return G_SOURCE_CONTINUE;
}

void BusWatch::release(gpointer record)
{
    auto* const last = static_cast<Record*>(record);
    {
        std::lock_guard guard(last->lock);
    }
    delete last;
}

} // namespace QVXSDK
