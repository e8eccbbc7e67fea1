// The one thread on which a graph calls its host back and rebuilds its sources: in order, one call at
// a time, with no lock of the SDK held. Whatever runs here may therefore use the graph like any host.
//
// Each call belongs to an owner (a source, a recording). To stop calls for good:
//
//     { std::lock_guard lock(graphLock); …; queue.cancel(owner); }   // nothing new begins
//     queue.finish(owner);                                           // the running one has ended
//
// finish() must not be called with a lock that a call may want; from inside a call it returns at once, so a
// callback can stop itself.
#pragma once
#include <condition_variable>
#include <deque>
#include <functional>
#include <memory>
#include <mutex>
#include <thread>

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
    ~CallbackQueue(); // as stop()
    CallbackQueue(const CallbackQueue&) = delete;

    void post(Owner owner, std::function<void()> call);
    // For reports of which only the newest counts: takes the place of a waiting one with the same topic.
    void postLatest(Owner owner, int topic, std::function<void()> call);

    // A call that is made on the caller's own thread, as long as the answer is held: finish() waits for it
    // too. For what is too much for the queue, like every picture.
    std::shared_ptr<void> enterCall(Owner owner);

    void cancel(Owner owner);
    void finish(Owner owner);
    // The same for all owners at once.
    void cancelAll();
    void finishAll();
    // Ends the thread after the running call. What waits is dropped, and what is posted later too. Not from
    // inside a call.
    void stop();
    bool isOwnThread() const;

private:
    struct Entry {
        Owner owner;
        int topic; // -1: never replaced
        std::function<void()> call;
    };
    struct Elsewhere; // calls on other threads; shared with them, so that they may end last
    void run();
    bool isInsideCall() const;

    const std::shared_ptr<Elsewhere> mElsewhere;
    mutable std::mutex mLock;
    std::condition_variable mChanged;
    std::deque<Entry> mWaiting;
    const Entry* mRunning = nullptr;
    bool mStop = false;
    std::thread mThread; // last: it starts when all else is there
};

} // namespace QVXSDK
