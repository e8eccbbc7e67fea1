// The thread on which a graph calls its host back: in order, one call at a time, with no lock of the SDK
// held. A callback may therefore use the graph like any other caller.
//
// Each call belongs to an owner (a source, a recording). To stop an owner's calls for good:
//
//     { std::lock_guard lock(graphLock); …; queue.cancel(owner); }   // no new call starts
//     queue.finish(owner);                                           // the running call has returned
//
// Never call finish() with a lock that a callback may need. From inside a callback it returns at once.
#pragma once
#include "platform/tasks/queue.h"
#include <functional>
#include <memory>

namespace QVXSDK {

class CallbackQueue {
public:
    enum Kind : int { SourceCall, RecordCall, MixerCall, Rebuild };
    struct Owner {
        Kind kind;
        int id;
        bool operator==(const Owner&) const = default;
    };

    CallbackQueue();

    void post(Owner owner, std::function<void()> call) { mQueue.post(groupOf(owner), std::move(call)); }
    // For reports of which only the newest matters: replaces a pending call with the same topic.
    void postLatest(Owner owner, int topic, std::function<void()> call)
    {
        mQueue.post(groupOf(owner), std::move(call), topic);
    }

    // Registers a callback that the caller makes on its own thread, such as one per frame. finish() waits
    // until the returned token is released.
    [[nodiscard]] std::shared_ptr<void> enterCall(Owner owner);

    void cancel(Owner owner) { mQueue.cancel(groupOf(owner)); }
    void finish(Owner owner);
    void cancelAll() { mQueue.cancel(); }
    void finishAll();
    // Joins the thread after the running call; pending and later calls are dropped.
    void stop() { mQueue.stop(); }
    bool isOwnThread() const { return mQueue.isCurrent(); }

private:
    struct DirectCalls; // shared with the tokens, which may outlive the queue
    static vc::tasks::Queue::Group groupOf(Owner owner)
    {
        return std::uint64_t(owner.kind) << 32 | std::uint32_t(owner.id);
    }
    bool isInsideCall() const;

    const std::shared_ptr<DirectCalls> mDirectCalls;
    vc::tasks::Queue mQueue;
};

} // namespace QVXSDK
