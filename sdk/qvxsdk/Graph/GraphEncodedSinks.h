// The recordings and streams of one graph, and the encoders that they share. An encoder runs from its first
// running output to its last. Outputs added before the graph runs start with it.
//
// Operations require the graph's lock unless they say otherwise, and only read the graph. Record callbacks go
// through the graph's callback queue.
#pragma once
#include "platform/tasks/queue.h"
#include "qvxsdk/Graph/SharedEncoders.h"
#include <functional>
#include <future>
#include <mutex>
#include <qvxsdk/Graph/QvxGraph.h>
#include <qvxsdk/QvxResult.h>

namespace QVXSDK {
class CallbackQueue;
}
namespace QVXSDK::Sink {
class EncodedSink;
}

namespace QVXSDK::Graph {

class GraphEncodedSinks {
public:
    // `nextSinkId` is shared with the graph's other sinks, so that no id has two meanings.
    GraphEncodedSinks(const GraphImpl& graph, std::mutex& graphLock, CallbackQueue& callbacks,
                      int& nextSinkId);
    ~GraphEncodedSinks();

    // --- The graph's life cycle -------------------------------------------------------------------------
    QvxResult start();                // once the main pipeline is playing
    void link() { mEncoders.link(); } // after the graph has created new tees
    void stop();                      // completes the files; the outputs stay registered
    void release();                   // after the main pipeline is destroyed: forgets all ids

    // --- Encoders ---------------------------------------------------------------------------------------
    QvxResult createEncoder(const Encoder::QvxEncoderParam& param, int& encoderId);
    QvxResult setAdvancedVideoEncoderParam(int encoderId, const Encoder::QvxAdvancedVideoEncoderParam& param);
    QvxResult destroyEncoder(int encoderId);
    QvxResult getEncoderStats(int encoderId, Encoder::QvxEncoderStats& stats) const;

    // --- Recordings and streams -------------------------------------------------------------------------
    QvxResult addRecord(const Sink::QvxRecordParam& param, int encoderId, int& recordId);
    QvxResult pauseRecord(int recordId, bool pause);
    QvxResult getRecordState(int recordId, bool& paused) const;
    QvxResult getRecordPath(int recordId, QvxWString& path) const;
    QvxResult setRecordCallback(int recordId, QvxGraph::RecordCallback callback, void* user);
    QvxResult addStream(const Sink::QvxStreamParam& param, const Sink::QvxRecordParam* backup, int encoderId,
                        int& streamId);
    QvxResult getStreamStatus(int streamId, Sink::QvxStreamStatus& status) const;
    // Called without the lock: these take it for the tables, but not while a file is being completed.
    QvxResult removeRecord(int recordId);
    QvxResult removeStream(int streamId);

private:
    class RecordListener;
    using SinkPtr = std::shared_ptr<Sink::EncodedSink>;

    struct Output {
        int encoderId = -1;
        std::function<SinkPtr(bool video, bool audio)> createSink;
        SinkPtr sink;                             // exists while the graph runs
        std::shared_ptr<RecordListener> listener; // recordings only
        std::string path;                         // recordings only; UTF-8
        int backupId = -1;                        // streams only: the recording that backs it up
    };
    // A recording that the graph no longer knows, so that it can finish without the lock.
    struct EndingRecord {
        std::shared_ptr<RecordListener> listener;
        SinkPtr sink; // null if it was not running
        SharedEncoders::EncoderPtr encoder;
    };

    // These three log an unknown id as a warning of `caller` and return null.
    SharedEncoders::EncoderPtr findEncoder(const char* caller, int encoderId) const;
    const Output* findRecord(const char* caller, int recordId) const;
    const Output* findStream(const char* caller, int streamId) const;
    bool isEncoderRunning(int encoderId) const; // for any output
    QvxResult checkRecord(const Sink::QvxRecordParam& param, int encoderId) const;
    QvxResult checkStream(const Sink::QvxStreamParam& param, int encoderId) const;

    QvxResult add(Output output, int& sinkId);
    QvxResult startOutput(Output& output);
    void stopStream(Output& stream);
    EndingRecord endRecord(Output& record, GstClockTime moment);
    void finishRecord(EndingRecord ending);
    void finishAndRemoveRecord(int recordId, std::unique_lock<std::mutex> lock);
    void dispose(SinkPtr sink, SharedEncoders::EncoderPtr encoder);

    const GraphImpl& mGraph;
    std::mutex& mGraphLock;
    CallbackQueue& mCallbacks;
    int& mNextSinkId;
    SharedEncoders mEncoders;
    std::map<int, Output> mOutputs;
    std::map<int, std::shared_future<void>> mEndingRecords; // removed, but not complete yet
    vc::tasks::Queue mDisposal; // closes connections and destroys encoders; never takes the graph's lock
};

} // namespace QVXSDK::Graph
