// A recording of one camera, before its effects, into a file of its own:
//
//     the camera's tee ! proxysink -> RecordFeed -> EncoderGraph -> RecordSink
//
// start() and stop() block and need no graph lock; they may overlap, and wait for each other. The camera must
// call stop() before it destroys its pipeline. The file survives a crash like any other recording.
#pragma once
#include "qvxsdk/Encoder/EncoderGraph.h"
#include "qvxsdk/Sink/RecordSink.h"
#include "qvxsdk/Source/Video/RecordFeed.h"
#include <future>
#include <qvxsdk/QvxResult.h>
#include <qvxsdk/Source/QvxCaptureSourceProperty.h>

namespace QVXSDK::Source {

struct SourceRecordParam {
    Encoder::QvxEncoderParam encoder;
    const Encoder::QvxAdvancedVideoEncoderParam* advanced = nullptr; // read by the constructor only
    Sink::QvxRecordParam record;
    bool withAudio = false;
};

class SourceRecord {
public:
    // `tee` is an element of `camera`; `hdr` tells whether it carries HDR video.
    SourceRecord(Graph::GraphAccess& graph, const BasePipeline& camera,
                 const QvxVideoSourceProperty& property, GstElement* tee, bool hdr,
                 const SourceRecordParam& param);

    // A failure leaves nothing behind.
    QvxResult start();
    // Ends the recording. The file is completed without the camera, which may have to open again at once. The
    // result is OPERATION_FAILED when it ended early, has a gap because the disk was too slow, or could not
    // be completed.
    std::future<QvxResult> stop();

    bool isOver() const { return mOver; } // start() has failed or stop() has finished
    bool hasGap() const { return mFaults->gap; }
    // Returns OPERATION_FAILED once the file has ended by itself, for example on a full disk.
    QvxResult getStats(Encoder::QvxEncoderStats& stats) const;

private:
    QvxResult assemble();
    void dismantle();

    Graph::GraphAccess& mGraph;
    const BasePipeline& mCamera;
    const QvxVideoSourceProperty mProperty;
    GstElement* const mTee;
    const bool mHDR;
    const SourceRecordParam mParam;
    const bool mTenBit;
    std::atomic<bool> mOver = false;
    std::atomic<bool> mRunning = false;
    struct Faults {
        std::atomic<bool> endedEarly = false;
        std::atomic<bool> gap = false;
    };
    const std::shared_ptr<Faults> mFaults = std::make_shared<Faults>(); // the file may outlive this
    Encoder::EncoderGraph mEncoder;

    std::mutex mLock; // held by start and stop; guards what follows
    GstElement* mBranch = nullptr;
    std::unique_ptr<RecordFeed> mFeed;
    std::shared_ptr<Sink::RecordSink> mSink;
};

} // namespace QVXSDK::Source
