// Writes a recording into a file. While it grows it is fragmented: whatever ends the process or fills the
// disk, the file plays up to its last second. When it ends it becomes an ordinary file.
#pragma once
#include "qvxsdk/Sink/EncodedSink.h"
#include <qvxsdk/Graph/QvxGraph.h>
#include <qvxsdk/Sink/QvxRecordParam.h>

namespace QVXSDK::Sink {

class RecordSink final : public EncodedSink {
public:
    // Told what happens to the recording, from any of the SDK's threads.
    using Report = std::function<void(Graph::QvxRecordEvent)>;

    RecordSink(const std::string& name, const QvxRecordParam& param, bool video, bool audio, Report report);
    ~RecordSink() override { destroyPipeline(); }

    const std::string& getPath() const { return mPath; } // UTF-8

private:
    bool addElements(GstElement* video, GstElement* audio) override;
    void onFailed(const GError* error) override;
    void onEncoderEvent(Output::Event event) override;

    const int mFormat;
    const std::string mPath;
    const Report mReport;
};

} // namespace QVXSDK::Sink
