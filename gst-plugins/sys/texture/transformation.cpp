/*
qvxd3d11transformation: rotates, flips and scales textures, and adds a background where they are transparent.

    gst-launch-1.0 d3d11testsrc num-buffers=30 ! qvxd3d11transformation flip-method=1 width=240 height=320 ! \
        d3d11videosink

Without width and height the frame keeps its size (swapped for a quarter turn), unless the downstream caps
require another.
*/
#include "background.h"
#include "layer.h"
#include <gst/video/gstvideofilter.h>

namespace vc::elements {
namespace {

struct Transformation {
    GstVideoFilter parent;
    BackgroundSetting background;
    texture::Mixer mixer;
    int width, height, flip; // guarded by the object lock
    gboolean ignoreAlpha;
};
struct TransformationClass {
    GstVideoFilterClass parent;
};
enum { WIDTH = 1, HEIGHT, FLIP, IGNORE_ALPHA };

G_DEFINE_TYPE(Transformation, vc_texture_transformation, GST_TYPE_VIDEO_FILTER)

struct Settings {
    int width, height;
    texture::Flip flip;
    bool ignoreAlpha;
};

Settings settings(gpointer object)
{
    auto* self = static_cast<Transformation*>(object);
    const Locked lock(self);
    return {self->width, self->height, flipOf(self->flip), bool(self->ignoreAlpha)};
}

GstCaps* transformCaps(GstBaseTransform* transform, GstPadDirection from, GstCaps* caps, GstCaps* filter)
{
    const Settings set = settings(transform);
    GstCaps* result = gst_caps_copy(caps);
    for (guint i = 0; i < gst_caps_get_size(result); ++i) {
        GstStructure* each = gst_caps_get_structure(result, i);
        gst_structure_remove_field(each, "pixel-aspect-ratio");
        for (const auto& [name, size] : {std::pair{"width", set.width}, {"height", set.height}})
            if (from == GST_PAD_SINK && size > 0)
                gst_structure_set(each, name, G_TYPE_INT, size, nullptr);
            else
                gst_structure_set(each, name, GST_TYPE_INT_RANGE, 1, G_MAXINT, nullptr);
    }
    return applyFilter(result, filter);
}

GstCaps* fixateCaps(GstBaseTransform* transform, GstPadDirection, GstCaps* caps, GstCaps* other)
{
    int width = 1, height = 1;
    const GstStructure* in = gst_caps_get_structure(caps, 0);
    gst_structure_get_int(in, "width", &width);
    gst_structure_get_int(in, "height", &height);
    if (texture::turnsSideways(settings(transform).flip)) std::swap(width, height);
    return fixateNearest(other, width, height);
}

GstFlowReturn transformFrame(GstVideoFilter* filter, GstVideoFrame* in, GstVideoFrame* out)
{
    auto* self = reinterpret_cast<Transformation*>(filter);
    const Settings set = settings(self);
    const texture::Picture from = picture(*in), to = picture(*out);
    texture::Layer layer{from, {0, 0, from.width, from.height}, set.flip, {0, 0, to.width, to.height}};
    layer.alpha = set.ignoreAlpha ? texture::Alpha::ignored : alphaOf(in->buffer);
    const texture::Background background = self->background.under(GST_ELEMENT(self), to);
    self->mixer.mix(to, background, {&layer, 1});
    if (!background.picture && background.alpha < 1) markPremultiplied(out->buffer);
    return GST_FLOW_OK;
}

void setProperty(GObject* object, guint id, const GValue* value, GParamSpec*)
{
    auto* self = reinterpret_cast<Transformation*>(object);
    if (self->background.set(id, value)) return;
    {
        const Locked lock(self);
        if (id == WIDTH) self->width = g_value_get_int(value);
        if (id == HEIGHT) self->height = g_value_get_int(value);
        if (id == FLIP) self->flip = g_value_get_int(value);
        if (id == IGNORE_ALPHA) self->ignoreAlpha = g_value_get_boolean(value);
    }
    if (id != IGNORE_ALPHA) gst_base_transform_reconfigure_src(GST_BASE_TRANSFORM(self));
}

void getProperty(GObject* object, guint id, GValue* value, GParamSpec*)
{
    auto* self = reinterpret_cast<Transformation*>(object);
    if (self->background.get(id, value)) return;
    const Locked lock(self);
    if (id == IGNORE_ALPHA)
        g_value_set_boolean(value, self->ignoreAlpha);
    else
        g_value_set_int(value, id == WIDTH ? self->width : id == HEIGHT ? self->height : self->flip);
}

void finalize(GObject* object)
{
    auto* self = reinterpret_cast<Transformation*>(object);
    std::destroy_at(&self->background);
    std::destroy_at(&self->mixer);
    G_OBJECT_CLASS(vc_texture_transformation_parent_class)->finalize(object);
}

void vc_texture_transformation_class_init(TransformationClass* type)
{
    auto* object = G_OBJECT_CLASS(type);
    object->set_property = setProperty;
    object->get_property = getProperty;
    object->finalize = finalize;
    const auto flags = GParamFlags(G_PARAM_READWRITE | G_PARAM_STATIC_STRINGS);
    const auto number = [&](guint id, const char* name, const char* text) {
        g_object_class_install_property(object, id,
                                        g_param_spec_int(name, name, text, 0, G_MAXINT, 0, flags));
    };
    number(WIDTH, "width", "Width of the output, 0 for the frame's own");
    number(HEIGHT, "height", "Height of the output, 0 for the frame's own");
    number(FLIP, "flip-method",
           "0 none, 1 clockwise, 2 half turn, 3 counterclockwise, 4 horizontal, 5 vertical, 2002 and 2003 "
           "diagonal");
    g_object_class_install_property(
        object, IGNORE_ALPHA,
        g_param_spec_boolean("ignore-alpha", "ignore-alpha", "Treat the frame as opaque", FALSE, flags));
    BackgroundSetting::install(object);

    auto* element = GST_ELEMENT_CLASS(type);
    gst_element_class_add_static_pad_template(element, &mixerSink);
    gst_element_class_add_static_pad_template(element, &mixerSrc);
    gst_element_class_set_static_metadata(element, "Texture transformation", "Filter/Effect/Video",
                                          "Turns, scales and underlays textures", "Quorvane");
    auto* transform = GST_BASE_TRANSFORM_CLASS(type);
    transform->transform_caps = transformCaps;
    transform->fixate_caps = fixateCaps;
    transform->passthrough_on_same_caps = FALSE;
    transform->decide_allocation = decideOnPool;
    GST_VIDEO_FILTER_CLASS(type)->transform_frame = transformFrame;
}

void vc_texture_transformation_init(Transformation* self)
{
    const Locked lock(self);
    std::construct_at(&self->background);
    std::construct_at(&self->mixer);
}

} // namespace

bool registerTransformation(GstPlugin* plugin)
{
    return gst_element_register(plugin, "qvxd3d11transformation", GST_RANK_NONE,
                                vc_texture_transformation_get_type());
}

} // namespace vc::elements
