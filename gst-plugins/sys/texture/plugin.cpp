#include "texture-element.h"
#include "vc-config.h"
#include <gst/video/gstvideofilter.h>

GST_DEBUG_CATEGORY(texture_debug);

namespace vc::elements {

#define ALL_CAPS GST_STATIC_CAPS(TEXTURE_CAPS(GST_VIDEO_FORMATS_ALL))
#define MIXER_CAPS GST_STATIC_CAPS(TEXTURE_CAPS(MIXER_FORMATS))
GstStaticPadTemplate textureSink = GST_STATIC_PAD_TEMPLATE("sink", GST_PAD_SINK, GST_PAD_ALWAYS, ALL_CAPS);
GstStaticPadTemplate textureSrc = GST_STATIC_PAD_TEMPLATE("src", GST_PAD_SRC, GST_PAD_ALWAYS, ALL_CAPS);
GstStaticPadTemplate mixerSink = GST_STATIC_PAD_TEMPLATE("sink", GST_PAD_SINK, GST_PAD_ALWAYS, MIXER_CAPS);
GstStaticPadTemplate mixerSrc = GST_STATIC_PAD_TEMPLATE("src", GST_PAD_SRC, GST_PAD_ALWAYS, MIXER_CAPS);
GstStaticPadTemplate mixerInputs =
    GST_STATIC_PAD_TEMPLATE("sink_%u", GST_PAD_SINK, GST_PAD_REQUEST, MIXER_CAPS);

GstCaps* withFeature(const GstCaps* caps, bool texture)
{
    GstCaps* result = gst_caps_copy(caps);
    for (guint i = 0; i < gst_caps_get_size(result); ++i)
        gst_caps_set_features(result, i, texture ? gst_caps_features_new(TEXTURE_FEATURE, nullptr) : nullptr);
    return result;
}

GstCaps* applyFilter(GstCaps* caps, GstCaps* filter)
{
    if (!filter) return caps;
    return gst_caps_intersect_full(filter, GstPtr<GstCaps>(caps).get(), GST_CAPS_INTERSECT_FIRST);
}

GstCaps* fixateNearest(GstCaps* caps, int width, int height)
{
    caps = gst_caps_make_writable(gst_caps_truncate(caps));
    GstStructure* const fields = gst_caps_get_structure(caps, 0);
    gst_structure_fixate_field_nearest_int(fields, "width", width);
    gst_structure_fixate_field_nearest_int(fields, "height", height);
    if (gst_structure_has_field(fields, "pixel-aspect-ratio"))
        gst_structure_fixate_field_nearest_fraction(fields, "pixel-aspect-ratio", 1, 1);
    return gst_caps_fixate(caps);
}

void addGhostPad(GstElement* bin, GstElement* child, GstStaticPadTemplate* padTemplate)
{
    const char* const name = padTemplate->name_template;
    const GstPtr<GstPad> target(gst_element_get_static_pad(child, name));
    const GstPtr<GstPadTemplate> pads(gst_static_pad_template_get(padTemplate));
    gst_element_add_pad(bin, gst_ghost_pad_new_from_template(name, target.get(), pads.get()));
}

bool answerFromTemplate(GstPad* pad, GstQuery* query)
{
    if (GST_QUERY_TYPE(query) != GST_QUERY_CAPS && GST_QUERY_TYPE(query) != GST_QUERY_ACCEPT_CAPS)
        return false;
    const GstPtr<GstCaps> all(gst_pad_get_pad_template_caps(pad));
    GstCaps* caps = nullptr;
    if (GST_QUERY_TYPE(query) == GST_QUERY_CAPS) {
        gst_query_parse_caps(query, &caps);
        const GstPtr<GstCaps> result(caps ? gst_caps_intersect_full(caps, all.get(), GST_CAPS_INTERSECT_FIRST)
                                          : gst_caps_ref(all.get()));
        gst_query_set_caps_result(query, result.get());
    } else {
        gst_query_parse_accept_caps(query, &caps);
        gst_query_set_accept_caps_result(query, gst_caps_can_intersect(caps, all.get()));
    }
    return true;
}

gboolean decideOnPool(GstBaseTransform* filter, GstQuery* query)
{
    GstCaps* caps = nullptr;
    GstVideoInfo info;
    gst_query_parse_allocation(query, &caps, nullptr);
    if (!gst_query_get_n_allocation_pools(query) && caps && gst_video_info_from_caps(&info, caps))
        gst_query_add_allocation_pool(query, nullptr, guint(info.size), 0, 0); // the base class creates one
    return GST_BASE_TRANSFORM_CLASS(g_type_class_peek(GST_TYPE_VIDEO_FILTER))
        ->decide_allocation(filter, query);
}

texture::Picture picture(const GstVideoFrame& frame)
{
    return {static_cast<uint8_t*>(GST_VIDEO_FRAME_PLANE_DATA(&frame, 0)),
            GST_VIDEO_FRAME_PLANE_STRIDE(&frame, 0), GST_VIDEO_FRAME_WIDTH(&frame),
            GST_VIDEO_FRAME_HEIGHT(&frame),
            GST_VIDEO_FRAME_FORMAT(&frame) == GST_VIDEO_FORMAT_RGB10A2_LE ? texture::Format::rgb10a2
                                                                          : texture::Format::bgra};
}

static constexpr char premultiplied[] = "VcPremultipliedAlpha";

void registerAlphaMeta()
{
    static const char* tags[] = {nullptr};
    gst_meta_register_custom(premultiplied, tags, nullptr, nullptr, nullptr);
}

void markPremultiplied(GstBuffer* buffer)
{
    if (!gst_buffer_get_custom_meta(buffer, premultiplied)) gst_buffer_add_custom_meta(buffer, premultiplied);
}

texture::Alpha alphaOf(GstBuffer* buffer)
{
    return buffer && gst_buffer_get_custom_meta(buffer, premultiplied) ? texture::Alpha::premultiplied
                                                                       : texture::Alpha::straight;
}

} // namespace vc::elements

static gboolean start(GstPlugin* plugin)
{
    using namespace vc::elements;
    GST_DEBUG_CATEGORY_INIT(texture_debug, "texture", 0, "textures in ordinary memory");
    registerAlphaMeta();
    return registerUploadAndDownload(plugin) && registerTestSource(plugin) &&
           registerConvertAndScale(plugin) && registerCompositor(plugin) && registerLiveCompositor(plugin) &&
           registerTransformation(plugin) && registerVideoSink(plugin) && registerToneCurves(plugin) &&
           registerBlur(plugin);
}

GST_PLUGIN_DEFINE(GST_VERSION_MAJOR, GST_VERSION_MINOR, texture,
                  "Mixing, scaling, converting and showing textures", start, VC_VERSION, VC_GST_LICENSE,
                  "Vireocast", "https://vireocast.invalid/")
