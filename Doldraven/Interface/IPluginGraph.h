// A plug-in's access to the SDK graph of the source that it edits.
#pragma once
#include <functional>
#include <memory>
#include <mutex>

namespace QVXSDK::Graph {
class QvxGraph;
}

class IPluginGraph {
public:
    using QvxGraph = QVXSDK::Graph::QvxGraph;

    // For fast calls on the graph itself.
    virtual QvxGraph& api() = 0;
    // Runs a job on the graph's worker, after those that were posted before. Sources are removed there too,
    // so a source's controller stays valid during a job.
    virtual void post(std::function<void(QvxGraph&)> job) = 0;
    // Hold it from reading a source's processors until they are written back. The GUI thread changes the
    // volume while the worker changes effects, and the SDK writes all processors at once, so one would undo
    // the other.
    std::mutex& processorMutex() { return m_processorMutex; }

protected:
    ~IPluginGraph() = default;

private:
    std::mutex m_processorMutex;
};

// Expires with the graph. The application rebuilds its graphs at any time, so lock it for one use only.
using PluginGraph = std::weak_ptr<IPluginGraph>;
