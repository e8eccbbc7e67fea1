#include "qvxsdk/Graph/SourceReferences.h"
#include "qvxsdk/Source/BaseSource.h"

namespace QVXSDK::Graph {

using Source::BaseSource;

// Forwards a source's samples until it is closed; the source itself stops sending only later.
class SourceReferences::Gate {
public:
    Gate(SampleCallback callback, void* user) : mCallback(callback), mUser(user) {}

    // Waits for a running callback.
    void close()
    {
        const std::lock_guard lock(mLock);
        mCallback = nullptr;
    }

    static void forward(GstSample* sample, void* gate)
    {
        auto* const self = static_cast<Gate*>(gate);
        const std::lock_guard lock(self->mLock);
        if (self->mCallback) self->mCallback(sample, self->mUser);
    }

private:
    std::mutex mLock;
    SampleCallback mCallback;
    void* const mUser;
};

void SourceReferences::publish(int sourceId, const BaseSource& source)
{
    Description description{source.getSourceType(), GstPtr<GstCaps>(source.getReferenceCaps())};
    const std::lock_guard lock(mLock);
    mPublished[sourceId] = std::move(description);
}

void SourceReferences::withdraw(int sourceId)
{
    const std::lock_guard lock(mLock);
    mPublished.erase(sourceId);
}

std::optional<SourceReferences::Description> SourceReferences::find(int sourceId) const
{
    const std::lock_guard lock(mLock);
    const auto found = mPublished.find(sourceId);
    if (found == mPublished.end()) return std::nullopt;
    return Description{found->second.type, vc::addRef(found->second.caps.get())};
}

void SourceReferences::addProxy(int sourceId, const void* reference, GstElement* proxysrc)
{
    post(sourceId, [reference, target = std::shared_ptr<GstElement>(vc::addRef(proxysrc))](
                       BaseSource& source) { source.addReferenceProxyBranch(reference, target.get()); });
}

void SourceReferences::addSampleCallback(int sourceId, const void* reference, SampleCallback callback,
                                         void* user)
{
    if (Gate* const gate = addGate(sourceId, reference, callback, user))
        post(sourceId,
             [=](BaseSource& source) { source.addReferenceSampleCallback(reference, Gate::forward, gate); });
}

void SourceReferences::release(int sourceId, const void* reference)
{
    closeGate(sourceId, reference, [reference](BaseSource& source) { source.removeReference(reference); });
}

void SourceReferences::attachAppSink(int sourceId, SampleCallback callback, void* user)
{
    if (Gate* const gate = addGate(sourceId, nullptr, callback, user))
        post(sourceId, [gate](BaseSource& source) { source.addAppSinkBranch(Gate::forward, gate); });
}

void SourceReferences::releaseAppSink(int sourceId)
{
    closeGate(sourceId, nullptr, [](BaseSource& source) { source.removeAppSinkBranch(); });
}

void SourceReferences::post(int sourceId, Task task)
{
    mGraph.getCallbacks().post({CallbackQueue::Rebuild, sourceId}, [this, sourceId, task = std::move(task)] {
        const std::lock_guard lock(mGraph.getGraphLock());
        if (BaseSource* const source = mGraph.findSource(sourceId)) task(*source);
    });
}

// Returns null if the reference already has a gate.
SourceReferences::Gate* SourceReferences::addGate(int sourceId, const void* reference,
                                                  SampleCallback callback, void* user)
{
    const std::lock_guard lock(mLock);
    const auto [entry, added] =
        mGates.emplace(std::pair(sourceId, reference), std::make_shared<Gate>(callback, user));
    return added ? entry->second.get() : nullptr;
}

// The source may call the gate until `release` has run, or until it is destroyed.
void SourceReferences::closeGate(int sourceId, const void* reference, Task release)
{
    std::unique_lock lock(mLock);
    const auto entry = mGates.extract({sourceId, reference});
    const std::shared_ptr<Gate> gate = entry ? mClosedGates.emplace_back(entry.mapped()) : nullptr;
    lock.unlock();
    if (gate) gate->close();
    post(sourceId, std::move(release));
    if (!gate) return;
    mGraph.getCallbacks().post({CallbackQueue::Rebuild, sourceId}, [this, gate] {
        const std::lock_guard lock(mLock);
        std::erase(mClosedGates, gate);
    });
}

} // namespace QVXSDK::Graph
