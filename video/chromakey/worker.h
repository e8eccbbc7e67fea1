// Runs a Keyer on a thread of its own. Frames that arrive while it is busy are not keyed.
#pragma once
#include "platform/tasks/queue.h"
#include "video/chromakey/keyer.h"
#include <atomic>
#include <mutex>

namespace vc::video {

class KeyWorker {
public:
    KeyWorker(int width, int height) : keyer_(width, height) {}

    // Submits the frame and overwrites it with the latest result. One caller at a time.
    void exchange(const Frame& frame, KeySetup setup);
    // These may be called from any thread. Without a result the frame is left alone, or made transparent if
    // unkeyed frames are hidden.
    void fetchResult(const Frame& into);
    void clearResult();
    void hideUnkeyed(bool hide) { hidesUnkeyed_ = hide; }

private:
    void keySubmitted(const KeySetup& setup);

    Keyer keyer_; // belongs to the worker while `busy_`, and otherwise to the caller of exchange
    std::atomic<bool> busy_ = false;
    std::atomic<bool> hidesUnkeyed_ = false;
    std::mutex resultMutex_; // held while the result is read, so that the worker cannot reuse its plane
    Texels result_;
    tasks::Queue thread_; // last: it stops first
};

} // namespace vc::video
