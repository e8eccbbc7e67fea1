/*
d3d11compositor: mixes textures into one frame, live or as fast as they arrive.

    gst-launch-1.0 d3d11compositor name=mix background=3 sink_1::xpos=100 sink_1::alpha=0.5 ! d3d11videosink \
        d3d11testsrc num-buffers=30 ! mix.  d3d11testsrc num-buffers=30 pattern=18 ! mix.

Pads can be added and removed while it runs, each with its own size, frame rate and format. A stalled source
keeps its last frame; if another source is live, the output does not wait for it. Over a transparent
background the output is premultiplied.
*/
#include "layer.h"
#include <gst/video/gstvideoaggregator.h>

namespace vc::elements {
namespace {

struct CompositorPad {
    GstVideoAggregatorPad parent;
    PadLayer layer;
};
struct CompositorPadClass {
    GstVideoAggregatorPadClass parent;
};
G_DEFINE_TYPE(CompositorPad, vc_compositor_pad, GST_TYPE_VIDEO_AGGREGATOR_PAD)

PadLayer& layerOf(gpointer pad)
{
    return static_cast<CompositorPad*>(pad)->layer;
}

void vc_compositor_pad_class_init(CompositorPadClass* type)
{
    auto* object = G_OBJECT_CLASS(type);
    object->set_property = [](GObject* pad, guint id, const GValue* value, GParamSpec*) {
        layerOf(pad).set(id, value);
    };
    object->get_property = [](GObject* pad, guint id, GValue* value, GParamSpec*) {
        layerOf(pad).get(id, value);
    };
    object->finalize = [](GObject* pad) {
        std::destroy_at(&layerOf(pad));
        G_OBJECT_CLASS(vc_compositor_pad_parent_class)->finalize(pad);
    };
    PadLayer::install(object);
    type->parent.prepare_frame = [](GstVideoAggregatorPad* pad, GstVideoAggregator*, GstBuffer* buffer,
                                    GstVideoFrame* frame) -> gboolean {
        return mapForMixer(*frame, pad->info, buffer);
    };
}

void vc_compositor_pad_init(CompositorPad* pad)
{
    const Locked lock(pad);
    std::construct_at(&pad->layer);
}

struct Compositor {
    GstVideoAggregator parent;
    BackgroundSetting background;
    texture::Mixer mixer;
    EncoderCopies copies;
    gboolean keepBuffer;
};
struct CompositorClass {
    GstVideoAggregatorClass parent;
};

enum { KEEP_BUFFER = 1 };

void childProxy(gpointer interface, gpointer);
G_DEFINE_TYPE_WITH_CODE(Compositor, vc_compositor, GST_TYPE_VIDEO_AGGREGATOR,
                        G_IMPLEMENT_INTERFACE(GST_TYPE_CHILD_PROXY, childProxy))

// Called with the aggregator's own lock held, which releasing a pad takes too.
GstFlowReturn aggregateFrames(GstVideoAggregator* aggregator, GstBuffer* buffer)
{
    auto* self = reinterpret_cast<Compositor*>(aggregator);
    Composition composition;
    {
        const Locked lock(self);
        for (GList* pad = GST_ELEMENT(self)->sinkpads; pad; pad = pad->next) // sorted by zorder
            composition.add(layerOf(pad->data), layerOf(pad->data).settings(),
                            gst_video_aggregator_pad_get_prepared_frame(GST_VIDEO_AGGREGATOR_PAD(pad->data)));
    }
    return composition.render(GST_ELEMENT(self), self->background, self->mixer, self->copies,
                              aggregator->info, buffer)
               ? GST_FLOW_OK
               : GST_FLOW_ERROR;
}

// ---- caps

// Every pad accepts any size; the base class would require the size of the output.
gboolean sinkQuery(GstAggregator* aggregator, GstAggregatorPad* pad, GstQuery* query)
{
    return answerFromTemplate(GST_PAD(pad), query) ||
           GST_AGGREGATOR_CLASS(vc_compositor_parent_class)->sink_query(aggregator, pad, query);
}

gboolean proposeAllocation(GstAggregator*, GstAggregatorPad*, GstQuery*, GstQuery* query)
{
    gst_query_add_allocation_meta(query, GST_VIDEO_META_API_TYPE, nullptr);
    return TRUE;
}

// The base class would look for a format that all pads share.
GstCaps* updateCaps(GstVideoAggregator*, GstCaps* caps)
{
    return gst_caps_ref(caps);
}

// Fixates the fields that downstream left open: room for every layer, at the highest input frame rate.
GstCaps* fixateCaps(GstAggregator* aggregator, GstCaps* caps)
{
    int width = 1, height = 1, n = 0, d = 1;
    {
        const Locked lock(aggregator);
        for (GList* each = GST_ELEMENT(aggregator)->sinkpads; each; each = each->next) {
            auto* pad = static_cast<CompositorPad*>(each->data);
            const GstVideoInfo& info = pad->parent.info;
            if (!info.finfo || info.width <= 0) continue;
            if (info.fps_n > 0 && (!n || gst_util_fraction_compare(info.fps_n, info.fps_d, n, d) > 0))
                n = info.fps_n, d = info.fps_d;
            const PadLayer::Settings settings = pad->layer.settings();
            if (settings.ignore) continue;
            const texture::Rect place = settings.place(info.width, info.height).place;
            width = std::max(width, place.x + place.width);
            height = std::max(height, place.y + place.height);
        }
    }

    caps = gst_caps_make_writable(gst_caps_truncate(caps));
    GstStructure* structure = gst_caps_get_structure(caps, 0);
    if (gst_structure_has_field(structure, "framerate"))
        gst_structure_fixate_field_nearest_fraction(structure, "framerate", n ? n : 25, n ? d : 1);
    else
        gst_structure_set(structure, "framerate", GST_TYPE_FRACTION, n ? n : 25, n ? d : 1, nullptr);
    return fixateNearest(caps, width, height);
}

// ---- pads and properties

GstPad* requestPad(GstElement* element, GstPadTemplate* pads, const gchar* name, const GstCaps* caps)
{
    GstPad* pad = GST_ELEMENT_CLASS(vc_compositor_parent_class)->request_new_pad(element, pads, name, caps);
    if (!pad) return nullptr;
    g_object_set(pad, "repeat-after-eos", reinterpret_cast<Compositor*>(element)->keepBuffer, nullptr);
    gst_child_proxy_child_added(GST_CHILD_PROXY(element), G_OBJECT(pad), GST_OBJECT_NAME(pad));
    return pad;
}

void releasePad(GstElement* element, GstPad* pad)
{
    gst_child_proxy_child_removed(GST_CHILD_PROXY(element), G_OBJECT(pad), GST_OBJECT_NAME(pad));
    GST_ELEMENT_CLASS(vc_compositor_parent_class)->release_pad(element, pad);
}

void childProxy(gpointer interface, gpointer)
{
    auto* proxy = static_cast<GstChildProxyInterface*>(interface);
    proxy->get_children_count = [](GstChildProxy* self) {
        const Locked lock(self);
        return guint(GST_ELEMENT(self)->numsinkpads);
    };
    proxy->get_child_by_index = [](GstChildProxy* self, guint index) {
        const Locked lock(self);
        auto* pad = static_cast<GObject*>(g_list_nth_data(GST_ELEMENT(self)->sinkpads, index));
        if (pad) g_object_ref(pad);
        return pad;
    };
}

void setProperty(GObject* object, guint id, const GValue* value, GParamSpec*)
{
    auto* self = reinterpret_cast<Compositor*>(object);
    if (self->background.set(id, value)) return;
    self->keepBuffer = g_value_get_boolean(value);
    const auto each = [](GstElement*, GstPad* pad, gpointer keep) -> gboolean {
        g_object_set(pad, "repeat-after-eos", GPOINTER_TO_INT(keep), nullptr);
        return TRUE;
    };
    gst_element_foreach_sink_pad(GST_ELEMENT(self), each, GINT_TO_POINTER(self->keepBuffer));
}

void getProperty(GObject* object, guint id, GValue* value, GParamSpec*)
{
    auto* self = reinterpret_cast<Compositor*>(object);
    if (!self->background.get(id, value)) g_value_set_boolean(value, self->keepBuffer);
}

void finalize(GObject* object)
{
    auto* self = reinterpret_cast<Compositor*>(object);
    std::destroy_at(&self->background);
    std::destroy_at(&self->mixer);
    std::destroy_at(&self->copies);
    G_OBJECT_CLASS(vc_compositor_parent_class)->finalize(object);
}

void vc_compositor_class_init(CompositorClass* type)
{
    auto* object = G_OBJECT_CLASS(type);
    object->set_property = setProperty;
    object->get_property = getProperty;
    object->finalize = finalize;
    g_object_class_install_property(
        object, KEEP_BUFFER,
        g_param_spec_boolean("keep-buffer", "Keep the last frame",
                             "Go on showing the last frame of a source that ended", FALSE,
                             GParamFlags(G_PARAM_READWRITE | G_PARAM_STATIC_STRINGS)));
    BackgroundSetting::install(object);

    auto* element = GST_ELEMENT_CLASS(type);
    element->request_new_pad = requestPad;
    element->release_pad = releasePad;
    gst_element_class_add_static_pad_template_with_gtype(element, &mixerInputs, vc_compositor_pad_get_type());
    gst_element_class_add_static_pad_template_with_gtype(element, &mixerSrc, GST_TYPE_AGGREGATOR_PAD);
    gst_element_class_set_static_metadata(element, "Texture compositor", "Filter/Editor/Video/Compositor",
                                          "Mixes textures into one frame", "Quorvane");
    auto* aggregator = GST_AGGREGATOR_CLASS(type);
    aggregator->sink_query = sinkQuery;
    aggregator->propose_allocation = proposeAllocation;
    aggregator->fixate_src_caps = fixateCaps;
    auto* video = GST_VIDEO_AGGREGATOR_CLASS(type);
    video->update_caps = updateCaps;
    video->aggregate_frames = aggregateFrames;
}

void vc_compositor_init(Compositor* self)
{
    const Locked lock(self);
    std::construct_at(&self->background);
    std::construct_at(&self->mixer);
    std::construct_at(&self->copies);
}

} // namespace

bool registerCompositor(GstPlugin* plugin)
{
    return gst_element_register(plugin, "d3d11compositor", GST_RANK_NONE, vc_compositor_get_type());
}

} // namespace vc::elements
