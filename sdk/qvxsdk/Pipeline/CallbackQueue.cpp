#include "qvxsdk/Pipeline/CallbackQueue.h"
#include <algorithm>
#include <condition_variable>
#include <list>
#include <mutex>

namespace QVXSDK {

struct CallbackQueue::DirectCalls {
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

CallbackQueue::CallbackQueue() : mDirectCalls(std::make_shared<DirectCalls>()) {}

std::shared_ptr<void> CallbackQueue::enterCall(Owner owner)
{
    std::lock_guard guard(mDirectCalls->lock);
    const auto call =
        mDirectCalls->calls.insert(mDirectCalls->calls.end(), {owner, std::this_thread::get_id()});
    return {&*call, [direct = mDirectCalls, call](void*) {
                std::lock_guard guard(direct->lock);
                direct->calls.erase(call);
                direct->ended.notify_all();
            }};
}

void CallbackQueue::finish(Owner owner)
{
    if (isInsideCall()) return;
    mDirectCalls->finish([&](const auto& call) { return call.owner == owner; });
    mQueue.waitForRunning(groupOf(owner));
}

void CallbackQueue::finishAll()
{
    if (isInsideCall()) return;
    mDirectCalls->finish([](const auto&) { return true; });
    mQueue.waitForRunning();
}

bool CallbackQueue::isInsideCall() const
{
    if (isOwnThread()) return true;
    std::lock_guard guard(mDirectCalls->lock);
    return std::any_of(mDirectCalls->calls.begin(), mDirectCalls->calls.end(),
                       [](const auto& call) { return call.thread == std::this_thread::get_id(); });
}

} // namespace QVXSDK
