#include "qvxsdk/Graph/SourceReferences.h"
#include "qvxsdk/Source/BaseSource.h"

namespace QVXSDK::Graph {

using Source::BaseSource;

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

void SourceReferences::release(int sourceId, const void* reference)
{
    post(sourceId, [reference](BaseSource& source) { source.removeReference(reference); });
}

void SourceReferences::post(int sourceId, Task task)
{
    mGraph.getCallbacks().post({CallbackQueue::Rebuild, sourceId}, [this, sourceId, task = std::move(task)] {
        const std::lock_guard lock(mGraph.getGraphLock());
        if (BaseSource* const source = mGraph.findSource(sourceId)) task(*source);
    });
}

} // namespace QVXSDK::Graph
