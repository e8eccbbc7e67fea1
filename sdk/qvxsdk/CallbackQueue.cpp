#include "qvxsdk/CallbackQueue.h"
#include <algorithm>
#include <iterator>
#include <list>

namespace QVXSDK {

struct CallbackQueue::Elsewhere {
    struct Call {
        Owner owner;
        std::thread::id thread;
    };
    std::mutex lock;
    std::condition_variable ended;
    std::list<Call> calls;

    template <class Matches>
    void finish(Matches matches)
    {
        std::unique_lock guard(lock);
        ended.wait(guard, [&] { return std::none_of(calls.begin(), calls.end(), matches); });
    }
};

CallbackQueue::CallbackQueue() : mElsewhere(std::make_shared<Elsewhere>()), mThread([this] { run(); }) {}

CallbackQueue::~CallbackQueue()
{
    stop();
}

void CallbackQueue::stop()
{
    std::deque<Entry> dropped; // what it holds goes without the lock
    {
        std::lock_guard lock(mLock);
        mStop = true;
        dropped.swap(mWaiting);
    }
    mChanged.notify_all();
    if (mThread.joinable()) mThread.join();
}

void CallbackQueue::post(Owner owner, std::function<void()> call)
{
    std::lock_guard lock(mLock);
    if (mStop) return;
    mWaiting.push_back({owner, -1, std::move(call)});
    mChanged.notify_all();
}

void CallbackQueue::postLatest(Owner owner, int topic, std::function<void()> call)
{
    std::lock_guard lock(mLock);
    if (mStop) return;
    const auto same = std::find_if(mWaiting.begin(), mWaiting.end(), [&](const Entry& entry) {
        return entry.owner == owner && entry.topic == topic;
    });
    if (same != mWaiting.end()) {
        same->call.swap(call); // the old one goes with the argument, without the lock
        return;
    }
    mWaiting.push_back({owner, topic, std::move(call)});
    mChanged.notify_all();
}

std::shared_ptr<void> CallbackQueue::enterCall(Owner owner)
{
    std::lock_guard guard(mElsewhere->lock);
    const auto call = mElsewhere->calls.insert(mElsewhere->calls.end(), {owner, std::this_thread::get_id()});
    return {&*call, [elsewhere = mElsewhere, call](void*) {
                std::lock_guard guard(elsewhere->lock);
                elsewhere->calls.erase(call);
                elsewhere->ended.notify_all();
            }};
}

void CallbackQueue::cancel(Owner owner)
{
    std::deque<Entry> dropped; // what it holds goes without the lock
    std::lock_guard lock(mLock);
    const auto first = std::stable_partition(mWaiting.begin(), mWaiting.end(),
                                             [&](const Entry& entry) { return !(entry.owner == owner); });
    std::move(first, mWaiting.end(), std::back_inserter(dropped));
    mWaiting.erase(first, mWaiting.end());
}

void CallbackQueue::finish(Owner owner)
{
    if (isInsideCall()) return;
    mElsewhere->finish([&](const auto& call) { return call.owner == owner; });
    std::unique_lock lock(mLock);
    mChanged.wait(lock, [&] { return !mRunning || !(mRunning->owner == owner); });
}

void CallbackQueue::cancelAll()
{
    std::deque<Entry> dropped;
    std::lock_guard lock(mLock);
    dropped.swap(mWaiting);
}

void CallbackQueue::finishAll()
{
    if (isInsideCall()) return;
    mElsewhere->finish([](const auto&) { return true; });
    std::unique_lock lock(mLock);
    mChanged.wait(lock, [&] { return !mRunning; });
}

bool CallbackQueue::isOwnThread() const
{
    return std::this_thread::get_id() == mThread.get_id();
}

bool CallbackQueue::isInsideCall() const
{
    if (isOwnThread()) return true;
    std::lock_guard guard(mElsewhere->lock);
    return std::any_of(mElsewhere->calls.begin(), mElsewhere->calls.end(),
                       [](const auto& call) { return call.thread == std::this_thread::get_id(); });
}

void CallbackQueue::run()
{
    std::unique_lock lock(mLock);
    for (;;) {
        mChanged.wait(lock, [this] { return mStop || !mWaiting.empty(); });
        if (mStop) return;
        Entry entry = std::move(mWaiting.front());
        mWaiting.pop_front();
        mRunning = &entry;
        lock.unlock();
        entry.call();
        entry.call = nullptr; // what it holds may need a lock to go
        lock.lock();
        mRunning = nullptr;
        mChanged.notify_all();
    }
}

} // namespace QVXSDK
