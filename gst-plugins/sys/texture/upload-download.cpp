/*
d3d11upload and d3d11download: mark frames as textures, and back. Nothing is copied or converted; only the
caps change.

    gst-launch-1.0 videotestsrc num-buffers=30 ! d3d11upload ! d3d11download ! fakesink
*/
#include "texture-element.h"
#include <gst/base/gstbasetransform.h>

namespace vc::elements {
namespace {

GstStaticPadTemplate plainSink = GST_STATIC_PAD_TEMPLATE(
    "sink", GST_PAD_SINK, GST_PAD_ALWAYS, GST_STATIC_CAPS(GST_VIDEO_CAPS_MAKE(GST_VIDEO_FORMATS_ALL)));
GstStaticPadTemplate plainSrc = GST_STATIC_PAD_TEMPLATE(
    "src", GST_PAD_SRC, GST_PAD_ALWAYS, GST_STATIC_CAPS(GST_VIDEO_CAPS_MAKE(GST_VIDEO_FORMATS_ALL)));

template <bool up>
GstCaps* transformCaps(GstBaseTransform*, GstPadDirection from, GstCaps* caps, GstCaps* filter)
{
    GstCaps* result = withFeature(caps, (from == GST_PAD_SINK) == up);
    return applyFilter(result, filter);
}

// Upstream may use any stride.
gboolean proposeAllocation(GstBaseTransform*, GstQuery*, GstQuery* query)
{
    gst_query_add_allocation_meta(query, GST_VIDEO_META_API_TYPE, nullptr);
    return TRUE;
}

template <bool up>
void classInit(gpointer type, gpointer)
{
    auto* element = GST_ELEMENT_CLASS(type);
    gst_element_class_add_static_pad_template(element, up ? &plainSink : &textureSink);
    gst_element_class_add_static_pad_template(element, up ? &textureSrc : &plainSrc);
    gst_element_class_set_static_metadata(element, up ? "Texture upload" : "Texture download", "Filter/Video",
                                          up ? "Marks frames as textures" : "Marks textures as plain frames",
                                          "Quorvane");
    auto* transform = GST_BASE_TRANSFORM_CLASS(type);
    transform->transform_caps = transformCaps<up>;
    transform->propose_allocation = proposeAllocation;
    transform->passthrough_on_same_caps = FALSE;
}

void init(GTypeInstance* instance, gpointer)
{
    gst_base_transform_set_passthrough(GST_BASE_TRANSFORM(instance), TRUE);
}

template <bool up>
GType type(const char* name)
{
    return g_type_register_static_simple(GST_TYPE_BASE_TRANSFORM, name, sizeof(GstBaseTransformClass),
                                         classInit<up>, sizeof(GstBaseTransform), init, GTypeFlags(0));
}

} // namespace

bool registerUploadAndDownload(GstPlugin* plugin)
{
    return gst_element_register(plugin, "d3d11upload", GST_RANK_NONE, type<true>("VcTextureUpload")) &&
           gst_element_register(plugin, "d3d11download", GST_RANK_NONE, type<false>("VcTextureDownload"));
}

} // namespace vc::elements
