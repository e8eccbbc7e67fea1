#include "qvxsdk/Sink/RecordSink.h"
#include "platform/tsan.h"
#include "qvxsdk/Log/Logger.h"
#include "qvxsdk/Pipeline/GstHelper.h"
#include "qvxsdk/Sink/Mp4Boxes.h"
#include "qvxsdk/Util/Text.h"
#include <filesystem>
#include <fstream>

using namespace std::chrono_literals;

namespace QVXSDK::Sink {
namespace {

const char logTag[] = "RecordSink";
constexpr GstClockTime maxQueued = 20 * GST_SECOND; // a disk may have to spin up
// Longer than a key frame interval of one second: a fragment ends at a key frame too, and the muxer leaks
// some kilobytes with each.
constexpr unsigned fragmentMs = 1100;
constexpr auto drainTimeout = 4s; // for the frames that the encoder still holds
constexpr int maxDrainRounds = 8; // of drainTimeout each, while a slow encoder still delivers
constexpr auto closeTimeout = 1s; // for the file, when those frames did not come

const char* muxerOf(int format)
{
    return format == RECORD_FORMAT_MP4 ? "mp4mux" : format == RECORD_FORMAT_QUICKTIME ? "qtmux" : nullptr;
}

// `data` is the file offset of the next buffer. The muxer seeks back to update what it has written.
GstPadProbeReturn fixBoxes(GstPad*, GstPadProbeInfo* info, gpointer data)
{
    const vc::TakenOver<std::uint64_t> position(data);
    if (GST_PAD_PROBE_INFO_TYPE(info) & GST_PAD_PROBE_TYPE_EVENT_DOWNSTREAM) {
        const GstSegment* segment = nullptr;
        if (GST_EVENT_TYPE(GST_PAD_PROBE_INFO_EVENT(info)) == GST_EVENT_SEGMENT)
            gst_event_parse_segment(GST_PAD_PROBE_INFO_EVENT(info), &segment);
        if (segment && segment->format == GST_FORMAT_BYTES) *position = segment->start;
        return GST_PAD_PROBE_OK;
    }
    GstBuffer* buffer = GST_PAD_PROBE_INFO_BUFFER(info);
    bool isFragment = false, isIndex = false;
    if (const BufferMap map{buffer, GST_MAP_READ}) {
        isFragment = Mp4Boxes::isFragment(map.data(), map.size());
        isIndex = Mp4Boxes::isIndex(map.data(), map.size());
    }
    if (isFragment || isIndex) {
        GST_PAD_PROBE_INFO_DATA(info) = buffer = gst_buffer_make_writable(buffer);
        const BufferMap map(buffer, GST_MAP_READWRITE);
        if (map && isFragment) Mp4Boxes::fixFragment(map.data(), map.size(), *position);
        if (map && isIndex) {
            Mp4Boxes::hideEmptyTracks(map.data(), map.size());
            Mp4Boxes::fixOpusHeaders(map.data(), map.size());
        }
    }
    *position += gst_buffer_get_size(buffer);
    return GST_PAD_PROBE_OK;
}

} // namespace

RecordSink::RecordSink(const std::string& name, const QvxRecordParam& param, bool video, bool audio,
                       Report report)
    : EncodedSink(video, audio, maxQueued), BasePipeline(name, false, false), mFormat(param.mFileFormat),
      mPath(utf8FromWide(param.mOutputPath.getString())), mReport(std::move(report))
{
    getOutput()->setListener([this](Output::Event event) { onOutputEvent(event); });
}

RecordSink::~RecordSink()
{
    getOutput()->setListener(nullptr);
    getOutput()->detach();
    destroyPipeline();
    vc::takeBack(this);
    if (mFile) gst_element_set_state(mFile.get(), GST_STATE_NULL);
}

int RecordSink::start()
{
    const int result = createPipeline();
    return result == SUCCESS ? runPipeline() : result;
}

int RecordSink::implementPipeline()
{
    const auto sources = getOutput()->createSources(getPipeline());
    if (!sources) return CREATE_FAILED;
    mFileFeed = muxerOf(mFormat) ? addMuxer(muxerOf(mFormat), *sources) : sources->audio;
    mFile = vc::addRef(GstHelper::createElement(getPipeline(), "filesink"));
    if (!mFileFeed || !mFile) return CREATE_FAILED;
    // A killed process would lose the sink's 64 KB buffer, up to a second of the recording.
    gst_util_set_object_arg(G_OBJECT(mFile.get()), "buffer-mode", "unbuffered");
    g_object_set(mFile.get(), "location", mPath.c_str(), "async", FALSE, "enable-last-sample", FALSE,
                 nullptr);
    gst_element_set_locked_state(mFile.get(), TRUE);
    for (GstElement* source : {sources->video, sources->audio})
        if (source) openFileOnFirstBuffer(source);
    getOutput()->attach(*sources);
    return SUCCESS;
}

GstElement* RecordSink::addMuxer(const char* factory, const Output::Sources& sources)
{
    GstElement* const muxer = GstHelper::createElement(getPipeline(), factory);
    if (!muxer || !linkToMuxer(sources, muxer, "video_%u", "audio_%u")) return nullptr;
    gst_util_set_object_arg(G_OBJECT(muxer), "fragment-mode", "first-moov-then-finalise");
    g_object_set(muxer, "fragment-duration", fragmentMs, nullptr);
    const GstPtr<GstPad> pad(gst_element_get_static_pad(muxer, "src"));
    gst_pad_add_probe(pad.get(),
                      GstPadProbeType(GST_PAD_PROBE_TYPE_BUFFER | GST_PAD_PROBE_TYPE_EVENT_DOWNSTREAM),
                      fixBoxes, g_new0(std::uint64_t, 1), g_free);
    return muxer;
}

// The probe runs on the recording's own streaming thread, so a slow disk does not hold up the encoder.
void RecordSink::openFileOnFirstBuffer(GstElement* source)
{
    const auto onBuffer = [](GstPad*, GstPadProbeInfo*, gpointer data) {
        const vc::TakenOver<RecordSink> self(data);
        std::call_once(self->mOpenOnce, [&] { self->openFile(); });
        return GST_PAD_PROBE_REMOVE;
    };
    const GstPtr<GstPad> pad(gst_element_get_static_pad(source, "src"));
    gst_pad_add_probe(pad.get(), GST_PAD_PROBE_TYPE_BUFFER, onBuffer, vc::handOver(this), nullptr);
}

// On failure the file sink posts the error.
void RecordSink::openFile()
{
    mFileOpened = gst_element_set_state(mFile.get(), GST_STATE_PLAYING) != GST_STATE_CHANGE_FAILURE;
    if (mFileOpened && muxerOf(mFormat)) mJournal.begin(mPath);
    if (mFileOpened) gst_element_link(mFileFeed, mFile.get());
}

void RecordSink::onBusMessage(GstMessage* message)
{
    if (GST_MESSAGE_TYPE(message) == GST_MESSAGE_EOS) conclude(Progress::Complete);
    if (GST_MESSAGE_TYPE(message) != GST_MESSAGE_ERROR || !conclude(Progress::Failed)) return;
    QVX_LOG(ERROR, "%s", describeError(message).c_str());
    getOutput()->close();
    if (mFileOpened && muxerOf(mFormat)) Mp4Boxes::cutAfterLastBox(mPath);
    GError* parsed = nullptr;
    gst_message_parse_error(message, &parsed, nullptr);
    const GstPtr<GError> error(parsed);
    const bool full = g_error_matches(error.get(), GST_RESOURCE_ERROR, GST_RESOURCE_ERROR_NO_SPACE_LEFT);
    mReport(full ? Graph::RECORD_DISK_FULL : Graph::RECORD_FAILED);
}

void RecordSink::onOutputEvent(Output::Event event)
{
    if (event == Output::EndedEmpty) {
        if (!conclude(Progress::Failed)) return;
        QVX_LOG(ERROR, "Nothing was encoded, so no file was written.");
    }
    mReport(event == Output::InputStalled ? Graph::RECORD_INPUT_STALLED : Graph::RECORD_FAILED);
}

void RecordSink::giveUp()
{
    if (conclude(Progress::Failed)) mReport(Graph::RECORD_FAILED);
}

bool RecordSink::conclude(Progress result)
{
    std::lock_guard lock(mProgressLock);
    if (mProgress != Progress::Writing) return false;
    mProgress = result;
    if (result == Progress::Complete) mJournal.complete();
    mProgressChanged.notify_all();
    return true;
}

bool RecordSink::isWritable(const QvxRecordParam& param)
{
    const std::string path = utf8FromWide(param.mOutputPath.getString());
    std::error_code error;
    const bool existed = std::filesystem::exists(path, error);
    const bool writable = std::ofstream(path, std::ios::binary | std::ios::app).is_open();
    if (!existed && writable) std::filesystem::remove(path, error);
    return writable;
}

bool RecordSink::finish()
{
    for (int round = 0; round < maxDrainRounds; ++round) {
        const GstClockTimeDiff progress = getOutput()->getVideoProgress();
        if (waitForEnd(drainTimeout)) return true;
        if (getOutput()->getVideoProgress() == progress) break;
    }
    getOutput()->close();
    if (waitForEnd(closeTimeout)) {
        QVX_LOG(WARNING, "%s lacks its last frames: the encoder is too slow.", mPath.c_str());
        return true;
    }
    QVX_LOG(WARNING, "%s has ended before it was complete.", mPath.c_str());
    giveUp();
    return false;
}

bool RecordSink::waitForEnd(std::chrono::milliseconds timeout)
{
    std::unique_lock lock(mProgressLock);
    mProgressChanged.wait_for(lock, timeout, [this] { return mProgress != Progress::Writing; });
    return mProgress == Progress::Complete;
}

} // namespace QVXSDK::Sink
