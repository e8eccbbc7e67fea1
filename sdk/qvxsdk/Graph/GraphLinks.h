// The process-wide registry of graphs and their relations. Each function takes one short lock, under which it
// waits for no graph's lock, so it may be used with or without one.
#pragma once
#include <string>

namespace QVXSDK::Graph {

class GraphImpl;
class QvxGraph;

namespace GraphLinks {

void addGraph(const QvxGraph* graph, GraphImpl* impl);
void removeGraph(const QvxGraph* graph);

// Records that `reader` shows `shown`. Returns false, and records nothing, if that would form a cycle: media
// would feed back, and demand, which travels upstream under locks, would deadlock.
bool addReader(GraphImpl* reader, GraphImpl* shown);
void removeReader(GraphImpl* reader, GraphImpl* shown);

// Audio capture sources whose device must not be opened a second time.
void addNotToUseAudioSource(const std::string& deviceId, GraphImpl* graph, int sourceId);
void removeNotToUseAudioSource(GraphImpl* graph, int sourceId);

void forget(GraphImpl* graph); // removes all its entries

} // namespace GraphLinks
} // namespace QVXSDK::Graph
