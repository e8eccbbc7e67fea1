// Records one encoder's output. It is one file, unless the file system cannot take it: on FAT32 the recording
// goes on in a second file shortly before 4 GiB, without a gap or an overlap ("a.mp4", "a_part2.mp4").
//
// The first file is created when encoded data arrives, so an encoder that fails leaves an existing file
// untouched. When the output ends (EncoderGraph::endOutput, or the encoder's EOS), the last file is
// completed. A disk that is slow costs nothing for 20 seconds, and afterwards whole groups of pictures.
#pragma once
#include "platform/tasks/queue.h"
#include "qvxsdk/Sink/EncodedSink.h"
#include "qvxsdk/Sink/RecordFile.h"
#include <chrono>
#include <qvxsdk/Graph/QvxGraph.h>
#include <qvxsdk/QvxResult.h>
#include <qvxsdk/Sink/QvxRecordParam.h>
#include <vector>

namespace QVXSDK::Sink {

class RecordSink final : public EncodedSink {
public:
    // Receives the recording's events on any SDK thread; must not block.
    using Report = std::function<void(Graph::QvxRecordEvent)>;

    RecordSink(const std::string& name, const QvxRecordParam& param, bool video, bool audio, Report report);
    ~RecordSink() override;

    // Whether this can be recorded: SUCCESS, NOT_SUPPORTED for an unknown format, or INVALID_PARAMETER.
    // Leaves an existing file unchanged, and no new one behind.
    static QvxResult check(const QvxRecordParam& param, const Encoder::QvxEncoderParam& encoder);

    QvxResult start() override;
    std::string getPath() const; // of the current file; UTF-8
    // After the output was ended: waits for the last frames as long as the encoder delivers. The
    // encoder is not needed afterwards.
    void drain();
    // Does this too, and waits for the disk as long as it takes. Returns whether the recording is complete.
    [[nodiscard]] bool finish();

private:
    enum class Progress { Writing, Complete, Failed };

    std::unique_ptr<RecordFile> createFile(const std::string& path); // null on failure
    void supervise();
    void reportLoss();
    void releaseWrittenFiles();
    void continueInNextFile();
    void onFileEnded(int error);
    void onOutputEvent(Output::Event event);
    bool isDiskBusy(unsigned& steps) const; // or was since the last call
    // Returns whether the recording has ended, completely or not.
    bool waitForEnd(std::chrono::milliseconds timeout);
    // Reports a failure unless the recording has already ended, completely or with a failure of its own.
    void giveUp();
    bool conclude(Progress result); // returns false if the recording had a result already

    const std::string mName;
    const int mFormat;
    const std::string mPath; // UTF-8
    const Report mReport;
    bool mLossReported = false; // of the supervisor, like the next one
    std::size_t mPart = 1;
    std::atomic<bool> mIsCutOff = false; // the current file cannot grow any more

    mutable std::mutex mFilesLock;
    std::vector<std::unique_ptr<RecordFile>> mFiles; // the last one grows; earlier ones may still be written

    std::mutex mProgressLock;
    std::condition_variable mProgressChanged;
    std::atomic<Progress> mProgress = Progress::Writing;

    vc::tasks::Queue mSupervisor;
};

} // namespace QVXSDK::Sink
