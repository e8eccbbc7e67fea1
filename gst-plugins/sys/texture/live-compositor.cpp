/*
qvxlivecompositor: mixes live textures at the pace of the clock, with or without inputs.

    gst-launch-1.0 d3d11testsrc is-live=true ! qvxlivecompositor ! identity eos-after=30 ! d3d11videosink

It has the pad and background properties of d3d11compositor. Unlike an aggregator it never blocks an input,
skips to the present when it is late, and can mix rarely or not at all ("frame-interval") without waking up.
The downstream caps set the output format. A stalled input keeps its last frame. While a source is replaced,
nothing beneath it is uncovered: see live-mixer.h.
A buffer without a timestamp is a still: it is shown on arrival and never waited for.

Signals, both from the mixing thread:
    "resume"  precedes the first frame after a pause; inputs that held frames back should deliver one now
    "late"    the mixer is about to skip frames, or does
*/
#include "live-mixer.h"
#include "platform/tsan.h"

namespace vc::elements {
namespace {

struct LiveCompositor {
    GstElement parent;
    std::optional<LiveMixer> mixer;
    gint padCount; // atomic
};
struct LiveCompositorClass {
    GstElementClass parent;
};
G_DEFINE_TYPE(LiveCompositor, vc_live_compositor, GST_TYPE_ELEMENT)

struct LivePad {
    GstPad parent;
    std::shared_ptr<LiveMixer::Input> input;
};
struct LivePadClass {
    GstPadClass parent;
};
G_DEFINE_TYPE(LivePad, vc_live_compositor_pad, GST_TYPE_PAD)

enum { LATENCY = 1, FRAME_INTERVAL };
enum { ZORDER = PadLayer::firstFreeId };

LiveMixer& mixerOf(gpointer element)
{
    return *static_cast<LiveCompositor*>(tsan::acquire(element))->mixer;
}

const std::shared_ptr<LiveMixer::Input>& inputOf(gpointer pad)
{
    return static_cast<LivePad*>(tsan::acquire(pad))->input;
}

// ---- sink pads

void setPadProperty(GObject* pad, guint id, const GValue* value, GParamSpec*)
{
    if (id != ZORDER) return inputOf(pad)->layer.set(id, value);
    if (const GstPtr<GstObject> parent{gst_object_get_parent(GST_OBJECT(pad))})
        mixerOf(parent.get()).setZOrder(*inputOf(pad), g_value_get_uint(value));
}

void getPadProperty(GObject* pad, guint id, GValue* value, GParamSpec*)
{
    if (id != ZORDER) return inputOf(pad)->layer.get(id, value);
    if (const GstPtr<GstObject> parent{gst_object_get_parent(GST_OBJECT(pad))})
        g_value_set_uint(value, mixerOf(parent.get()).zOrder(*inputOf(pad)));
}

void vc_live_compositor_pad_class_init(LivePadClass* type)
{
    auto* object = G_OBJECT_CLASS(type);
    object->set_property = setPadProperty;
    object->get_property = getPadProperty;
    object->finalize = [](GObject* pad) {
        std::destroy_at(&inputOf(pad));
        G_OBJECT_CLASS(vc_live_compositor_pad_parent_class)->finalize(pad);
    };
    PadLayer::install(object);
    g_object_class_install_property(
        object, ZORDER,
        g_param_spec_uint("zorder", "zorder", "Inputs with higher values lie on top", 0, G_MAXUINT, 0,
                          GParamFlags(G_PARAM_READWRITE | G_PARAM_STATIC_STRINGS)));
}

void vc_live_compositor_pad_init(LivePad* self)
{
    std::construct_at(&self->input, std::make_shared<LiveMixer::Input>());
    self->input->pad = &self->parent;
    tsan::release(self);
}

// The pad has its direction only after construction.
void setPadFunctions(GstPad* pad)
{
    GST_OBJECT_FLAG_SET(pad, GST_PAD_FLAG_NEED_PARENT);
    const auto chain = [](GstPad* pad, GstObject* parent, GstBuffer* buffer) {
        mixerOf(parent).push(*inputOf(pad), GstPtr<GstBuffer>(buffer));
        return GST_FLOW_OK;
    };
    const auto event = [](GstPad* pad, GstObject* parent, GstEvent* event) -> gboolean {
        return mixerOf(parent).handleEvent(*inputOf(pad), GstPtr<GstEvent>(event).get());
    };
    const auto query = [](GstPad* pad, GstObject*, GstQuery* query) -> gboolean {
        if (GST_QUERY_TYPE(query) != GST_QUERY_ALLOCATION) return answerFromTemplate(pad, query);
        gst_query_add_allocation_meta(query, GST_VIDEO_META_API_TYPE, nullptr);
        return TRUE;
    };
    gst_pad_set_chain_function(pad, chain);
    gst_pad_set_event_function(pad, event);
    gst_pad_set_query_function(pad, query);
}

GstPad* requestPad(GstElement* element, GstPadTemplate* padTemplate, const gchar* name, const GstCaps*)
{
    const int number = g_atomic_int_add(&reinterpret_cast<LiveCompositor*>(element)->padCount, 1);
    const std::string padName = name ? name : "sink_" + std::to_string(number);
    auto* pad = GST_PAD(g_object_new(vc_live_compositor_pad_get_type(), "name", padName.c_str(), "direction",
                                     GST_PAD_SINK, "template", padTemplate, nullptr));
    setPadFunctions(pad);
    if (!gst_element_add_pad(element, pad)) return nullptr;
    mixerOf(element).addInput(inputOf(pad));
    return pad;
}

void releasePad(GstElement* element, GstPad* pad)
{
    gst_pad_set_active(pad, FALSE);
    mixerOf(element).removeInput(inputOf(pad));
    gst_element_remove_pad(element, pad);
}

// ---- the element

gboolean sourceQuery(GstPad* pad, GstObject* parent, GstQuery* query)
{
    if (GST_QUERY_TYPE(query) != GST_QUERY_LATENCY) return answerFromTemplate(pad, query);
    gst_query_set_latency(query, TRUE, mixerOf(parent).maxDelay(), GST_CLOCK_TIME_NONE);
    return TRUE;
}

// Upstream events end here: nothing that a consumer asks for concerns the inputs.
gboolean sourceEvent(GstPad*, GstObject*, GstEvent* event)
{
    return GST_EVENT_TYPE(GstPtr<GstEvent>(event).get()) != GST_EVENT_SEEK;
}

GstStateChangeReturn changeState(GstElement* element, GstStateChange transition)
{
    const GstStateChangeReturn result =
        GST_ELEMENT_CLASS(vc_live_compositor_parent_class)->change_state(element, transition);
    if (result == GST_STATE_CHANGE_FAILURE) return result;
    LiveMixer& mixer = mixerOf(element);
    if (transition == GST_STATE_CHANGE_READY_TO_PAUSED) mixer.start();
    if (transition == GST_STATE_CHANGE_PAUSED_TO_READY) mixer.stop();
    mixer.setPlaying(GST_STATE_TRANSITION_NEXT(transition) == GST_STATE_PLAYING);
    return GST_STATE_TRANSITION_NEXT(transition) == GST_STATE_PAUSED ? GST_STATE_CHANGE_NO_PREROLL : result;
}

void setProperty(GObject* object, guint id, const GValue* value, GParamSpec*)
{
    LiveMixer& mixer = mixerOf(object);
    if (mixer.background.set(id, value)) return;
    if (id == LATENCY) mixer.setLatency(g_value_get_uint64(value));
    if (id == FRAME_INTERVAL) mixer.setInterval(g_value_get_int64(value));
}

void getProperty(GObject* object, guint id, GValue* value, GParamSpec*)
{
    LiveMixer& mixer = mixerOf(object);
    if (mixer.background.get(id, value)) return;
    if (id == LATENCY) g_value_set_uint64(value, mixer.latency());
    if (id == FRAME_INTERVAL) g_value_set_int64(value, mixer.interval());
}

void vc_live_compositor_class_init(LiveCompositorClass* type)
{
    auto* object = G_OBJECT_CLASS(type);
    object->set_property = setProperty;
    object->get_property = getProperty;
    object->finalize = [](GObject* self) {
        std::destroy_at(&reinterpret_cast<LiveCompositor*>(self)->mixer);
        G_OBJECT_CLASS(vc_live_compositor_parent_class)->finalize(self);
    };
    const auto flags = GParamFlags(G_PARAM_READWRITE | G_PARAM_STATIC_STRINGS);
    g_object_class_install_property(object, LATENCY,
                                    g_param_spec_uint64("latency", "latency",
                                                        "Nanoseconds by which every frame is mixed later", 0,
                                                        G_MAXINT64, 0, flags));
    g_object_class_install_property(
        object, FRAME_INTERVAL,
        g_param_spec_int64("frame-interval", "frame-interval",
                           "Nanoseconds between mixed frames; 0 for the full frame rate, -1 for no frames",
                           -1, G_MAXINT64, 0, flags));
    BackgroundSetting::install(object);
    for (const char* name : {"resume", "late"})
        g_signal_new(name, G_TYPE_FROM_CLASS(type), G_SIGNAL_RUN_LAST, 0, nullptr, nullptr, nullptr,
                     G_TYPE_NONE, 0);

    auto* element = GST_ELEMENT_CLASS(type);
    element->request_new_pad = requestPad;
    element->release_pad = releasePad;
    element->change_state = changeState;
    gst_element_class_add_static_pad_template_with_gtype(element, &mixerInputs,
                                                         vc_live_compositor_pad_get_type());
    gst_element_class_add_static_pad_template(element, &mixerSrc);
    gst_element_class_set_static_metadata(element, "Live texture compositor",
                                          "Filter/Editor/Video/Compositor",
                                          "Mixes live textures at the pace of the clock", "Quorvane");
}

void vc_live_compositor_init(LiveCompositor* self)
{
    GstPad* const output = gst_pad_new_from_static_template(&mixerSrc, "src");
    gst_pad_set_query_function(output, sourceQuery);
    gst_pad_set_event_function(output, sourceEvent);
    gst_element_add_pad(&self->parent, output);
    GST_OBJECT_FLAG_SET(self, GST_ELEMENT_FLAG_REQUIRE_CLOCK);
    std::construct_at(&self->mixer, std::in_place, &self->parent, output,
                      LiveMixer::Listener{[self] { g_signal_emit_by_name(self, "resume"); },
                                          [self] { g_signal_emit_by_name(self, "late"); }});
    tsan::release(self);
}

} // namespace

bool registerLiveCompositor(GstPlugin* plugin)
{
    return gst_element_register(plugin, "qvxlivecompositor", GST_RANK_NONE, vc_live_compositor_get_type());
}

} // namespace vc::elements
