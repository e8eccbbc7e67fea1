#include "qvxsdk/Pipeline/TeeBranch.h"
#include "qvxsdk/Pipeline/GstHelper.h"

namespace QVXSDK::Graph {

bool linkToTee(GstElement* tee, GstElement* element)
{
    GstPad* const branch = gst_element_request_pad_simple(tee, "src_%u");
    GstPad* const sink = gst_element_get_static_pad(element, "sink");
    const bool linked = branch && sink && gst_pad_link(branch, sink) == GST_PAD_LINK_OK;
    if (!linked && branch) gst_element_release_request_pad(tee, branch);
    if (sink) gst_object_unref(sink);
    if (branch) gst_object_unref(branch);
    return linked;
}

bool isLinkedToTee(GstElement* element)
{
    GstPad* const sink = gst_element_get_static_pad(element, "sink");
    const bool linked = gst_pad_is_linked(sink);
    gst_object_unref(sink);
    return linked;
}

void unlinkFromTee(GstElement* element)
{
    GstPad* const sink = element ? gst_element_get_static_pad(element, "sink") : nullptr;
    GstPad* const branch = sink ? gst_pad_get_peer(sink) : nullptr;
    if (branch) {
        GstElement* const tee = gst_pad_get_parent_element(branch);
        gst_pad_unlink(branch, sink);
        if (tee) {
            gst_element_release_request_pad(tee, branch);
            gst_object_unref(tee);
        }
        gst_object_unref(branch);
    }
    if (sink) gst_object_unref(sink);
}

void endTeeBranch(GstElement* element)
{
    if (!element) return;
    unlinkFromTee(element);
    GstPad* const sink = gst_element_get_static_pad(element, "sink");
    gst_pad_send_event(sink, gst_event_new_eos()); // after a buffer in flight
    gst_object_unref(sink);
    GstHelper::dropElement(element);
}

} // namespace QVXSDK::Graph
