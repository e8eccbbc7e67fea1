#include "qvxsdk/Pipeline/TeeBranch.h"
#include "platform/gst/ptr.h"
#include "qvxsdk/Pipeline/GstHelper.h"

namespace QVXSDK::Graph {
namespace {

// A tee copies its sticky events to a new pad before it adds the pad, so the branch misses an event that
// passes in between. Without its caps the branch fails, and that ends the whole stream. The next item
// therefore copies them again.
void repeatStickyEvents(GstElement* tee, GstPad* branch)
{
    const auto onNextItem = [](GstPad* teeSink, GstPadProbeInfo* info, gpointer branch) {
        if (GST_IS_EVENT(info->data) && !GST_EVENT_IS_SERIALIZED(GST_PAD_PROBE_INFO_EVENT(info)))
            return GST_PAD_PROBE_OK;
        const auto store = [](GstPad*, GstEvent** event, gpointer branch) -> gboolean {
            return gst_pad_store_sticky_event(GST_PAD(branch), *event) == GST_FLOW_OK;
        };
        gst_pad_sticky_events_foreach(teeSink, store, branch);
        return GST_PAD_PROBE_REMOVE;
    };
    const GstPtr<GstPad> teeSink(gst_element_get_static_pad(tee, "sink"));
    gst_pad_add_probe(teeSink.get(), GST_PAD_PROBE_TYPE_DATA_DOWNSTREAM, onNextItem, gst_object_ref(branch),
                      gst_object_unref);
}

} // namespace

bool linkToTee(GstElement* tee, GstElement* element)
{
    const GstPtr<GstPad> branch(gst_element_request_pad_simple(tee, "src_%u"));
    if (branch) repeatStickyEvents(tee, branch.get());
    const GstPtr<GstPad> sink(gst_element_get_static_pad(element, "sink"));
    const bool linked = branch && sink && gst_pad_link(branch.get(), sink.get()) == GST_PAD_LINK_OK;
    if (!linked && branch) gst_element_release_request_pad(tee, branch.get());
    return linked;
}

bool isLinkedToTee(GstElement* element)
{
    const GstPtr<GstPad> sink(gst_element_get_static_pad(element, "sink"));
    return gst_pad_is_linked(sink.get());
}

void unlinkFromTee(GstElement* element)
{
    const GstPtr<GstPad> sink(element ? gst_element_get_static_pad(element, "sink") : nullptr);
    const GstPtr<GstPad> branch(sink ? gst_pad_get_peer(sink.get()) : nullptr);
    if (!branch) return;
    const GstPtr<GstElement> tee(gst_pad_get_parent_element(branch.get()));
    gst_pad_unlink(branch.get(), sink.get());
    if (tee) gst_element_release_request_pad(tee.get(), branch.get());
}

void endTeeBranch(GstElement* element)
{
    if (!element) return;
    unlinkFromTee(element);
    const GstPtr<GstPad> sink(gst_element_get_static_pad(element, "sink"));
    gst_pad_send_event(sink.get(), gst_event_new_eos()); // after a buffer in flight
    GstHelper::dropElement(element);
}

} // namespace QVXSDK::Graph
