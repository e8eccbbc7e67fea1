// The encoders of one graph, and the branches that feed them from its tees:
//
//     video tee -> VideoTeeGraph (converts once) -> one proxysink per running encoder
//     audio tee ---------------------------------> one proxysink per running encoder
//
// Used with the graph's lock held.
#pragma once
#include <gst/gst.h>
#include <map>
#include <memory>
#include <qvxsdk/Encoder/QvxEncoderParam.h>
#include <qvxsdk/QvxResult.h>
#include <string>

namespace QVXSDK::Encoder {
class EncoderGraph;
}

namespace QVXSDK::Graph {

class GraphImpl;
class VideoTeeGraph;

class SharedEncoders {
public:
    using EncoderPtr = std::shared_ptr<Encoder::EncoderGraph>;

    explicit SharedEncoders(const GraphImpl& graph);
    ~SharedEncoders();

    QvxResult create(const Encoder::QvxEncoderParam& param, int& encoderId);
    EncoderPtr find(int encoderId) const; // null for an unknown id
    void erase(int encoderId) { mEntries.erase(encoderId); }
    void clear() { mEntries.clear(); }

    // Runs the encoder unless it is running; a failed one is replaced. It gets no data before link().
    QvxResult start(int encoderId);
    // Links whatever is not linked to the graph's tees yet.
    void link();
    // Sends EOS to the encoder and returns it, so that it can drain. An idle one takes over its id.
    EncoderPtr stop(int encoderId);

private:
    struct Entry {
        EncoderPtr encoder;
        GstElement* videoFeed = nullptr; // proxysinks, while the encoder runs
        GstElement* audioFeed = nullptr;
    };
    QvxResult run(Entry& entry);
    QvxResult startVideoTeeGraph(const std::string& format);

    const GraphImpl& mGraph;
    int mNextId = 0; // ids are never reused
    std::map<int, Entry> mEntries;
    std::unique_ptr<VideoTeeGraph> mVideoTeeGraph; // exists while a video encoder runs
    GstElement* mVideoTeeGraphFeed = nullptr;      // a proxysink in the main pipeline
};

} // namespace QVXSDK::Graph
