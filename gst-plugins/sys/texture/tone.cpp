/*
qvxd3d11hdr2sdr: tone-maps HDR textures (BT.2020, PQ) to SDR. "max-luminance" is the luminance in nits that
becomes white; 0 means 1000.

    gst-launch-1.0 d3d11testsrc num-buffers=30 ! qvxd3d11sdr2hdr ! qvxd3d11hdr2sdr max-luminance=600 ! \
        d3d11videosink

qvxd3d11sdr2hdr: converts SDR textures for an HDR mix. At an "exposure" of 0.6 their white has 203 nits, the
HDR reference white.

    gst-launch-1.0 d3d11testsrc num-buffers=30 ! qvxd3d11sdr2hdr exposure=0.6 ! d3d11download ! \
        video/x-raw,format=RGB10A2_LE ! fakesink
*/
#include "texture-element.h"
#include <gst/video/gstvideofilter.h>
#include <utility>

namespace vc::elements {
namespace {

struct Tone {
    GstVideoFilter parent;
    double value; // guarded by the object lock, as `changed`
    gboolean changed;
    texture::ToneCurve* curve; // streaming thread
};

constexpr char hdr[] = TEXTURE_CAPS("RGB10A2_LE");
GstStaticPadTemplate hdrSink =
    GST_STATIC_PAD_TEMPLATE("sink", GST_PAD_SINK, GST_PAD_ALWAYS, GST_STATIC_CAPS(hdr));
GstStaticPadTemplate hdrSrc =
    GST_STATIC_PAD_TEMPLATE("src", GST_PAD_SRC, GST_PAD_ALWAYS, GST_STATIC_CAPS(hdr));
GstStaticPadTemplate sdrSink =
    GST_STATIC_PAD_TEMPLATE("sink", GST_PAD_SINK, GST_PAD_ALWAYS, GST_STATIC_CAPS(TEXTURE_CAPS("BGRA")));
// 10 bits first: a downstream appsrc with fixed caps expects the upstream format.
GstStaticPadTemplate sdrSrc = GST_STATIC_PAD_TEMPLATE("src", GST_PAD_SRC, GST_PAD_ALWAYS,
                                                      GST_STATIC_CAPS(TEXTURE_CAPS("{ RGB10A2_LE, BGRA }")));

template <bool toSdr>
GstCaps* transformCaps(GstBaseTransform*, GstPadDirection from, GstCaps* caps, GstCaps* filter)
{
    auto* other = from == GST_PAD_SINK ? (toSdr ? &sdrSrc : &hdrSrc) : (toSdr ? &hdrSink : &sdrSink);
    const GstPtr<GstCaps> formats(gst_static_pad_template_get_caps(other)), open(gst_caps_copy(caps));
    for (guint i = 0; i < gst_caps_get_size(open.get()); ++i)
        gst_structure_remove_fields(gst_caps_get_structure(open.get(), i), "format", "colorimetry",
                                    "mastering-display-info", "content-light-level", nullptr);
    return applyFilter(gst_caps_intersect_full(open.get(), formats.get(), GST_CAPS_INTERSECT_FIRST), filter);
}

template <bool toSdr>
GstFlowReturn transformFrame(GstVideoFilter* filter, GstVideoFrame* in, GstVideoFrame* out)
{
    auto* self = reinterpret_cast<Tone*>(filter);
    bool changed;
    float value;
    {
        const Locked lock(self);
        changed = std::exchange(self->changed, FALSE);
        value = float(self->value);
    }
    if (changed)
        *self->curve = toSdr ? texture::ToneCurve::toSdr(value > 0 ? value : 1000)
                             : texture::ToneCurve::toHdr(value / .6f * 203);
    self->curve->apply(picture(*in), picture(*out));
    return GST_FLOW_OK;
}

void setProperty(GObject* object, guint, const GValue* value, GParamSpec*)
{
    auto* self = reinterpret_cast<Tone*>(object);
    const Locked lock(self);
    self->value = G_VALUE_HOLDS_FLOAT(value) ? double(g_value_get_float(value)) : g_value_get_double(value);
    self->changed = TRUE;
}

void getProperty(GObject* object, guint, GValue* value, GParamSpec*)
{
    auto* self = reinterpret_cast<Tone*>(object);
    const Locked lock(self);
    if (G_VALUE_HOLDS_FLOAT(value))
        g_value_set_float(value, float(self->value));
    else
        g_value_set_double(value, self->value);
}

gpointer parentClass = nullptr;

void finalize(GObject* object)
{
    delete reinterpret_cast<Tone*>(object)->curve;
    G_OBJECT_CLASS(parentClass)->finalize(object);
}

template <bool toSdr>
void classInit(gpointer type, gpointer)
{
    parentClass = g_type_class_peek_parent(type); // the same for both
    auto* object = G_OBJECT_CLASS(type);
    object->set_property = setProperty;
    object->get_property = getProperty;
    object->finalize = finalize;
    const auto flags = GParamFlags(G_PARAM_READWRITE | G_PARAM_STATIC_STRINGS);
    if (toSdr)
        g_object_class_install_property(object, 1,
                                        g_param_spec_float("max-luminance", "Brightest light",
                                                           "Light that becomes white, in nits; 0 for 1000", 0,
                                                           10000, 0, flags));
    else
        g_object_class_install_property(object, 1,
                                        g_param_spec_double("exposure", "Exposure",
                                                            "Brightness; at 0.6 white has 203 nits", 0, 10,
                                                            .6, flags));
    auto* element = GST_ELEMENT_CLASS(type);
    gst_element_class_add_static_pad_template(element, toSdr ? &hdrSink : &sdrSink);
    gst_element_class_add_static_pad_template(element, toSdr ? &sdrSrc : &hdrSrc);
    gst_element_class_set_static_metadata(
        element, toSdr ? "HDR to SDR" : "SDR to HDR", "Filter/Converter/Video",
        toSdr ? "Fits HDR textures to ordinary displays" : "Fits ordinary textures into an HDR mix",
        "Quorvane");
    auto* transform = GST_BASE_TRANSFORM_CLASS(type);
    transform->transform_caps = transformCaps<toSdr>;
    transform->passthrough_on_same_caps = FALSE;
    transform->decide_allocation = decideOnPool;
    GST_VIDEO_FILTER_CLASS(type)->transform_frame = transformFrame<toSdr>;
}

template <bool toSdr>
void init(GTypeInstance* instance, gpointer)
{
    auto* self = reinterpret_cast<Tone*>(instance);
    const Locked lock(self);
    self->value = toSdr ? 0 : .6;
    self->changed = TRUE;
    self->curve = new texture::ToneCurve;
}

template <bool toSdr>
GType type(const char* name)
{
    return g_type_register_static_simple(GST_TYPE_VIDEO_FILTER, name, sizeof(GstVideoFilterClass),
                                         classInit<toSdr>, sizeof(Tone), init<toSdr>, GTypeFlags(0));
}

} // namespace

bool registerToneCurves(GstPlugin* plugin)
{
    return gst_element_register(plugin, "qvxd3d11hdr2sdr", GST_RANK_NONE, type<true>("VcTextureHdrToSdr")) &&
           gst_element_register(plugin, "qvxd3d11sdr2hdr", GST_RANK_NONE, type<false>("VcTextureSdrToHdr"));
}

} // namespace vc::elements
