#include "qvxsdk/Graph/GraphLinks.h"
#include "qvxsdk/Graph/GraphImpl.h"
#include <algorithm>
#include <mutex>
#include <vector>

namespace QVXSDK::Graph {
namespace {

struct LiveGraph {
    const QvxGraph* graph;
    GraphImpl* impl;
};
struct Reading {
    GraphImpl* reader;
    GraphImpl* shown;
};
struct NotToUse {
    std::string deviceId;
    GraphImpl* graph;
    int sourceId;
};

struct Registry {
    std::mutex lock;
    std::vector<LiveGraph> graphs;
    std::vector<Reading> readings; // one for each source
    std::vector<NotToUse> notToUse;
};

Registry& registry()
{
    static Registry registry;
    return registry;
}

// The readings contain no cycle, so the recursion ends.
bool shows(const std::vector<Reading>& readings, const GraphImpl* reader, const GraphImpl* shown)
{
    return reader == shown || std::any_of(readings.begin(), readings.end(), [&](const Reading& reading) {
               return reading.reader == reader && shows(readings, reading.shown, shown);
           });
}

} // namespace

void GraphLinks::addGraph(const QvxGraph* graph, GraphImpl* impl)
{
    std::lock_guard lock(registry().lock);
    registry().graphs.push_back({graph, impl});
}

void GraphLinks::removeGraph(const QvxGraph* graph)
{
    std::lock_guard lock(registry().lock);
    std::erase_if(registry().graphs, [&](const LiveGraph& live) { return live.graph == graph; });
}

bool GraphLinks::addReader(GraphImpl* reader, GraphImpl* shown)
{
    std::lock_guard lock(registry().lock);
    if (shows(registry().readings, shown, reader)) return false;
    registry().readings.push_back({reader, shown});
    return true;
}

void GraphLinks::removeReader(GraphImpl* reader, GraphImpl* shown)
{
    std::lock_guard lock(registry().lock);
    auto& readings = registry().readings;
    const auto found = std::find_if(readings.begin(), readings.end(), [&](const Reading& reading) {
        return reading.reader == reader && reading.shown == shown;
    });
    if (found != readings.end()) readings.erase(found);
}

void GraphLinks::addNotToUseAudioSource(const std::string& deviceId, GraphImpl* graph, int sourceId)
{
    std::lock_guard lock(registry().lock);
    registry().notToUse.push_back({deviceId, graph, sourceId});
}

void GraphLinks::removeNotToUseAudioSource(GraphImpl* graph, int sourceId)
{
    std::lock_guard lock(registry().lock);
    std::erase_if(registry().notToUse,
                  [&](const NotToUse& entry) { return entry.graph == graph && entry.sourceId == sourceId; });
}

void GraphLinks::forget(GraphImpl* graph)
{
    std::lock_guard lock(registry().lock);
    std::erase_if(registry().notToUse, [&](const NotToUse& entry) { return entry.graph == graph; });
    std::erase_if(registry().readings,
                  [&](const Reading& reading) { return reading.reader == graph || reading.shown == graph; });
}

GraphImpl* GraphImpl::of(const QvxGraph* graph)
{
    std::lock_guard lock(registry().lock);
    for (const LiveGraph& live : registry().graphs)
        if (live.graph == graph) return live.impl;
    return nullptr;
}

GraphAccess* GraphAccess::of(const QvxGraph* graph)
{
    return GraphImpl::of(graph);
}

bool GraphAccess::isGraphAlive(const QvxGraph* graph)
{
    return GraphImpl::of(graph);
}

bool GraphAccess::findNotToUseAudioSource(const std::string& deviceId, const UseSource& use)
{
    std::lock_guard lock(registry().lock);
    const auto& known = registry().notToUse;
    const auto found = std::ranges::find(known, deviceId, &NotToUse::deviceId);
    if (found == known.end()) return false;
    use(found->graph->getReferences(), found->sourceId);
    return true;
}

} // namespace QVXSDK::Graph
