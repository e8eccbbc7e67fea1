// A media graph: it mixes sources into one video and one audio stream for previews, recordings, streams,
// virtual devices and other graphs.
//
//     QVXSDK::Graph::QvxGraph graph(feature);          // the feature is fixed for its whole life
//     graph.createGraph();                             // then sources, encoders, outputs …
//     graph.runGraph();                                // … before or after this
//     graph.createEncoder(parameters, encoder);
//     graph.addRecord(file, encoder, record);
//     …
//     graph.removeRecord(record);                      // the file is complete when this returns
//     graph.destroyGraph();
//
// A graph mixes only what is consumed. Without previews, outputs or a graph that shows it, it costs almost no
// processor time, and its sources stay open. Frame-rate reports of its mixer, references, images and texts
// count the frames that are actually produced.
//
// Every operation may be called from any thread; calls on one graph are serialised, calls on different graphs
// are independent. Never call an operation from a callback that runs on a streaming thread. Failures are
// negative (QvxResult.h); the SDK's log gives the reason.
//
// On a running graph no operation takes longer than 100 ms, except those marked "Not for a GUI thread".
#pragma once
#include <cstdint>
#include <memory>
#include <qvxsdk/Encoder/QvxEncoderParam.h>
#include <qvxsdk/Graph/HDR/QvxHDRParam.h>
#include <qvxsdk/Graph/Mixer/QvxMixerParam.h>
#include <qvxsdk/Graph/QvxGraphParam.h>
#include <qvxsdk/QvxExport.h>
#include <qvxsdk/QvxImage.h>
#include <qvxsdk/QvxList.h>
#include <qvxsdk/QvxMediaInfo.h>
#include <qvxsdk/QvxResult.h>
#include <qvxsdk/Sink/QvxRecordParam.h>
#include <qvxsdk/Sink/QvxStreamParam.h>
#include <qvxsdk/Source/QvxSourceProperty.h>

namespace QVXSDK::Source::Controller {
class QvxSourceController;
}

namespace QVXSDK::Graph {

class GraphImpl;

// The events of a recording.
enum QvxRecordEvent : int {
    RECORD_FINISHING = 0,     // asked to end; the last frames are being written
    RECORD_FINISHED = 1,      // the file is complete
    RECORD_INPUT_STALLED = 2, // video or audio has stopped arriving; the other continues
    RECORD_DISK_FULL = 3,     // the file was ended where the disk was full; it plays to there
    RECORD_FAILED = 4,        // the file was ended for another reason (see the log); it plays to there
    RECORD_DATA_LOST = 5,     // parts are missing: the disk is too slow, or at the end the encoder
    RECORD_CONTINUED = 6,     // in a second file, see getRecordPath: the first has reached the largest size
};

class QVXSDK_API QvxGraph {
public:
    using AnimationCallback = void (*)(int id, void* user);
    // Called on an SDK thread, one call at a time, with no lock held: every operation of this class
    // may be called from it, but the graph must not be deleted there.
    using RecordCallback = void (*)(int recordId, QvxRecordEvent event, void* user);

    explicit QvxGraph(const QvxGraphFeature& feature);
    ~QvxGraph();
    QvxGraph(const QvxGraph&) = delete;
    QvxGraph& operator=(const QvxGraph&) = delete;

    // Life cycle. Each step returns NOT_RUNNING in a state that it does not start from.
    const QvxGraphFeature& getGraphFeature() const;
    QvxResult createGraph();
    QvxResult runGraph();
    QvxResult destroyGraph(); // removes every source, encoder and output. Not for a GUI thread (seconds)

    // Mixer and HDR settings.
    QvxResult setVideoMixerInfo(const Mixer::QvxVideoMixerParam& param);
    QvxResult getVideoMixerInfo(Mixer::QvxVideoMixerParam& param);
    QvxResult setAudioMixerInfo(const Mixer::QvxAudioMixerParam& param);
    QvxResult getAudioMixerInfo(Mixer::QvxAudioMixerParam& param);
    QvxResult setHDRToneMapping(const HDR::QvxHDRToneMapping& toneMapping);
    QvxResult getHDRToneMapping(HDR::QvxHDRToneMapping& toneMapping);

