#include "qvxsdk/Sink/RecordFile.h"
#include "platform/tsan.h"
#include "qvxsdk/Log/Logger.h"
#include "qvxsdk/Pipeline/GstHelper.h"
#include "qvxsdk/Sink/EncodedSink.h"
#include "qvxsdk/Sink/Mp4Boxes.h"
#include "qvxsdk/Sink/MuxerFixes.h"
#include <cerrno>
#include <cstring>
#include <gst/app/gstappsink.h>
#include <qvxsdk/QvxResult.h>
#include <qvxsdk/Sink/QvxRecordParam.h>

namespace QVXSDK::Sink {
namespace {

const char logTag[] = "RecordSink";
// Longer than a key frame interval of one second: a fragment ends at a key frame too, and the muxer leaks
// some kilobytes with each.
constexpr unsigned fragmentMs = 1100;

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
    gst_util_set_object_arg(G_OBJECT(muxer), "fragment-mode", "first-moov-then-finalise");
    g_object_set(muxer, "fragment-duration", fragmentMs, nullptr);
    return muxer;
}

void RecordFile::connectSink()
{
    g_object_set(mSink, "sync", FALSE, "async", FALSE, "enable-last-sample", FALSE, nullptr);
    GstAppSinkCallbacks callbacks{};
    callbacks.new_sample = [](GstAppSink* sink, gpointer data) {
        const GstPtr<GstSample> sample(gst_app_sink_pull_sample(sink));
        return sample ? vc::tsan::Acquired<RecordFile>(data)->write(gst_sample_get_buffer(sample.get()))
                      : GST_FLOW_OK;
    };
    callbacks.eos = [](GstAppSink*, gpointer data) {
        const vc::tsan::Acquired<RecordFile> self(data);
        if (!self->mError) self->check(self->mWriter.close());
    };
    gst_app_sink_set_callbacks(GST_APP_SINK(mSink), &callbacks, vc::tsan::release(this), nullptr);

    const auto onEventOrQuery = [](GstPad*, GstPadProbeInfo* info, gpointer data) {
        if (GST_PAD_PROBE_INFO_TYPE(info) & GST_PAD_PROBE_TYPE_EVENT_DOWNSTREAM) {
            vc::tsan::Acquired<RecordFile>(data)->onEvent(GST_PAD_PROBE_INFO_EVENT(info));
            return GST_PAD_PROBE_OK;
        }
        // The muxer asks whether it may go back and change what it has written.
        GstQuery* const query = GST_PAD_PROBE_INFO_QUERY(info);
        if (GST_QUERY_TYPE(query) != GST_QUERY_SEEKING) return GST_PAD_PROBE_OK;
        gst_query_set_seeking(query, GST_FORMAT_BYTES, TRUE, 0, -1);
        return GST_PAD_PROBE_HANDLED;
    };
    const GstPtr<GstPad> pad(gst_element_get_static_pad(mSink, "sink"));
    gst_pad_add_probe(
        pad.get(), GstPadProbeType(GST_PAD_PROBE_TYPE_EVENT_DOWNSTREAM | GST_PAD_PROBE_TYPE_QUERY_DOWNSTREAM),
        onEventOrQuery, vc::tsan::release(this), nullptr);
}

void RecordFile::onEvent(GstEvent* event)
{
    if (GST_EVENT_TYPE(event) != GST_EVENT_SEGMENT) return;
    const GstSegment* segment = nullptr;
    gst_event_parse_segment(event, &segment);
    if (segment->format == GST_FORMAT_BYTES) mPosition = segment->start;
}

GstFlowReturn RecordFile::write(GstBuffer* buffer)
{
    const BufferMap map(buffer, GST_MAP_READ);
    if (mError || !map) return GST_FLOW_ERROR;
    std::span<const std::uint8_t> data(map.data(), map.size());
    std::vector<std::uint8_t> fixed;
    bool isWhole = false; // what was written so far can be played
    if (!muxerOf(mFormat)) {
        isWhole = GST_BUFFER_PTS(buffer) >= mNextFlush;
        if (isWhole) mNextFlush = GST_BUFFER_PTS(buffer) + GST_SECOND;
    } else if (MuxerFixes::isFragment(data)) {
        isWhole = true;
        fixed.assign(data.begin(), data.end());
        MuxerFixes::fixFragment(fixed, mPosition);
    } else if (MuxerFixes::isIndex(data)) {
        isWhole = true;
        fixed.assign(data.begin(), data.end());
        MuxerFixes::hideEmptyTracks(fixed);
        MuxerFixes::fixOpusHeaders(fixed);
    }
    if (!fixed.empty()) data = fixed;
    if (!mWriter.isOpen() && muxerOf(mFormat)) mJournal.begin(mWriter.getPath());
    int error = mWriter.write(mPosition, data);
    if (!error && isWhole) error = mWriter.flush();
    mPosition += data.size();
    return check(error) ? GST_FLOW_OK : GST_FLOW_ERROR;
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
    if (!isError) mJournal.complete();
    mEnded(!isError ? 0 : mError ? mError.load() : otherError);
}

} // namespace QVXSDK::Sink
