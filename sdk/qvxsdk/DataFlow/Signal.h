// A thread-safe list of listeners. Copies share the list, so either side may be destroyed first.
//
// Listeners run under the list's lock: destroying a Connection waits for a running call, and a listener must
// not connect to or disconnect from its own signal.
#pragma once
#include <functional>
#include <list>
#include <memory>
#include <mutex>

namespace QVXSDK::DataFlow {

using Connection = std::shared_ptr<void>;

template <class... Arguments>
class Signal {
public:
    using Listener = std::function<void(Arguments...)>;

    [[nodiscard]] Connection connect(Listener listener) const
    {
        const std::lock_guard lock(mState->lock);
        const auto entry = mState->listeners.insert(mState->listeners.end(), std::move(listener));
        return Connection(mState.get(), [state = mState, entry](void*) {
            const std::lock_guard lock(state->lock);
            state->listeners.erase(entry);
        });
    }

    void notify(Arguments... arguments) const
    {
        const std::lock_guard lock(mState->lock);
        for (const Listener& listener : mState->listeners) listener(arguments...);
    }

private:
    struct State {
        std::mutex lock;
        std::list<Listener> listeners;
    };
    std::shared_ptr<State> mState = std::make_shared<State>();
};

} // namespace QVXSDK::DataFlow
