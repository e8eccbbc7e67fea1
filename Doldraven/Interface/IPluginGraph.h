// A plug-in's access to the SDK graph of the source that it edits.
#pragma once
#include <QString>
#include <functional>
#include <memory>

namespace QVXSDK::Graph {
class QvxGraph;
}

class IPluginGraph {
public:
    using QvxGraph = QVXSDK::Graph::QvxGraph;

    // For fast calls on the graph itself.
    virtual QvxGraph& api() = 0;
    // Runs a job on the graph's worker, after those that were posted before. Sources are removed there too,
    // so a source's controller stays valid during a job, and a read-modify-write cannot lose an update.
    virtual void post(std::function<void(QvxGraph&)> job) = 0;

protected:
    ~IPluginGraph() = default;
};

// Expires with the graph. The application rebuilds its graphs at any time, so lock it for one use only.
using PluginGraph = std::weak_ptr<IPluginGraph>;

// A source of a graph, and where the values of its effects are stored. A plain value.
struct PluginSource {
    PluginGraph graph;
    int sourceId = -1;
    QString deviceId;
    QString devicePath;
    QString root, sub; // see IPluginInterface::initSettingControllerPath()
};
