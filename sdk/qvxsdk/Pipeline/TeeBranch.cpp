#include "qvxsdk/Pipeline/TeeBranch.h"
#include "platform/gst/ptr.h"
#include "qvxsdk/Pipeline/GstHelper.h"

namespace QVXSDK::Graph {

bool linkToTee(GstElement* tee, GstElement* element)
{
    const GstPtr<GstPad> branch(gst_element_request_pad_simple(tee, "src_%u"));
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
