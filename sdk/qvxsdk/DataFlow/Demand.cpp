#include "qvxsdk/DataFlow/Demand.h"
#include "qvxsdk/DataFlow/Probe.h"
#include <atomic>

namespace QVXSDK::DataFlow {

struct Demand::State {
    std::mutex lock;
    int claims[Full + 1] = {}; // by level
    std::atomic<Level> level = Idle;
    Signal<Level> changed;
};

Demand::Claim::Claim(const Demand& demand, Level level) : mState(demand.mState)
{
    set(level);
}

void Demand::Claim::set(Level level)
{
    const std::lock_guard lock(mState->lock);
    if (mLevel != Idle) --mState->claims[mLevel];
    mLevel = level;
    if (mLevel != Idle) ++mState->claims[mLevel];
    const Level highest = mState->claims[Full] ? Full : mState->claims[Thumbnail] ? Thumbnail : Idle;
    if (mState->level.exchange(highest) != highest) mState->changed.notify(highest);
}

Demand::Demand() : mState(std::make_shared<State>()) {}

Demand::Level Demand::getLevel() const
{
    return mState->level;
}

Connection Demand::observe(std::function<void(Level)> observer) const
{
    const std::lock_guard lock(mState->lock);
    observer(mState->level);
    return mState->changed.connect(std::move(observer));
}

void Demand::requestFrame() const
{
    const std::lock_guard lock(mState->lock);
    mState->changed.notify(mState->level);
}

void Demand::claimForBranchesOf(GstElement* tee) const
{
    static constexpr char key[] = "qvx-demand-claim";
    connectSignal<GstPad*>(tee, "pad-added", [demand = *this](GstPad* pad) {
        // A claim releases a held frame at once. Before the link, the branch would miss it or its events.
        g_object_set_data_full(G_OBJECT(pad), key, vc::tsan::release(new Claim(demand, Idle)),
                               destroyData<Claim>);
        const auto onLinked = +[](GstPad* pad, GstPad*, gpointer) {
            if (gpointer const claim = g_object_get_data(G_OBJECT(pad), key))
                vc::tsan::Acquired<Claim>(claim)->set(Full);
        };
        g_signal_connect(pad, "linked", G_CALLBACK(onLinked), nullptr);
    });
    connectSignal<GstPad*>(tee, "pad-removed",
                           [](GstPad* pad) { g_object_set_data(G_OBJECT(pad), key, nullptr); });
}

} // namespace QVXSDK::DataFlow
