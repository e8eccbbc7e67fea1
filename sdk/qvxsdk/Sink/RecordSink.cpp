#include "qvxsdk/Sink/RecordSink.h"
#include "qvxsdk/Pipeline/Chain.h"
#include "qvxsdk/Sink/Mp4Boxes.h"
#include "qvxsdk/Util/Text.h"

namespace QVXSDK::Sink {
namespace {

constexpr GstClockTime maxWaiting = 20 * GST_SECOND; // a disk may have to wake up
constexpr unsigned fragmentMs = 1000;

const char* muxerOf(int format)
{
    return format == RECORD_FORMAT_MP4 ? "mp4mux" : format == RECORD_FORMAT_QUICKTIME ? "qtmux" : nullptr;
}

// `data`: where in the file the next buffer goes. The muxer jumps back to complete what it has written.
GstPadProbeReturn mendBoxes(GstPad*, GstPadProbeInfo* info, gpointer data)
{
    auto& position = *static_cast<std::uint64_t*>(data);
    if (GST_PAD_PROBE_INFO_TYPE(info) & GST_PAD_PROBE_TYPE_EVENT_DOWNSTREAM) {
        const GstSegment* segment = nullptr;
        if (GST_EVENT_TYPE(GST_PAD_PROBE_INFO_EVENT(info)) == GST_EVENT_SEGMENT)
            gst_event_parse_segment(GST_PAD_PROBE_INFO_EVENT(info), &segment);
        if (segment && segment->format == GST_FORMAT_BYTES) position = segment->start;
        return GST_PAD_PROBE_OK;
    }
    GstBuffer* buffer = GST_PAD_PROBE_INFO_BUFFER(info);
    GstMapInfo map;
    if (!gst_buffer_map(buffer, &map, GST_MAP_READ)) return GST_PAD_PROBE_OK;
    const bool isFragment = Mp4Boxes::isFragment(map.data, map.size);
    const bool isIndex = Mp4Boxes::isIndex(map.data, map.size);
    gst_buffer_unmap(buffer, &map);
    if (isFragment || isIndex) {
        GST_PAD_PROBE_INFO_DATA(info) = buffer = gst_buffer_make_writable(buffer);
        if (gst_buffer_map(buffer, &map, GST_MAP_READWRITE)) {
            if (isFragment)
                Mp4Boxes::mendFragment(map.data, map.size, position);
            else
                Mp4Boxes::hideEmptyTracks(map.data, map.size);
            gst_buffer_unmap(buffer, &map);
        }
    }
    position += gst_buffer_get_size(buffer);
    return GST_PAD_PROBE_OK;
}

} // namespace

RecordSink::RecordSink(const std::string& name, const QvxRecordParam& param, bool video, bool audio,
                       Report report)
    : EncodedSink(name, video, audio, maxWaiting), mFormat(param.mFileFormat),
      mPath(utf8FromWide(param.mOutputPath.getString())), mReport(std::move(report))
{
}

bool RecordSink::addElements(GstElement* video, GstElement* audio)
{
    const char* const muxer = muxerOf(mFormat);
    Chain chain(getPipeline(), muxer ? nullptr : audio);
    if (muxer) {
        GstElement* const mux = chain.add(muxer);
        if (!mux || !linkToMuxer(video, mux, "video_%u") || !linkToMuxer(audio, mux, "audio_%u"))
            return false;
        gst_util_set_object_arg(G_OBJECT(mux), "fragment-mode", "first-moov-then-finalise");
        g_object_set(mux, "fragment-duration", fragmentMs, nullptr);
        GstPad* const written = gst_element_get_static_pad(mux, "src");
        gst_pad_add_probe(written,
                          GstPadProbeType(GST_PAD_PROBE_TYPE_BUFFER | GST_PAD_PROBE_TYPE_EVENT_DOWNSTREAM),
                          mendBoxes, new std::uint64_t(0),
                          [](gpointer position) { delete static_cast<std::uint64_t*>(position); });
        gst_object_unref(written);
    }
    GstElement* const file = chain.add("filesink");
    if (!file) return false;
    // Its own buffer of 64 KB would be up to a second that a killed process takes with it.
    gst_util_set_object_arg(G_OBJECT(file), "buffer-mode", "unbuffered");
    g_object_set(file, "location", mPath.c_str(), "async", FALSE, "enable-last-sample", FALSE, nullptr);
    return true;
}

void RecordSink::onFailed(const GError* error)
{
    if (muxerOf(mFormat)) Mp4Boxes::cutAfterLastBox(mPath);
    const bool full = g_error_matches(error, GST_RESOURCE_ERROR, GST_RESOURCE_ERROR_NO_SPACE_LEFT);
    mReport(full ? Graph::RECORD_DISK_FULL : Graph::RECORD_FAILED);
}

void RecordSink::onEncoderEvent(Output::Event event)
{
    mReport(event == Output::Stalled ? Graph::RECORD_INPUT_STALLED : Graph::RECORD_FAILED);
}

} // namespace QVXSDK::Sink
