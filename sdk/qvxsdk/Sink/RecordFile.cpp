#include "qvxsdk/Sink/RecordFile.h"
#include "platform/tsan.h"
#include "qvxsdk/Log/Logger.h"
#include "qvxsdk/Pipeline/GstHelper.h"
#include "qvxsdk/Sink/EncodedSink.h"
#include "qvxsdk/Sink/Mp4Boxes.h"
#include <cerrno>
#include <cstring>
#include <gst/app/gstappsink.h>
#include <qvxsdk/QvxResult.h>
#include <qvxsdk/Sink/QvxRecordParam.h>

namespace QVXSDK::Sink {
namespace {

const char logTag[] = "RecordSink";
constexpr unsigned fragmentMs = 1100; // longer than between key frames, which end a fragment too

const char* muxerOf(int format)
{
    return format == RECORD_FORMAT_MP4 ? "mp4mux" : format == RECORD_FORMAT_QUICKTIME ? "qtmux" : nullptr;
}

} // namespace

RecordFile::RecordFile(const std::string& name, int format, const std::string& path, const Output& output,
                       Ended ended)
    : BasePipeline(name, false, false), mFormat(format), mOutput(output), mEnded(std::move(ended)),
      mWriter(path)
{
}

RecordFile::~RecordFile()
{
    endPipeline();
    vc::tsan::acquire(this);
}

QvxResult RecordFile::start()
{
    const QvxResult result = createPipeline();
    return result == SUCCESS ? runPipeline() : result;
}

QvxResult RecordFile::implementPipeline()
{
    const auto sources = mOutput.createSources(getPipeline());
    if (!sources) return CREATE_FAILED;
    mSources = *sources;
    GstElement* const feed = muxerOf(mFormat) ? addMuxer(muxerOf(mFormat)) : mSources.audio;
    mSink = GstHelper::createElement(getPipeline(), "appsink");
    if (!feed || !mSink) return CREATE_FAILED;
    connectSink();
    return gst_element_link(feed, mSink) ? SUCCESS : CREATE_FAILED;
}

GstElement* RecordFile::addMuxer(const char* factory)
{
    GstElement* const muxer = GstHelper::createElement(getPipeline(), factory);
    if (!muxer || !linkToMuxer(mSources, muxer, "video_%u", "audio_%u")) return nullptr;
    // In the mode that completes the file itself, the muxer leaks some kilobytes with each fragment.
    gst_util_set_object_arg(G_OBJECT(muxer), "fragment-mode", "dash-or-mss");
    g_object_set(muxer, "fragment-duration", fragmentMs, "streamable", TRUE, nullptr);
    if (!mSources.audio) return muxer;
    const auto onFirstAudio = [](GstPad*, GstPadProbeInfo* info, gpointer data) {
        const GstClockTime start = GST_BUFFER_PTS(GST_PAD_PROBE_INFO_BUFFER(info));
        vc::tsan::Acquired<RecordFile>(data)->mFragments.setAudioStart(start);
        return GST_PAD_PROBE_REMOVE;
    };
    const GstPtr<GstPad> pad(gst_element_get_static_pad(mSources.audio, "src"));
    gst_pad_add_probe(pad.get(), GST_PAD_PROBE_TYPE_BUFFER, onFirstAudio, vc::tsan::release(this), nullptr);
    return muxer;
}

void RecordFile::connectSink()
{
    g_object_set(mSink, "sync", FALSE, "async", FALSE, "enable-last-sample", FALSE, nullptr);
    GstAppSinkCallbacks callbacks{};
    callbacks.new_sample = [](GstAppSink* sink, gpointer data) {
        const GstPtr<GstSample> sample(gst_app_sink_pull_sample(sink));
        if (!sample) return GST_FLOW_OK;
        const vc::tsan::Acquired<RecordFile> self(data);
        ++self->mDiskSteps;
        const GstFlowReturn result = self->write(gst_sample_get_buffer(sample.get()));
        ++self->mDiskSteps;
        return result;
    };
    callbacks.eos = [](GstAppSink*, gpointer data) {
        const vc::tsan::Acquired<RecordFile> self(data);
        ++self->mDiskSteps;
        if (!self->mError) self->check(self->complete());
        ++self->mDiskSteps;
    };
    gst_app_sink_set_callbacks(GST_APP_SINK(mSink), &callbacks, vc::tsan::release(this), nullptr);
}

GstFlowReturn RecordFile::write(GstBuffer* buffer)
{
    const BufferMap map(buffer, GST_MAP_READ);
    if (mError || !map) return GST_FLOW_ERROR;
    const std::span<const std::uint8_t> data(map.data(), map.size());
    if (muxerOf(mFormat)) {
        if (!mWriter.isOpen()) mJournal.begin(mWriter.getPath());
        return check(mFragments.write(data)) ? GST_FLOW_OK : GST_FLOW_ERROR;
    }
    int error = mWriter.write(data);
    if (!error && GST_BUFFER_PTS(buffer) >= mNextFlush) {
        mNextFlush = GST_BUFFER_PTS(buffer) + GST_SECOND;
        error = mWriter.flush();
    }
    return check(error) ? GST_FLOW_OK : GST_FLOW_ERROR;
}

int RecordFile::complete()
{
    const int error = muxerOf(mFormat) ? mFragments.complete() : mWriter.finish();
    if (!error) mJournal.complete();
    return error;
}

bool RecordFile::check(int error)
{
    if (!error) return true;
    mError = error;
    if (mWriter.close() != 0) QVX_LOG(WARNING, "Cannot close %s.", mWriter.getPath().c_str());
    if (mWriter.wasOpened() && muxerOf(mFormat)) Mp4Boxes::cutAfterLast(mWriter.getPath());
    GST_ELEMENT_ERROR(mSink, RESOURCE, WRITE,
                      ("Cannot write %s: %s", mWriter.getPath().c_str(), std::strerror(error)), (nullptr));
    return false;
}

void RecordFile::onBusMessage(GstMessage* message)
{
    const bool isError = GST_MESSAGE_TYPE(message) == GST_MESSAGE_ERROR;
    if ((!isError && GST_MESSAGE_TYPE(message) != GST_MESSAGE_EOS) || mHasEnded.exchange(true)) return;
    if (isError) QVX_LOG(ERROR, "%s", describeError(message).c_str());
    mEnded(!isError ? 0 : mError ? mError.load() : otherError);
}

} // namespace QVXSDK::Sink
