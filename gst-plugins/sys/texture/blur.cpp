/*
qvxd3d11blur: blurs textures. A "blur-strength" of 0 is passthrough; 1 leaves only large shapes.

    gst-launch-1.0 d3d11testsrc num-buffers=30 ! qvxd3d11blur blur-strength=0.5 ! d3d11videosink
*/
#include "texture-element.h"
#include <gst/video/gstvideofilter.h>

namespace vc::elements {
namespace {

constexpr double maxSpread = 1. / 25; // as a fraction of the height

struct BlurFilter {
    GstVideoFilter parent;
    float strength; // guarded by the object lock
    texture::Blur blur;
};
struct BlurFilterClass {
    GstVideoFilterClass parent;
};

G_DEFINE_TYPE(BlurFilter, vc_blur, GST_TYPE_VIDEO_FILTER)

GstFlowReturn transformFrame(GstVideoFilter* filter, GstVideoFrame* in, GstVideoFrame* out)
{
    auto* self = reinterpret_cast<BlurFilter*>(filter);
    float strength;
    {
        const Locked lock(self);
        strength = self->strength;
    }
    const texture::Picture from = picture(*in), to = picture(*out);
    if (!self->blur.apply(from, alphaOf(in->buffer), to, strength * maxSpread * from.height))
        markPremultiplied(out->buffer);
    return GST_FLOW_OK;
}

void setProperty(GObject* object, guint, const GValue* value, GParamSpec*)
{
    const float strength = g_value_get_float(value);
    {
        const Locked lock(object);
        reinterpret_cast<BlurFilter*>(object)->strength = strength;
    }
    gst_base_transform_set_passthrough(GST_BASE_TRANSFORM(object), strength == 0);
}

void getProperty(GObject* object, guint, GValue* value, GParamSpec*)
{
    const Locked lock(object);
    g_value_set_float(value, reinterpret_cast<BlurFilter*>(object)->strength);
}

void finalize(GObject* object)
{
    std::destroy_at(&reinterpret_cast<BlurFilter*>(object)->blur);
    G_OBJECT_CLASS(vc_blur_parent_class)->finalize(object);
}

void vc_blur_class_init(BlurFilterClass* type)
{
    auto* object = G_OBJECT_CLASS(type);
    object->set_property = setProperty;
    object->get_property = getProperty;
    object->finalize = finalize;
    g_object_class_install_property(
        object, 1,
        g_param_spec_float("blur-strength", "Blur strength", "Strength of the blur", 0, 1, 0,
                           GParamFlags(G_PARAM_READWRITE | G_PARAM_STATIC_STRINGS)));
    auto* element = GST_ELEMENT_CLASS(type);
    gst_element_class_add_static_pad_template(element, &mixerSink);
    gst_element_class_add_static_pad_template(element, &mixerSrc);
    gst_element_class_set_static_metadata(element, "Texture blur", "Filter/Effect/Video", "Blurs textures",
                                          "Quorvane");
    GST_BASE_TRANSFORM_CLASS(type)->decide_allocation = decideOnPool;
    GST_VIDEO_FILTER_CLASS(type)->transform_frame = transformFrame;
}

void vc_blur_init(BlurFilter* self)
{
    gst_base_transform_set_passthrough(GST_BASE_TRANSFORM(self), TRUE);
    const Locked lock(self);
    std::construct_at(&self->blur);
}

} // namespace

bool registerBlur(GstPlugin* plugin)
{
    return gst_element_register(plugin, "qvxd3d11blur", GST_RANK_NONE, vc_blur_get_type());
}

} // namespace vc::elements
