#include "gst-plugins/src/videocommon/element.h"
#include "platform/gst/path.h"
#include "platform/log/log.h"
#include <atomic>
#include <gst/video/gstvideofilter.h>
#include <mutex>

namespace vc::video {
namespace {

constexpr const char* templateCaps =
    "video/x-raw(memory:D3D11Memory), format=(string){ BGRA, RGBA, RGB10A2_LE }, width=(int)[ 1, 16384 ], "
    "height=(int)[ 1, 16384 ], framerate=(fraction)[ 0, max ]";

struct State {
    const Description& description;
    elements::Published<Settings> settings;
    std::unique_ptr<Effect> effect;
    std::atomic<int> adapter = -1;           // only stored: frames are in system memory
    std::mutex assigning;                    // keeps the calls of Effect::assigned in order
    std::shared_ptr<const Settings> applied; // what the effect was last updated with; streaming thread only
    std::atomic<GstClockTime> delay = 0;     // the time that a frame takes, as of the slowest recent ones
};

struct Instance {
    GstVideoFilter parent;
    State* state;
};
struct Class {
    GstVideoFilterClass parent;
    const Description* description;
};

GObjectClass* parentClass;
GstBaseTransformClass* transformClass; // of the parent

State& stateOf(void* object)
{
    return *static_cast<Instance*>(object)->state;
}

GstFlowReturn transformFrame(GstVideoFilter* filter, GstVideoFrame* in, GstVideoFrame* out)
{
    State& state = stateOf(filter);
    const GstClockTime start = gst_util_get_timestamp();
    try {
        if (auto current = state.settings.get(); current != state.applied) {
            state.effect->update(*current);
            state.applied = std::move(current);
        }
        state.effect->process(viewOf(*in), viewOf(*out), in->buffer);
    } catch (const std::exception& error) {
        VC_LOG(Warning, "%s cannot process a frame: %s", state.description.factory, error.what());
        return GST_FLOW_ERROR;
    }
    state.delay = std::max(gst_util_get_timestamp() - start, state.delay * 63 / 64);
    return GST_FLOW_OK;
}

// A mixer waits for frames as long as the latency says, so a slow effect stays in step with the sound.
gboolean handleQuery(GstBaseTransform* transform, GstPadDirection direction, GstQuery* query)
{
    if (!transformClass->query(transform, direction, query)) return FALSE;
    if (GST_QUERY_TYPE(query) != GST_QUERY_LATENCY) return TRUE;
    gboolean live = FALSE;
    GstClockTime least = 0, most = GST_CLOCK_TIME_NONE;
    gst_query_parse_latency(query, &live, &least, &most);
    const GstClockTime own = stateOf(transform).delay;
    gst_query_set_latency(query, live, least + own, GST_CLOCK_TIME_IS_VALID(most) ? most + own : most);
    return TRUE;
}

GstCaps* transformCaps(GstBaseTransform* transform, GstPadDirection from, GstCaps* caps, GstCaps* filter)
{
    const State& state = stateOf(transform);
    GstPtr<GstCaps> result(gst_caps_copy(caps));
    if (const Size size = state.effect->outputSize(*state.settings.get()); size.width && size.height) {
        for (guint i = 0; i < gst_caps_get_size(result.get()); ++i) {
            GstStructure* const fields = gst_caps_get_structure(result.get(), i);
            if (from == GST_PAD_SINK) {
                gst_structure_set(fields, "width", G_TYPE_INT, size.width, "height", G_TYPE_INT, size.height,
                                  nullptr);
                continue;
            }
            gst_structure_set(fields, "width", GST_TYPE_INT_RANGE, 1, G_MAXINT, "height", GST_TYPE_INT_RANGE,
                              1, G_MAXINT, nullptr);
            if (gst_structure_has_field(fields, "pixel-aspect-ratio"))
                gst_structure_set(fields, "pixel-aspect-ratio", GST_TYPE_FRACTION_RANGE, 1, G_MAXINT,
                                  G_MAXINT, 1, nullptr);
        }
    }
    return filter ? gst_caps_intersect_full(filter, result.get(), GST_CAPS_INTERSECT_FIRST)
                  : result.release();
}

enum : guint { adapterId = 1, firstId };

void setProperty(GObject* object, guint id, const GValue* value, GParamSpec*)
{
    State& state = stateOf(object);
    if (id == adapterId) return state.adapter.store(g_value_get_int(value));
    bool resized;
    {
        const std::lock_guard lock(state.assigning);
        const auto previous = state.settings.get();
        Settings next = *previous;
        next.set(id - firstId, value);
        state.settings.publish(next);
        state.effect->assigned(state.description.properties[id - firstId].label.name, next);
        resized = state.effect->outputSize(next) != state.effect->outputSize(*previous);
    }
    if (resized) gst_base_transform_reconfigure_src(GST_BASE_TRANSFORM(object));
}

void getProperty(GObject* object, guint id, GValue* value, GParamSpec*)
{
    const State& state = stateOf(object);
    if (id == adapterId) return g_value_set_int(value, state.adapter);
    state.settings.get()->get(id - firstId, value);
}

void initObjectClass(GObjectClass* object, const Description& description)
{
    object->set_property = setProperty;
    object->get_property = getProperty;
    object->finalize = [](GObject* self) {
        delete &stateOf(self);
        parentClass->finalize(self);
    };
    g_object_class_install_property(
        object, adapterId,
        g_param_spec_int("adapter", "Adapter", "Adapter index for creating device (-1 for default)", -1,
                         G_MAXINT, -1,
                         GParamFlags(G_PARAM_READWRITE | GST_PARAM_MUTABLE_READY | G_PARAM_STATIC_STRINGS)));
    elements::installProperties(object, firstId, description.properties);
    if (description.addSignals) description.addSignals(G_TYPE_FROM_CLASS(object));
}

void initClass(void* type, void* data)
{
    const auto& description = *static_cast<const Description*>(data);
    static_cast<Class*>(type)->description = &description;
    parentClass = G_OBJECT_CLASS(g_type_class_peek_parent(type));
    transformClass = GST_BASE_TRANSFORM_CLASS(parentClass);
    initObjectClass(G_OBJECT_CLASS(type), description);

    auto* element = GST_ELEMENT_CLASS(type);
    gst_element_class_set_static_metadata(element, description.longName, "Filter/Effect/Video",
                                          description.description, "Quorvane");
    const GstPtr<GstCaps> caps(gst_caps_from_string(templateCaps));
    gst_element_class_add_pad_template(
        element, gst_pad_template_new("sink", GST_PAD_SINK, GST_PAD_ALWAYS, caps.get()));
    gst_element_class_add_pad_template(element,
                                       gst_pad_template_new("src", GST_PAD_SRC, GST_PAD_ALWAYS, caps.get()));

    auto* transform = GST_BASE_TRANSFORM_CLASS(type);
    transform->transform_caps = transformCaps;
    transform->query = handleQuery;
    transform->start = [](GstBaseTransform* self) -> gboolean {
        stateOf(self).applied.reset();
        stateOf(self).effect->start();
        return TRUE;
    };
    transform->stop = [](GstBaseTransform* self) -> gboolean {
        stateOf(self).effect->stop();
        return TRUE;
    };

    auto* filter = GST_VIDEO_FILTER_CLASS(type);
    if (description.inPlace)
        filter->transform_frame_ip = [](GstVideoFilter* self, GstVideoFrame* frame) {
            return transformFrame(self, frame, frame);
        };
    else
        filter->transform_frame = transformFrame;
}

void initInstance(GTypeInstance* instance, void* type)
{
    const Description& description = *static_cast<Class*>(type)->description;
    reinterpret_cast<Instance*>(instance)->state =
        new State{description, elements::Published(Settings(description.properties)),
                  description.create(reinterpret_cast<GstElement*>(instance))};
}

} // namespace

Frame viewOf(const GstVideoFrame& frame)
{
    const GstVideoFormat format = GST_VIDEO_FRAME_FORMAT(&frame);
    return {static_cast<uint8_t*>(GST_VIDEO_FRAME_PLANE_DATA(&frame, 0)),
            GST_VIDEO_FRAME_PLANE_STRIDE(&frame, 0), GST_VIDEO_FRAME_WIDTH(&frame),
            GST_VIDEO_FRAME_HEIGHT(&frame),
            format == GST_VIDEO_FORMAT_BGRA   ? Format::bgra
            : format == GST_VIDEO_FORMAT_RGBA ? Format::rgba
                                              : Format::rgb10a2};
}

bool registerElement(GstPlugin* plugin, const Description& description)
{
    registerPathDeserializer();
    GTypeInfo info = {};
    info.class_size = sizeof(Class);
    info.class_init = initClass;
    info.class_data = &description;
    info.instance_size = sizeof(Instance);
    info.instance_init = initInstance;
    const GType type =
        g_type_register_static(GST_TYPE_VIDEO_FILTER, description.typeName, &info, GTypeFlags(0));
    return gst_element_register(plugin, description.factory, GST_RANK_NONE, type);
}

} // namespace vc::video
