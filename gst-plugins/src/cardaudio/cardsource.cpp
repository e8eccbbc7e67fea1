#include "cardsource.h"
#include "platform/devices/sound.h"
#include <condition_variable>
#include <deque>
#include <mutex>

namespace vc::cardaudio {
namespace {

using devices::SoundCapture;

enum Property { DevicePath = 1, CheckAvailable };
constexpr std::size_t maxQueuedBuffers = 200; // at least 2 s; beyond that the oldest are dropped

struct State {
    std::mutex mutex;
    std::condition_variable changed;
    std::string endpoint;
    std::deque<GstPtr<GstBuffer>> queue;
    bool playing = false, pausing = false;
    bool interrupted = false;
    bool lost = false;
    // Touched by the streaming thread, or while there is none. Its callbacks take the mutex.
    std::unique_ptr<SoundCapture> capture;

    template <class Change>
    void update(Change change)
    {
        const std::lock_guard guard(mutex);
        change();
        changed.notify_all();
    }
    std::string currentEndpoint()
    {
        const std::lock_guard guard(mutex);
        return endpoint;
    }
};

struct Source {
    GstPushSrc parent;
    State* state;
};
struct SourceClass {
    GstPushSrcClass parent;
    const Kind* kind;
};

State& stateOf(void* object)
{
    return *static_cast<Source*>(object)->state;
}

const Kind& kindOf(void* object)
{
    return *reinterpret_cast<SourceClass*>(G_OBJECT_GET_CLASS(object))->kind;
}

template <class Class>
Class* parentClass()
{
    return static_cast<Class*>(g_type_class_peek(GST_TYPE_PUSH_SRC));
}

// Stamps the buffers so that the last one ends `age` ago, even if the streaming thread takes it late.
void enqueue(GstBaseSrc* source, std::vector<GstPtr<GstBuffer>> buffers, GstClockTimeDiff age)
{
    const GstClockTime now = gst_element_get_current_running_time(GST_ELEMENT(source));
    if (buffers.empty() || !GST_CLOCK_TIME_IS_VALID(now)) return;
    for (const auto& buffer : buffers) age += GstClockTimeDiff(GST_BUFFER_DURATION(buffer.get()));
    State& state = stateOf(source);
    state.update([&] {
        for (auto& buffer : buffers) {
            GST_BUFFER_PTS(buffer.get()) =
                GstClockTime(std::max(GstClockTimeDiff(now) - age, GstClockTimeDiff{0}));
            age -= GstClockTimeDiff(GST_BUFFER_DURATION(buffer.get()));
            if (state.playing) state.queue.push_back(std::move(buffer));
            if (state.queue.size() > maxQueuedBuffers) state.queue.pop_front();
        }
    });
}

gboolean setCaps(GstBaseSrc* source, GstCaps* caps)
try {
    int rate = 0, channels = 0;
    gst_structure_get(gst_caps_get_structure(caps, 0), "rate", G_TYPE_INT, &rate, "channels", G_TYPE_INT,
                      &channels, nullptr);
    State& state = stateOf(source);
    state.capture.reset();
    state.update([&] {
        state.queue.clear();
        state.lost = false;
    });
    state.capture = std::make_unique<SoundCapture>(
        state.currentEndpoint(), kindOf(source).sampleType, rate, channels,
        [source, pack = kindOf(source).makePacker(rate, channels)](auto bytes, std::chrono::nanoseconds age) {
            enqueue(source, pack(bytes), age.count());
        },
        [&state] { state.update([&] { state.lost = true; }); });
    return TRUE;
} catch (const std::runtime_error& error) {
    GST_ELEMENT_ERROR(source, RESOURCE, OPEN_READ, ("%s", error.what()), (nullptr));
    return FALSE;
}

GstCaps* fixate(GstBaseSrc* source, GstCaps* caps)
{
    caps = gst_caps_make_writable(gst_caps_truncate(caps));
    gst_structure_fixate_field_nearest_int(gst_caps_get_structure(caps, 0), "rate", 48000);
    gst_structure_fixate_field_nearest_int(gst_caps_get_structure(caps, 0), "channels", 2);
    return parentClass<GstBaseSrcClass>()->fixate(source, caps);
}

GstFlowReturn create(GstPushSrc* source, GstBuffer** buffer)
{
    State& state = stateOf(source);
    std::unique_lock lock(state.mutex);
    state.changed.wait(lock, [&] { return state.interrupted || state.lost || !state.queue.empty(); });
    if (state.interrupted) return GST_FLOW_FLUSHING;
    if (state.queue.empty()) {
        lock.unlock();
        GST_ELEMENT_ERROR(source, RESOURCE, NOT_FOUND, ("The device was removed."), (nullptr));
        // GST_FLOW_ERROR would add a second error and an EOS, which also ends the graphs that read this
        // source.
        return GST_FLOW_FLUSHING;
    }
    *buffer = state.queue.front().release();
    state.queue.pop_front();
    return GST_FLOW_OK;
}

gboolean query(GstBaseSrc* source, GstQuery* query)
{
    if (GST_QUERY_TYPE(query) != GST_QUERY_LATENCY)
        return parentClass<GstBaseSrcClass>()->query(source, query);
    constexpr std::chrono::nanoseconds fragment =
        std::chrono::ceil<std::chrono::nanoseconds>(SoundCapture::fragment);
    gst_query_set_latency(query, TRUE, kindOf(source).duration + fragment.count(), GST_CLOCK_TIME_NONE);
    return TRUE;
}

GstStateChangeReturn changeState(GstElement* element, GstStateChange transition)
{
    State& state = stateOf(element);
    state.update([&] {
        state.playing = GST_STATE_TRANSITION_NEXT(transition) == GST_STATE_PLAYING;
        state.pausing = transition == GST_STATE_CHANGE_PLAYING_TO_PAUSED;
        if (!state.playing) state.queue.clear();
    });
    const auto result = parentClass<GstElementClass>()->change_state(element, transition);
    state.update([&] { state.pausing = false; });
    return result;
}

// During a pause, create() goes on waiting: if it returned only after the element plays again, the base class
// would end the streaming thread.
template <bool on>
gboolean interrupt(GstBaseSrc* source)
{
    State& state = stateOf(source);
    state.update([&] { state.interrupted = on && !state.pausing; });
    return TRUE;
}

// A microphone's whole path is "interface&&endpoint"; the endpoint alone is accepted too.
void setDevicePath(GObject* self, guint, const GValue* value, GParamSpec*)
{
    const std::string path = g_value_get_string(value) ? g_value_get_string(value) : "";
    const std::size_t separator = path.rfind("&&");
    State& state = stateOf(self);
    state.update([&] { state.endpoint = separator == path.npos ? path : path.substr(separator + 2); });
}

void checkAvailable(GObject* self, guint, GValue* value, GParamSpec*)
{
    const std::string endpoint = stateOf(self).currentEndpoint();
    g_value_set_boolean(value, !endpoint.empty() && devices::SoundServer::instance().formatOf(
                                                        devices::SoundKind::Source, endpoint));
}

void initClass(gpointer typeClass, gpointer data)
{
    const Kind& kind = *(static_cast<SourceClass*>(typeClass)->kind = static_cast<const Kind*>(data));
    auto* const object = G_OBJECT_CLASS(typeClass);
    object->set_property = setDevicePath;
    object->get_property = checkAvailable;
    object->finalize = [](GObject* self) {
        delete &stateOf(self);
        parentClass<GObjectClass>()->finalize(self);
    };
    g_object_class_install_property(
        object, DevicePath,
        g_param_spec_string("device-path", "Device path", "Device path", "",
                            GParamFlags(G_PARAM_WRITABLE | G_PARAM_STATIC_STRINGS)));
    if (kind.hasAvailabilityCheck)
        g_object_class_install_property(
            object, CheckAvailable,
            g_param_spec_boolean("check-available", "Check device availability", "Check device availability",
                                 TRUE, GParamFlags(G_PARAM_READABLE | G_PARAM_STATIC_STRINGS)));

    auto* const element = GST_ELEMENT_CLASS(typeClass);
    const GstPtr<GstCaps> caps(gst_caps_from_string(kind.caps));
    GST_MINI_OBJECT_FLAG_SET(caps.get(), GST_MINI_OBJECT_FLAG_MAY_BE_LEAKED);
    gst_element_class_add_pad_template(element,
                                       gst_pad_template_new("src", GST_PAD_SRC, GST_PAD_ALWAYS, caps.get()));
    gst_element_class_set_static_metadata(element, kind.longName, "Source/Audio", kind.description,
                                          "Quorvane");
    element->change_state = changeState;

    auto* const source = GST_BASE_SRC_CLASS(typeClass);
    source->fixate = fixate;
    source->set_caps = setCaps;
    source->query = query;
    source->unlock = interrupt<true>;
    source->unlock_stop = interrupt<false>;
    source->stop = [](GstBaseSrc* self) -> gboolean {
        stateOf(self).capture.reset();
        return TRUE;
    };
    GST_PUSH_SRC_CLASS(typeClass)->create = create;
}

void initInstance(GTypeInstance* instance, gpointer)
{
    reinterpret_cast<Source*>(instance)->state = new State;
    gst_base_src_set_live(GST_BASE_SRC(instance), TRUE);
    gst_base_src_set_format(GST_BASE_SRC(instance), GST_FORMAT_TIME);
}

} // namespace

Packer packSamples(int bytesPerSecond)
{
    return [=](std::span<const std::uint8_t> bytes) {
        std::vector<GstPtr<GstBuffer>> buffers;
        buffers.emplace_back(gst_buffer_new_memdup(bytes.data(), bytes.size()));
        GST_BUFFER_DURATION(buffers[0].get()) =
            gst_util_uint64_scale_int(bytes.size(), GST_SECOND, bytesPerSecond);
        return buffers;
    };
}

GType registerType(const Kind& kind)
{
    const GTypeInfo info{.class_size = sizeof(SourceClass),
                         .class_init = initClass,
                         .class_data = &kind,
                         .instance_size = sizeof(Source),
                         .instance_init = initInstance};
    return g_type_register_static(GST_TYPE_PUSH_SRC, kind.typeName, &info, GTypeFlags(0));
}

} // namespace vc::cardaudio
