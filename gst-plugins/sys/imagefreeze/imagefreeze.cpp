// qvximagefreeze: freezes live video. The first frame replaces all following ones, with their timestamps,
// until the element is removed from the pipeline.
//
//   gst-launch-1.0 videotestsrc num-buffers=30 pattern=ball ! qvximagefreeze ! fakesink
#include "vc-config.h"
#include <gst/base/gstbasetransform.h>

namespace {

struct Freeze {
    GstBaseTransform parent;
    GstBuffer* frame;
};
struct FreezeClass {
    GstBaseTransformClass parent;
};

G_DEFINE_TYPE(Freeze, vc_image_freeze, GST_TYPE_BASE_TRANSFORM)

GstStaticPadTemplate sinkTemplate =
    GST_STATIC_PAD_TEMPLATE("sink", GST_PAD_SINK, GST_PAD_ALWAYS, GST_STATIC_CAPS_ANY);
GstStaticPadTemplate srcTemplate =
    GST_STATIC_PAD_TEMPLATE("src", GST_PAD_SRC, GST_PAD_ALWAYS, GST_STATIC_CAPS_ANY);

GstFlowReturn replaceFrame(GstBaseTransform* transform, GstBuffer* in, GstBuffer** out)
{
    auto* const self = reinterpret_cast<Freeze*>(transform);
    // A deep copy, because a camera has few buffers and needs each of them back.
    if (!self->frame) self->frame = gst_buffer_copy_deep(in);
    *out = gst_buffer_copy(self->frame);
    gst_buffer_copy_into(*out, in, GstBufferCopyFlags(GST_BUFFER_COPY_FLAGS | GST_BUFFER_COPY_TIMESTAMPS), 0,
                         -1);
    return GST_FLOW_OK;
}

GstFlowReturn keepFrame(GstBaseTransform*, GstBuffer*)
{
    return GST_FLOW_OK;
}

gboolean releaseFrame(GstBaseTransform* transform)
{
    gst_clear_buffer(&reinterpret_cast<Freeze*>(transform)->frame);
    return TRUE;
}

gboolean setCaps(GstBaseTransform* transform, GstCaps*, GstCaps*)
{
    return releaseFrame(transform); // the held frame has the old size or format
}

void vc_image_freeze_init(Freeze*) {}

void vc_image_freeze_class_init(FreezeClass* type)
{
    auto* const element = GST_ELEMENT_CLASS(type);
    gst_element_class_add_static_pad_template(element, &sinkTemplate);
    gst_element_class_add_static_pad_template(element, &srcTemplate);
    gst_element_class_set_static_metadata(element, "Live video freezer", "Filter/Effect/Video",
                                          "Freezes live video", "Quorvane");
    type->parent.prepare_output_buffer = replaceFrame;
    type->parent.transform_ip = keepFrame;
    type->parent.set_caps = setCaps;
    type->parent.stop = releaseFrame;
}

gboolean start(GstPlugin* plugin)
{
    return gst_element_register(plugin, "qvximagefreeze", GST_RANK_NONE, vc_image_freeze_get_type());
}

} // namespace

GST_PLUGIN_DEFINE(GST_VERSION_MAJOR, GST_VERSION_MINOR, qvximagefreeze, "Freezes live video", start,
                  VC_VERSION, VC_GST_LICENSE, "Vireocast", "https://vireocast.invalid/")
