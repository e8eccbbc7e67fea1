#include "qvxsdk/Graph/SourceReferences.h"
#include "qvxsdk/Source/BaseSource.h"
#include <ranges>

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

std::optional<SourceReferences::Description> SourceReferences::findNewestAudio() const
{
    const std::lock_guard lock(mLock);
    for (const auto& [id, source] : mPublished | std::views::reverse)
        if (source.type == Source::SOURCE_TYPE_AUDIO || source.type == Source::SOURCE_TYPE_DESKTOP_AUDIO)
            return Description{source.type, vc::addRef(source.caps.get())};
    return std::nullopt;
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
