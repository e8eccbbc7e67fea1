// The encoders, the recording and the streams of one media graph. Each CGraphManager holds one.
//
//     outputs.attach(graph);                                  // after the SDK graph is created
//     outputs.startRecord(path, settings, [](const OutputResult& result) { … });
//     outputs.stopRecord([](bool complete) { … });
//     outputs.detach();                                       // before the SDK graph is destroyed
//
// It lives on the GUI thread. SDK calls run in order on a worker, so no operation but detach() waits.
// Every callback is called exactly once, later, on the GUI thread, unless this object is destroyed first.
#pragma once
#include "Doldraven/Manager/Output/OutputResult.h"
#include "Doldraven/Manager/Output/StreamTargetInfo.h"
#include <QList>
#include <QObject>
#include <functional>
#include <memory>

namespace QVXSDK::Graph {
class QvxGraph;
}
struct RecordSettings;
struct StreamSettings;

class GraphOutputs : public QObject {
    Q_OBJECT

public:
    using Started = std::function<void(const OutputResult&)>;
    using Done = std::function<void(bool ok)>;

    explicit GraphOutputs(QObject* parent = nullptr);
    ~GraphOutputs() override;

    // The graph stays the caller's and must live until detach() returns.
    void attach(QVXSDK::Graph::QvxGraph* graph);
    // Ends what still runs and forgets every id. Immediate when idle; otherwise waits for the file.
    void detach();
    // Nothing runs, starts or stops.
    bool isIdle() const;

    void startRecord(const QString& path, const RecordSettings& settings, Started started);
    void pauseRecord(Done done);
    void resumeRecord(Done done);
    // The file is complete when `done` is called.
    void stopRecord(Done done);
    bool isRecording() const; // also while paused
    bool isRecordPausing() const;

    // Starts one encoder and one stream per target that has an address: all of them, or none.
    void startMultiStream(const QList<StreamTargetInfo>& targets, const StreamSettings& settings,
                          Started started);
    void stopMultiStream(Done done);
    bool isMultiStreaming() const;
    // The running targets in the order of their start. Status and rate are refreshed twice a second.
    QList<StreamTargetInfo> streamTargets() const;

signals:
    // The SDK ended the file early; it plays up to that point. The receiver calls stopRecord().
    void recordAborted(bool diskFull);
    // The disk is too slow: the recording goes on, with a gap.
    void recordLostData();
    // The file has reached the largest size that its file system allows.
    void recordContinuesIn(const QString& path);
    // An encoder has dropped frames for three seconds in a row.
    void emitEncoderFpsTooLow();

private:
    void checkOutputs();
    void reportLag();

    struct Parts;
    std::unique_ptr<Parts> m_parts;
};
