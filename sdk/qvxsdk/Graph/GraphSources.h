// The sources of one graph: their ids, controllers and overlays, and their life from addSource to
// removeSource. Each source is a pipeline of its own on the graph's clock; those added before the graph runs
// start with it.
//
// Operations require the graph's lock. Those that take it as an argument release it while a device opens or
// closes and while an image file is identified, which can take a second or more.
#pragma once
#include "qvxsdk/Graph/SourceLinks.h"
#include <condition_variable>
#include <map>
#include <mutex>
#include <qvxsdk/QvxResult.h>
#include <qvxsdk/Source/Controller/QvxSourceController.h>

namespace QVXSDK::Graph {

class GraphImpl;

class GraphSources {
public:
    using Lock = std::unique_lock<std::mutex>; // the graph's

    GraphSources(GraphImpl& graph, VideoStage& video, AudioStage& audio);

    // --- The graph's life cycle -------------------------------------------------------------------------
    QvxResult connectAll(); // once the main pipeline is playing
    QvxResult runAll();
    void disconnectAll();              // after a failed run; the sources stay registered
    void waitUntilSettled(Lock& lock); // until no device is opening or closing
    void release();                    // before the main pipeline is destroyed: forgets all sources

    // --- The host's operations --------------------------------------------------------------------------
    // `other` is the graph that the property names, or null.
    QvxResult add(Lock& lock, const Source::QvxSourceProperty& property, GraphImpl* other,
                  const Mixer::QvxVideoOverlayInfo* overlay, int& sourceId);
    QvxResult remove(Lock& lock, int sourceId);
    QvxResult getController(int sourceId, const Source::Controller::QvxSourceController*& controller);
    QvxResult getMediaInfo(int sourceId, QvxMediaInfo& info);
    QvxResult setOverlay(int sourceId, const Mixer::QvxVideoOverlayInfo& overlay);
    QvxResult getOverlay(int sourceId, Mixer::QvxVideoOverlayInfo& overlay);
    void setMaxLuminance(int nits);

    // --- Queries; null or empty if there is no such source ----------------------------------------------
    Source::BaseSource* find(int sourceId) const;
    Source::BaseSource* findFirst(Source::QvxSourceType type) const;
    // The one that is heard in a graph without an audio mixer.
    Source::BaseSource* findLastAudio() const;
    // The format of the single video source of a graph without a standing mixer.
    std::optional<SourceLinks::VideoFormat> getSingleVideoFormat() const;

private:
    struct Entry {
        std::unique_ptr<Source::BaseSource> source;
        std::unique_ptr<Source::Controller::QvxSourceController> controller;
        std::optional<Mixer::QvxVideoOverlayInfo> overlay; // with any video mixer
        GraphImpl* shownGraph = nullptr;                   // of a graph source; may no longer exist
        std::optional<SourceLinks::Feeds> feeds;           // of a graph source
        SourceLinks::Link link;
    };

    Entry* findEntry(const char* caller, int sourceId);
    Source::BaseSource* findVideoSource() const;
    bool isSourceValid(Source::QvxSourceType type) const;
    QvxResult createSource(Lock& lock, int sourceId, const Source::QvxSourceProperty& property,
                           GraphImpl* other, Entry& entry);
    QvxResult addShownGraph(Source::SourceArguments& arguments, GraphImpl* other);
    QvxResult connectSource(int sourceId, Entry& entry);
    QvxResult runSource(int sourceId, Entry& entry, Lock* released = nullptr);
    void disconnectSource(int sourceId, Entry& entry);
    void releaseSource(int sourceId, Entry& entry);
    QvxResult withoutLock(Lock& lock, const std::function<QvxResult()>& work);

    GraphImpl& mGraph;
    const QvxGraphFeature& mFeature;
    SourceLinks mLinks;
    int mNextSourceId = 0; // ids are never reused, not even after release
    std::map<int, Entry> mSources;
    int mUnsettled = 0; // sources that open or close without the lock and are not in mSources
    std::condition_variable mSettled;
};

} // namespace QVXSDK::Graph
