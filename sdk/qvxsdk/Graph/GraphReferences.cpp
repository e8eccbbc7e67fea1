// Capture sources of this graph that sources elsewhere use too. Graph A may refer to a camera of graph B
// while B refers to one of A, so whoever asks must not wait for this graph's lock: he may hold his own. What
// there is to know lies in a table with a short lock; what there is to do is done by the graph's own thread
// soon after.
#include "qvxsdk/Graph/GraphImpl.h"
#include "qvxsdk/Log/Logger.h"

namespace QVXSDK::Graph {

// Stands between a source and whoever takes its samples: once closed, no sample gets through, although the
// source stops sending only later.
class ReferenceGate {
public:
    ReferenceGate(SampleCallback callback, void* user) : mCallback(callback), mUser(user) {}

    void close() // waits for a sample on its way
    {
        std::lock_guard lock(mLock);
        mCallback = nullptr;
    }

    static void pass(GstSample* sample, void* gate)
    {
        auto* const self = static_cast<ReferenceGate*>(gate);
        std::lock_guard lock(self->mLock);
        if (self->mCallback) self->mCallback(sample, self->mUser);
    }

private:
    std::mutex mLock;
    SampleCallback mCallback;
    void* const mUser;
};

void GraphImpl::publishSource(int sourceId, const Source::BaseSource& source)
{
    GstCaps* const caps = source.getReferenceCaps();
    std::lock_guard lock(mReferencesLock);
    mReferables[sourceId] = {source.getSourceType(), caps};
}

void GraphImpl::withdrawSource(int sourceId)
{
    std::lock_guard lock(mReferencesLock);
    const auto found = mReferables.find(sourceId);
    if (found == mReferables.end()) return;
    if (found->second.caps) gst_caps_unref(found->second.caps);
    mReferables.erase(found);
}

// `caps` becomes a new reference, or null.
bool GraphImpl::findReferable(int sourceId, Source::QvxSourceType& type, GstCaps*& caps) const
{
    std::lock_guard lock(mReferencesLock);
    const auto found = mReferables.find(sourceId);
    if (found == mReferables.end()) return false;
    type = found->second.type;
    caps = found->second.caps ? gst_caps_ref(found->second.caps) : nullptr;
    return true;
}

void GraphImpl::withSource(int sourceId, std::function<void(Source::BaseSource&)> work)
{
    mCallbacks.post({CallbackQueue::Rebuild, sourceId}, [this, sourceId, work = std::move(work)] {
        std::lock_guard lock(mLock);
        if (Source::BaseSource* const source = findSource(sourceId)) work(*source);
    });
}

// The source may still call the gate until `release` has run, or until it ends.
void GraphImpl::closeGate(int sourceId, const void* reference,
                          std::function<void(Source::BaseSource&)> release)
{
    std::shared_ptr<ReferenceGate> gate;
    {
        std::lock_guard lock(mReferencesLock);
        const auto found = mGates.find({sourceId, reference});
        if (found != mGates.end()) {
            gate = found->second;
            mClosedGates.push_back(gate);
            mGates.erase(found);
        }
    }
    if (gate) gate->close();
    withSource(sourceId, std::move(release));
    mCallbacks.post({CallbackQueue::Rebuild, sourceId}, [this, gate = gate.get()] {
        std::lock_guard lock(mReferencesLock);
        std::erase_if(mClosedGates, [&](const auto& closed) { return closed.get() == gate; });
    });
}

void GraphImpl::addReferenceProxy(int sourceId, const void* reference, GstElement* proxysrc)
{
    const std::shared_ptr<GstElement> target(GST_ELEMENT(gst_object_ref(proxysrc)), gst_object_unref);
    withSource(sourceId, [reference, target](Source::BaseSource& source) {
        source.addReferenceProxyBranch(reference, target.get());
    });
}

void GraphImpl::addReferenceSampleCallback(int sourceId, const void* reference, SampleCallback callback,
                                           void* user)
{
    const auto gate = addGate(sourceId, reference, callback, user);
    if (!gate) return;
    withSource(sourceId, [reference, gate = gate.get()](Source::BaseSource& source) {
        source.addReferenceSampleCallback(reference, ReferenceGate::pass, gate);
    });
}

void GraphImpl::releaseReferenceSource(int sourceId, const void* reference)
{
    closeGate(sourceId, reference,
              [reference](Source::BaseSource& source) { source.removeReference(reference); });
}

void GraphImpl::attachSourceAppSink(int sourceId, SampleCallback callback, void* user)
{
    const auto gate = addGate(sourceId, nullptr, callback, user);
    if (!gate) return; // somebody has it already
    withSource(sourceId, [gate = gate.get()](Source::BaseSource& source) {
        source.addAppSinkBranch(ReferenceGate::pass, gate);
    });
}

void GraphImpl::releaseSourceAppSink(int sourceId)
{
    closeGate(sourceId, nullptr, [](Source::BaseSource& source) { source.removeAppSinkBranch(); });
}

// Null when the reference has one.
std::shared_ptr<ReferenceGate> GraphImpl::addGate(int sourceId, const void* reference,
                                                  SampleCallback callback, void* user)
{
    auto gate = std::make_shared<ReferenceGate>(callback, user);
    std::lock_guard lock(mReferencesLock);
    return mGates.emplace(std::pair(sourceId, reference), gate).second ? gate : nullptr;
}

} // namespace QVXSDK::Graph
