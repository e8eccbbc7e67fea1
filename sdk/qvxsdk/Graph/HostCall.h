// The common steps of QvxGraph's operations: log the call, take the graph's lock, and log a failure.
#pragma once
#include "qvxsdk/Graph/GraphImpl.h"
#include "qvxsdk/Log/Logger.h"
#include <qvxsdk/QvxResult.h>

namespace QVXSDK::Graph {

inline constexpr char logTag[] = "QvxGraph";

// One call of the host, from "Enter" to "Leave".
class HostCall {
public:
    HostCall(const char* name, GraphImpl& graph) : mName(name), mGraph(graph)
    {
        QVX_LOG_AS(mName, DEBUG, "Enter");
    }
    ~HostCall() { QVX_LOG_AS(mName, DEBUG, "Leave"); }
    HostCall(const HostCall&) = delete;

    // Operations that release the lock for a while get it as their second argument.
    template <class Work>
    QvxResult locked(const char* task, Work work) const
    {
        GraphSources::Lock lock(mGraph.getGraphLock());
        QvxResult result = SUCCESS;
        if constexpr (std::is_invocable_v<Work, GraphImpl&, GraphSources::Lock&>)
            result = work(mGraph, lock);
        else
            result = work(mGraph);
        lock.unlock();
        return report(task, result);
    }

    // For operations that take the lock themselves.
    QvxResult report(const char* task, QvxResult result) const
    {
        if (result == MODULE_NOT_LOADED) QVX_LOG_AS(mName, WARNING, "Unloaded module");
        if (result != SUCCESS) QVX_LOG_AS(mName, ERROR, "Failed to %s. %d", task, result);
        return result;
    }

    // Waits until no callback of this owner is running.
    void finish(CallbackQueue::Kind kind, int id) const { mGraph.getCallbacks().finish({kind, id}); }

private:
    const char* const mName;
    GraphImpl& mGraph;
};

} // namespace QVXSDK::Graph
