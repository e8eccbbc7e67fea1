// Writes one frame to a file:  appsrc ! [tone curve] ! [download] ! videoconvert ! filter ! encoder !
// filesink
#include "qvxsdk/DataFlow/Snapshot.h"
#include "platform/gst/ptr.h"
#include "qvxsdk/DataFlow/Probe.h"
#include "qvxsdk/Log/Logger.h"
#include "qvxsdk/Pipeline/Chain.h"
#include "qvxsdk/Pipeline/GstHelper.h"
#include "qvxsdk/Util/Text.h"
#include <chrono>
#include <condition_variable>
#include <gst/app/gstappsrc.h>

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
    GstPtr<GstSample> sample;
};

// Adds the elements that bring the frame into system memory. Returns false for an unknown memory type.
bool addDownload(Chain& chain, GstCaps* caps, int maxLuminance, bool onBlack)
{
    if (GstHelper::hasSystemMemory(caps)) return true;
    if (!GstHelper::hasD3D11Memory(caps)) {
        QVX_LOG(WARNING, "Unsupported memory \"%s\"", GstHelper::getCapsMemoryType(caps).c_str());
        return false;
    }
    // Ten-bit textures are HDR.
    const char* const format = gst_structure_get_string(gst_caps_get_structure(caps, 0), "format");
    const bool isHDR = format && GstHelper::parseVideoFormat(format) == VIDEO_FORMAT_RGB10_A2;
    if (onBlack) {
        constexpr int black = 1;
        const std::string backdrop = GstHelper::getTransformationName(Graph::GRAPHICS_API_D3D11);
        if (GstElement* const element = chain.add(backdrop))
            g_object_set(element, "background", black, "ignore-alpha", isHDR, nullptr);
    }
    if (isHDR) {
        if (GstElement* const curve = chain.add("qvxd3d11hdr2sdr"))
            g_object_set(curve, "max-luminance", float(maxLuminance), nullptr);
        // The two bits of alpha would make it three quarters opaque.
        chain.addCaps(parseCaps("video/x-raw(memory:D3D11Memory), format=BGRA"));
    }
    chain.add(GstHelper::getDownloadName(Graph::GRAPHICS_API_D3D11));
    return true;
}

QvxResult encode(GstElement* pipeline, GstSample* sample, bool jpeg, const std::string& path,
                 int maxLuminance, bool onBlack)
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
    const GstPtr<GstBus> bus(gst_element_get_bus(pipeline));
    const GstPtr<GstMessage> end(gst_bus_timed_pop_filtered(
        bus.get(), fileLimit, GstMessageType(GST_MESSAGE_EOS | GST_MESSAGE_ERROR)));
    return end && GST_MESSAGE_TYPE(end.get()) == GST_MESSAGE_EOS ? SUCCESS : FAILED;
}

} // namespace

GstSample* waitForFrame(GstPad* pad, std::chrono::milliseconds limit)
{
    const auto next = std::make_shared<NextFrame>();
    const gulong probe = addProbe(pad, GST_PAD_PROBE_TYPE_BUFFER, [next](GstPad* pad, GstPadProbeInfo* info) {
        const GstPtr<GstCaps> caps(gst_pad_get_current_caps(pad));
        if (!caps) return GST_PAD_PROBE_OK;
        const std::lock_guard guard(next->lock);
        next->sample.reset(gst_sample_new(GST_PAD_PROBE_INFO_BUFFER(info), caps.get(), nullptr, nullptr));
        next->arrived.notify_all();
        return GST_PAD_PROBE_REMOVE;
    });
    std::unique_lock guard(next->lock);
    const bool arrived = next->arrived.wait_for(guard, limit, [&] { return next->sample != nullptr; });
    GstSample* const sample = next->sample.release();
    guard.unlock();
    if (!arrived) gst_pad_remove_probe(pad, probe);
    return sample;
}

QvxResult Snapshot::fromPad(const std::string& name, GstPad* pad, const QvxImageFormat& format,
                            const wchar_t* path, int maxLuminance, bool onBlack)
{
    if (!isFormatValid(format)) return INVALID_PARAMETER;
    const GstPtr<GstSample> sample(waitForFrame(pad, frameLimit));
    if (!sample) {
        QVX_LOG_AS("takeSnapshot", WARNING, "Snapshot failed.");
        return FAILED;
    }
    return fromSample(name, sample.get(), format, path, maxLuminance, onBlack);
}

QvxResult Snapshot::fromSample(const std::string& name, GstSample* sample, const QvxImageFormat& format,
                               const wchar_t* path, int maxLuminance, bool onBlack)
{
    if (!isFormatValid(format)) return INVALID_PARAMETER;
    const GstPtr<GstElement> pipeline(GST_ELEMENT(gst_object_ref_sink(gst_pipeline_new(name.c_str()))));
    const QvxResult result = encode(pipeline.get(), sample, format == IMAGE_FORMAT_JPEG, utf8FromWide(path),
                                    maxLuminance, onBlack);
    gst_element_set_state(pipeline.get(), GST_STATE_NULL);
    if (result != SUCCESS) QVX_LOG_AS("takeSnapshot", WARNING, "Snapshot failed.");
    return result;
}

} // namespace QVXSDK::DataFlow
