// One file of a recording, and the pipeline that writes it: appsrc ! muxer ! appsink -> FragmentWriter.
//
// The file is created with the first data. It is fragmented while it grows, with one write for each fragment:
// after a crash or a full disk it plays up to its last second. At EOS it becomes an ordinary file, and has
// ended once the disk has it; if it is cut off before, the next start does that.
#pragma once
#include "qvxsdk/Encoder/EncodedOutput.h"
#include "qvxsdk/Pipeline/BasePipeline.h"
#include "qvxsdk/Sink/FileWriter.h"
#include "qvxsdk/Sink/FragmentWriter.h"
#include "qvxsdk/Sink/RecordJournal.h"
#include <memory>
#include <qvxsdk/QvxResult.h>

namespace QVXSDK::Sink {

class RecordFile final : private BasePipeline {
public:
    using Output = Encoder::EncodedOutput;
    static constexpr int otherError = -1; // not the disk's
    // Called once, on the SDK thread; must not block. `error` is 0 for a complete file, a value of errno, or
    // otherError.
    using Ended = std::function<void(int error)>;

    // `format` is a QvxRecordFormat, `path` is UTF-8. `output` is only asked for its streams.
    RecordFile(const std::string& name, int format, const std::string& path, const Output& output,
               Ended ended);
    ~RecordFile() override; // waits for a write that has begun

    QvxResult start();
    const Output::Sources& getSources() const { return mSources; }
    const FileWriter& getWriter() const { return mWriter; }
    unsigned getDiskSteps() const { return mDiskSteps; } // counts up; odd while it waits for a disk
    bool hasEnded() const { return mHasEnded; }

private:
    QvxResult implementPipeline() override;
    void onBusMessage(GstMessage* message) override;
    GstElement* addMuxer(const char* factory);
    void connectSink();
    GstFlowReturn write(GstBuffer* buffer);
    int complete();
    bool check(int error); // on an error, ends the file where it still plays

    const int mFormat;
    const Output& mOutput;
    const Ended mEnded;
    Output::Sources mSources;
    GstElement* mSink = nullptr;
    std::atomic<int> mError = 0;
    std::atomic<unsigned> mDiskSteps = 0;
    std::atomic<bool> mHasEnded = false;

    // Of the streaming thread, except for the writer's queries.
    RecordJournal mJournal;
    FileWriter mWriter;
    FragmentWriter mFragments{mWriter};   // with a muxer
    GstClockTime mNextFlush = GST_SECOND; // without a muxer
};

} // namespace QVXSDK::Sink
