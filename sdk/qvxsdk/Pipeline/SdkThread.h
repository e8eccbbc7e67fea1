// The thread that dispatches the SDK's bus messages. It runs a GLib main loop on a private context, because
// the default context belongs to the host, whose Qt event loop runs it on the GUI thread.
#pragma once
#include <functional>
#include <gst/gst.h>

namespace QVXSDK {

class SdkThread {
public:
    static void start(); // throws std::system_error when the system has no thread left
    static void stop();  // joins the thread; not from the thread itself
    static bool isCurrent();
    // For GLib sources that belong on the SDK thread; valid for the life of the process.
    static GMainContext* context();
};

// Calls `handler` on the SDK thread for every message of a bus, one at a time.
// After remove() (and after the destructor) no handler runs any more: it waits for one that does,
// unless it is called from within that handler. So never call it with a lock held that the handler
// takes.
class BusWatch {
public:
    using Handler = std::function<void(GstMessage*)>;

    BusWatch() = default;
    BusWatch(const BusWatch&) = delete;
    BusWatch& operator=(const BusWatch&) = delete;
    ~BusWatch() { remove(); }

    void add(GstBus* bus, Handler handler);
    void remove();
    void waitForHandler(); // returns when the message that is being handled, if any, is done

private:
    struct Record;
    static gboolean dispatch(GstBus* bus, GstMessage* message, gpointer record);
    static void release(gpointer record);

    GSource* mSource = nullptr;
    Record* mRecord = nullptr; // belongs to mSource
};

} // namespace QVXSDK