    // Sources. Without an overlay the source is placed at 0, 0 in its own size.
    // Adding a device is not for a GUI thread (1 s).
    //
    // To switch scenes, remove the graph source and add the next one. The last frame is repeated in between,
    // and the audio continues for up to 250 ms. With a video mixer, the frame disappears after 500 ms.
    QvxResult addSource(const Source::QvxSourceProperty& property, int& sourceId);
    QvxResult addSource(const Source::QvxSourceProperty& property, const Mixer::QvxVideoOverlayInfo& overlay,
                        int& sourceId);
    QvxResult removeSource(int sourceId);
    // The graph owns the controller; it is valid until the source is removed. Null for an unknown id.
    const Source::Controller::QvxSourceController* getSourceController(int sourceId);
    QvxResult setVideoOverlayInfo(int sourceId, const Mixer::QvxVideoOverlayInfo& overlay);
    QvxResult getVideoOverlayInfo(int sourceId, Mixer::QvxVideoOverlayInfo& overlay);
    QvxResult getMediaInfo(int sourceId, QvxMediaInfo& info);

    // Previews, drawn into a native window that the caller owns and may destroy at any time. addPreview
    // returns INVALID_PARAMETER for a window that does not exist. The feature's own preview is a thumbnail,
    // at two frames a second, while its window is at most 400 pixels wide and high.
    QvxResult addPreview(std::uint64_t windowHandle, int& previewId);
    QvxResult removePreview(const int& previewId);
    QvxResult startPreview();
    QvxResult stopPreview();

    // Animations belong to a module that this SDK does not include; these return MODULE_NOT_LOADED.
    QvxResult enableAnimation(AnimationCallback callback, void* user);
    QvxResult disableAnimation();
    QvxResult addAnimation(const wchar_t* path, int& animationId);
    QvxResult removeAnimation(int animationId);

    // Encoders, each shared by any number of recordings and streams.
    QvxResult createEncoder(const Encoder::QvxEncoderParam& param, int& encoderId);
    QvxResult setAdvancedVideoEncoderParam(int encoderId, const Encoder::QvxAdvancedVideoEncoderParam& param);
    QvxResult destroyEncoder(int encoderId); // returns ENCODER_BUSY while a recording or stream uses it
    QvxResult getEncoderStats(int encoderId, Encoder::QvxEncoderStats& stats);

    // Recordings. Pausing one pauses its encoder, and with it every output of that encoder.
    // The file is created, or replaced, when the encoder delivers its first frame.
    QvxResult addRecord(const Sink::QvxRecordParam& param, int encoderId, int& recordId);
    QvxResult pauseRecord(int recordId);
    QvxResult resumeRecord(int recordId);
    QvxResult getRecordState(int recordId, bool& paused);
    QvxResult getRecordPath(int recordId, QvxWString& path); // of the file that grows at the moment
    // Not for a GUI thread: completes the file. That takes 500 ms, up to 10 s when a stream has stalled, up
    // to 35 s while an overloaded encoder works off its last frames, and as long as the disk blocks.
    QvxResult removeRecord(int recordId);
    // Sets the callback for a recording's events. After setting null, no callback is running or will follow,
    // except one that makes this call itself. Returns UNKNOWN_RECORD_ID for an unknown id.
    QvxResult setRecordCallback(int recordId, RecordCallback callback, void* user);

    // Streams; with a backup, what is sent is also recorded to that file. A stream connects in the
    // background and reconnects until it is removed. Its video is padded to the encoder's bit rate.
    QvxResult addStream(const Sink::QvxStreamParam& param, int encoderId, int& streamId);
    QvxResult addStream(const Sink::QvxStreamParam& param, const Sink::QvxRecordParam& backup, int encoderId,
                        int& streamId);
    QvxResult getStreamStatus(int streamId, Sink::QvxStreamStatus& status);
    // Returns at once; the connection closes in the background. With a backup it is not for a GUI thread:
    // it completes the file like removeRecord.
    QvxResult removeStream(int streamId);

    // The program as camera and microphone of other programs.
    QvxResult addVirtualVideoSink(const char* deviceId, int& sinkId);
    QvxResult removeVirtualVideoSink(int sinkId);
    QvxResult addVirtualAudioSink(const char* deviceId, int& sinkId);
    QvxResult removeVirtualAudioSink(int sinkId);

    // Saves the mixed video as a JPEG or PNG file. Not for a GUI thread (1 s).
    QvxResult takeSnapshot(const QvxImageFormat& format, const wchar_t* path) const;

private:
    friend class GraphImpl;
    std::unique_ptr<GraphImpl> mImpl;
};

class QVXSDK_API QvxGraphicsAPIInfo {
public:
    // Returns the graphics APIs that are available. Empty before QvxCore::init.
    static QvxList<QvxGraphicsAPI> getSupportedGraphicsAPI();
};

} // namespace QVXSDK::Graph
