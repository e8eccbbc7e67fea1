#include "qvxsdk/Sink/RecordSink.h"
#include "qvxsdk/Chain.h"
#include "qvxsdk/Log/Logger.h"
#include "qvxsdk/Text.h"
#include <cstdio>
#include <filesystem>
#include <fstream>

namespace QVXSDK::Sink {
namespace {

const char logTag[] = "RecordSink";
constexpr GstClockTime maxWaiting = 20 * GST_SECOND; // a disk may have to wake up
constexpr unsigned fragmentMs = 1000;

const char* muxerOf(int format)
{
    return format == RECORD_FORMAT_MP4 ? "mp4mux" : format == RECORD_FORMAT_QUICKTIME ? "qtmux" : nullptr;
}

// A file of boxes that was cut off in the midst of one: players complain about such an end.
void cutAfterLastBox(const std::string& path)
{
    std::error_code error;
    const auto size = std::filesystem::file_size(path, error);
    std::ifstream file(path, std::ios::binary);
    std::uint64_t end = 0;
    while (!error && file.seekg(std::streamoff(end))) {
        unsigned char head[16];
        if (!file.read(reinterpret_cast<char*>(head), sizeof head)) break;
        std::uint64_t length = GST_READ_UINT32_BE(head);
        if (length == 1) length = GST_READ_UINT64_BE(head + 8);
        if (length < 8 || length > size - end) break;
        end += length;
    }
    if (end && end < size) std::filesystem::resize_file(path, end, error);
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
    if (muxerOf(mFormat)) cutAfterLastBox(mPath);
    const bool full = g_error_matches(error, GST_RESOURCE_ERROR, GST_RESOURCE_ERROR_NO_SPACE_LEFT);
    mReport(full ? Graph::RECORD_DISK_FULL : Graph::RECORD_FAILED);
}

void RecordSink::onEncoderEvent(Output::Event event)
{
    mReport(event == Output::Stalled ? Graph::RECORD_INPUT_STALLED : Graph::RECORD_FAILED);
}

} // namespace QVXSDK::Sink
