#include "qvxsdk/Source/Video/VirtualCameraCapture.h"
#include "platform/gst/ptr.h"
#include "qvxsdk/DataFlow/Probe.h"

namespace QVXSDK::Source {
namespace {

// The frames carry the other program's timestamps, which mean nothing on our clock.
GstPadProbeReturn stampWithArrival(GstPad* pad, GstPadProbeInfo* info)
{
    GstBuffer* const frame = gst_buffer_make_writable(GST_PAD_PROBE_INFO_BUFFER(info));
    GST_BUFFER_PTS(frame) = gst_element_get_current_running_time(GST_PAD_PARENT(pad));
    GST_BUFFER_DTS(frame) = GST_CLOCK_TIME_NONE;
    GST_PAD_PROBE_INFO_DATA(info) = frame;
    return GST_BUFFER_PTS_IS_VALID(frame) ? GST_PAD_PROBE_OK : GST_PAD_PROBE_DROP;
}

GstPadProbeReturn refuseReconfiguration(GstPad*, GstPadProbeInfo* info)
{
    return GST_EVENT_TYPE(GST_PAD_PROBE_INFO_EVENT(info)) == GST_EVENT_RECONFIGURE ? GST_PAD_PROBE_DROP
                                                                                   : GST_PAD_PROBE_OK;
}

} // namespace

void addVirtualCamera(Chain& chain, const std::string& node)
{
    GstElement* const source = chain.add("pipewiresrc");
    if (!source) return;
    // When the node goes, the stream must end and not move to another camera. Frames are copied because the
    // graph keeps some, and the other program has only a few buffers.
    const GstPtr<GstStructure> properties(
        gst_structure_new("properties", "node.dont-reconnect", G_TYPE_STRING, "true", nullptr));
    g_object_set(source, "target-object", node.c_str(), "client-name", "Vireocast", "always-copy", TRUE,
                 "stream-properties", properties.get(), nullptr);
    const GstPtr<GstPad> output(gst_element_get_static_pad(source, "src"));
    DataFlow::addProbe(output.get(), GST_PAD_PROBE_TYPE_BUFFER, stampWithArrival);
    // To negotiate again, the element would disconnect from the node and connect anew. The other program sees
    // its only client leave, and those that use PipeWire 1.4 then end.
    if (GstElement* const guard = chain.add("identity")) {
        const GstPtr<GstPad> input(gst_element_get_static_pad(guard, "sink"));
        DataFlow::addProbe(input.get(), GST_PAD_PROBE_TYPE_EVENT_UPSTREAM, refuseReconfiguration);
    }
}

} // namespace QVXSDK::Source
