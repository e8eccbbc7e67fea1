// Writes a recording to a file.
//
// The file is opened when the first encoded data arrives, so an encoder that fails leaves an existing file
// untouched. It is fragmented while it grows: after a crash or a full disk it plays up to its last second.
// When the output ends (EncoderGraph::endOutput, or the encoder's EOS), it becomes an ordinary file.
#pragma once
#include "qvxsdk/Pipeline/BasePipeline.h"
#include "qvxsdk/Sink/EncodedSink.h"
#include "qvxsdk/Sink/RecordJournal.h"
#include <chrono>
#include <qvxsdk/Graph/QvxGraph.h>
#include <qvxsdk/Sink/QvxRecordParam.h>

namespace QVXSDK::Sink {

class RecordSink final : public EncodedSink, private BasePipeline {
public:
    // Receives the recording's events on any SDK thread; must not block.
    using Report = std::function<void(Graph::QvxRecordEvent)>;

    RecordSink(const std::string& name, const QvxRecordParam& param, bool video, bool audio, Report report);
    ~RecordSink() override;

    // Leaves an existing file unchanged, and no new one behind.
    static bool isWritable(const QvxRecordParam& param);

    int start() override;
    // After the output was ended: waits for the last frames as long as the encoder delivers, then closes the
    // file. Returns whether it is complete.
    [[nodiscard]] bool finish();

private:
    enum class Progress { Writing, Complete, Failed };

    int implementPipeline() override;
    void onBusMessage(GstMessage* message) override;
    void onOutputEvent(Output::Event event);
    GstElement* addMuxer(const char* factory, const Output::Sources& sources);
    void openFileOnFirstBuffer(GstElement* source);
    void openFile();
    // Waits until the file is complete. Returns false on a timeout and after a failure.
    [[nodiscard]] bool waitForEnd(std::chrono::milliseconds timeout);
    // Reports a failure unless the file has already ended, completely or with a failure of its own.
    void giveUp();
    bool conclude(Progress result); // returns false if the recording had a result already

    const int mFormat;
    const std::string mPath; // UTF-8
    const Report mReport;
    GstElement* mFileFeed = nullptr; // upstream of mFile
    GstPtr<GstElement> mFile;        // its state is locked: it does not follow the pipeline
    std::once_flag mOpenOnce;
    std::atomic<bool> mFileOpened = false;
    RecordJournal mJournal;

    std::mutex mProgressLock;
    std::condition_variable mProgressChanged;
    Progress mProgress = Progress::Writing;
};

} // namespace QVXSDK::Sink
