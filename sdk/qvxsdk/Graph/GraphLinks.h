// What the graphs of a process know of each other. Each of these takes one short lock of its own and calls
// nothing while it holds it, so they may be used with or without any graph's lock.
#pragma once
#include <string>

namespace QVXSDK::Graph {

class GraphImpl;
class QvxGraph;

namespace GraphLinks {

void addGraph(const QvxGraph* graph, GraphImpl* impl);
void removeGraph(const QvxGraph* graph);

// A graph that shows another takes that one's lock while it holds its own. So nobody may show, directly or
// through others, a graph that shows him: two threads would wait for each other. False, and nothing noted,
// when it would come to that.
bool addReader(GraphImpl* reader, GraphImpl* shown);
void removeReader(GraphImpl* reader, GraphImpl* shown);

// Audio capture sources whose device must not be opened a second time.
void addNotToUseAudioSource(const std::string& deviceId, GraphImpl* graph, int sourceId);
void removeNotToUseAudioSource(GraphImpl* graph, int sourceId);

void forget(GraphImpl* graph); // all that is known of it

} // namespace GraphLinks
} // namespace QVXSDK::Graph
