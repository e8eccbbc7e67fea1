// One frame into a file:  appsrc ! [tone curve] ! [download] ! videoconvert ! filter ! encoder ! filesink
#include "qvxsdk/DataFlow/Snapshot.h"
#include "platform/tsan.h"
#include "qvxsdk/Log/Logger.h"
#include "qvxsdk/Pipeline/Chain.h"
#include "qvxsdk/Pipeline/GstHelper.h"
#include "qvxsdk/Util/Text.h"
#include <chrono>
#include <condition_variable>
#include <gst/app/gstappsrc.h>
#include <utility>

using namespace std::chrono_literals;

namespace QVXSDK::DataFlow {
namespace {

const char logTag[] = "Snapshot";
constexpr auto frameLimit = 5s;
constexpr GstClockTime fileLimit = 5 * GST_SECOND;

bool isFormatValid(const QvxImageFormat& format)
{
    if (format == IMAGE_FORMAT_JPEG || format == IMAGE_FORMAT_PNG) return true;
    QVX_LOG_AS("takeSnapshot", WARNING, "Invalid format %d.", format);
    return false;
}

// The next buffer of a pad. Shared with the probe, which may still run when the caller gives up.
struct NextFrame {
    std::mutex lock;
    std::condition_variable arrived;
    GstSample* sample = nullptr;

    ~NextFrame()
    {
        if (sample) gst_sample_unref(sample);
    }
};

GstPadProbeReturn keepFrame(GstPad* pad, GstPadProbeInfo* info, gpointer data)
{
    NextFrame& next = **static_cast<std::shared_ptr<NextFrame>*>(vc::takeBack(data));
    GstCaps* const caps = gst_pad_get_current_caps(pad);
    if (!caps) return GST_PAD_PROBE_OK;
    std::lock_guard guard(next.lock);
    if (!next.sample) next.sample = gst_sample_new(GST_PAD_PROBE_INFO_BUFFER(info), caps, nullptr, nullptr);
    gst_caps_unref(caps);
    next.arrived.notify_all();
    return GST_PAD_PROBE_REMOVE;
}

// Adds what brings the picture into ordinary memory. False for a kind that is not known here.
bool addDownload(Chain& chain, GstCaps* caps, int maxLuminance, bool onBlack)
{
    if (GstHelper::hasSystemMemory(caps)) return true;
    if (!GstHelper::hasD3D11Memory(caps)) {
        QVX_LOG(WARNING, "Unsupported memory \"%s\"", GstHelper::getCapsMemoryType(caps).c_str());
        return false;
    }
    // Ten-bit textures are HDR pictures.
    const char* const format = gst_structure_get_string(gst_caps_get_structure(caps, 0), "format");
    if (format && GstHelper::parseVideoFormat(format) == VIDEO_FORMAT_RGB10_A2) {
        if (GstElement* const curve = chain.add("qvxd3d11hdr2sdr"))
            g_object_set(curve, "max-luminance", float(maxLuminance), nullptr);
        // The two bits of alpha would make it three quarters opaque.
        chain.addCaps(parseCaps("video/x-raw(memory:D3D11Memory), format=BGRA"));
    } else if (onBlack) {
        constexpr int black = 1;
        const std::string backdrop = GstHelper::getTransformationName(Graph::GRAPHICS_API_D3D11);
        if (GstElement* const element = chain.add(backdrop))
            g_object_set(element, "background", black, nullptr);
    }
    chain.add(GstHelper::getDownloadName(Graph::GRAPHICS_API_D3D11));
    return true;
}

int encode(GstElement* pipeline, GstSample* sample, bool jpeg, const std::string& path, int maxLuminance,
           bool onBlack)
{
    GstCaps* const caps = gst_sample_get_caps(sample);
    Chain chain(pipeline);
    GstElement* const source = chain.add("appsrc");
    if (source) g_object_set(source, "format", GST_FORMAT_TIME, "caps", caps, nullptr);
    if (!addDownload(chain, caps, maxLuminance, onBlack)) return NOT_SUPPORTED;
    chain.add("videoconvert");
    chain.addCaps(parseCaps(jpeg ? "video/x-raw, format=RGBx" : "video/x-raw, format=RGBA"));
    GstElement* const encoder = chain.add(jpeg ? "jpegenc" : "pngenc");
    GstElement* const sink = chain.add("filesink");
    if (!chain.isComplete()) return CREATE_FAILED;
    g_object_set(encoder, "snapshot", TRUE, nullptr);
    g_object_set(sink, "location", path.c_str(), "sync", FALSE, nullptr);

    gst_element_set_state(pipeline, GST_STATE_PLAYING);
    gst_app_src_push_buffer(GST_APP_SRC(source), gst_buffer_ref(gst_sample_get_buffer(sample)));
    gst_app_src_end_of_stream(GST_APP_SRC(source));
    GstBus* const bus = gst_element_get_bus(pipeline);
    GstMessage* const end =
        gst_bus_timed_pop_filtered(bus, fileLimit, GstMessageType(GST_MESSAGE_EOS | GST_MESSAGE_ERROR));
    const bool written = end && GST_MESSAGE_TYPE(end) == GST_MESSAGE_EOS;
    if (end) gst_message_unref(end);
    gst_object_unref(bus);
    return written ? SUCCESS : FAILED;
}

} // namespace

GstSample* waitForFrame(GstPad* pad, std::chrono::milliseconds limit)
{
    const auto next = std::make_shared<NextFrame>();
    const gulong probe = gst_pad_add_probe(
        pad, GST_PAD_PROBE_TYPE_BUFFER, keepFrame, vc::handOver(new std::shared_ptr<NextFrame>(next)),
        [](gpointer data) { delete static_cast<std::shared_ptr<NextFrame>*>(data); });
    std::unique_lock guard(next->lock);
    const bool arrived = next->arrived.wait_for(guard, limit, [&] { return next->sample; });
    GstSample* const sample = std::exchange(next->sample, nullptr);
    guard.unlock();
    if (!arrived) gst_pad_remove_probe(pad, probe);
    return sample;
}

int Snapshot::fromPad(const std::string& name, GstPad* pad, const QvxImageFormat& format, const wchar_t* path,
                      int maxLuminance, bool onBlack)
{
    if (!isFormatValid(format)) return INVALID_PARAMETER;
    GstSample* const sample = waitForFrame(pad, frameLimit);
    if (!sample) {
        QVX_LOG_AS("takeSnapshot", WARNING, "Snapshot failed.");
        return FAILED;
    }
    const int result = fromSample(name, sample, format, path, maxLuminance, onBlack);
    gst_sample_unref(sample);
    return result;
}

int Snapshot::fromSample(const std::string& name, GstSample* sample, const QvxImageFormat& format,
                         const wchar_t* path, int maxLuminance, bool onBlack)
{
    if (!isFormatValid(format)) return INVALID_PARAMETER;
    GstElement* const pipeline = gst_pipeline_new(name.c_str());
    const int result =
        encode(pipeline, sample, format == IMAGE_FORMAT_JPEG, utf8FromWide(path), maxLuminance, onBlack);
    gst_element_set_state(pipeline, GST_STATE_NULL);
    gst_object_unref(pipeline);
    if (result != SUCCESS) QVX_LOG_AS("takeSnapshot", WARNING, "Snapshot failed.");
    return result;
}

} // namespace QVXSDK::DataFlow
