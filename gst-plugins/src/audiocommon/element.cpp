#include "gst-plugins/src/audiocommon/element.h"
#include "gst-plugins/src/audiocommon/reblocker.h"
#include "platform/gst/path.h"
#include "platform/gst/ptr.h"
#include "platform/log/log.h"
#include <algorithm>
#include <array>
#include <atomic>
#include <cmath>
#include <mutex>
#include <thread>
#include <utility>
#include <xmmintrin.h>

namespace vc::audio {

constexpr int fadeFrames = 480; // a shorter fade clicks

constexpr const char* caps =
    "audio/x-raw, format=(string)F32LE,rate=48000,layout=(string)interleaved,channels=(int) [1, 2];";

// The state of an element instance. Two locks, taken in this order:
// - `setting` serialises setters and may be held long. The streaming thread takes it only when the caps
//   change the channel count.
// - `running` is held while a buffer is processed and while the engine is swapped.
struct Element {
    explicit Element(const Description& description)
        : description(description), settings(Settings(description.properties))
    {
    }

    void set(size_t property, const GValue* value);
    void setChannels(int channels);
    void bypass(bool on);
    bool isBypassed();
    void rebuild();
    void exchange(std::unique_ptr<Engine> next, int nextChannels);
    void publish(Settings next);

    void process(std::span<float> samples);
    void processSlice(std::span<float> samples);
    GstBuffer* processBlocks(GstBuffer* buffer);
    GstBuffer* drain();

    const Description& description;
    std::mutex setting, running;
    elements::Published<Settings> settings;
    std::atomic<bool> changed = false; // the engine has not seen the latest settings
    std::atomic<bool> wholeBlocks = false;
    std::atomic<int> delay = 0; // of the engine, in frames
    int announcedDelay = 0;     // streaming thread only

    // Guarded by `running`. Without an engine the audio passes through.
    std::unique_ptr<Engine> engine, previous;
    int channels = 0;      // what both were built for
    int faded = 0;         // crossfade position; `previous` runs until it reaches fadeFrames
    bool flowing = false;  // sound has come
    bool bypassed = false; // under `setting`, as is the next one
    bool failed = false;   // the engine is not what the settings ask for

    std::atomic<int> streamChannels = 0; // from the caps; 0 before them
    Reblocker waiting;                   // streaming thread only, as is the rest
    using Planar = std::array<std::array<float, blockFrames>, 2>;
    Planar planar, old;
};

// ---- setters' side

void Element::publish(Settings next)
{
    settings.publish(std::move(next));
    changed = true;
}

void Element::set(size_t property, const GValue* value)
{
    std::lock_guard lock(setting);
    const bool rebuilds = description.properties[property].rebuilds;
    Settings next = *settings.get();
    // The file of a failed engine may have appeared since.
    if (!next.set(property, value) && !(rebuilds && (failed || !engine))) return;
    publish(std::move(next));
    if (rebuilds) rebuild();
}

void Element::setChannels(int count)
{
    // Check without the lock first: a setter may be building an engine, and the streaming thread calls this
    // too.
    if (settings.get()->channels() == count) return;
    std::lock_guard lock(setting);
    Settings next = *settings.get();
    next.channels_ = count;
    publish(std::move(next));
    rebuild();
}

void Element::bypass(bool on)
{
    std::lock_guard lock(setting);
    if (std::exchange(bypassed, on) != on) rebuild();
}

void Element::rebuild()
{
    const auto current = settings.get();
    if (!current->channels()) return;
    std::unique_ptr<Engine> made;
    failed = false;
    try {
        if (!bypassed) made = description.create(*current);
        if (made) made->update(*current);
    } catch (const std::exception& error) {
        made.reset();
        failed = true;
        VC_LOG(Warning, "%s cannot be set up: %s", description.factory, error.what());
    }
    // A disguised voice must not become the speaker's own because a file is missing.
    if (failed && engine && channels == current->channels()) return;
    exchange(std::move(made), current->channels());
}

bool Element::isBypassed()
{
    std::scoped_lock lock(setting, running);
    return bypassed && (!previous || faded >= fadeFrames);
}

/// Returns after the crossfade. The old engine is destroyed here, not on the streaming thread. If the stream
/// stalls, it finishes the crossfade when it resumes, and the old engine is kept until the next exchange.
void Element::exchange(std::unique_ptr<Engine> next, int nextChannels)
{
    using namespace std::chrono_literals;
    const bool nextWhole = next && next->wholeBlocks();
    if (nextWhole) wholeBlocks = true;
    std::unique_ptr<Engine> ended, replaced; // destroyed after the lock is released
    std::unique_lock lock(running);
    const bool fades = flowing && channels == nextChannels && (engine || previous || next);
    replaced = std::exchange(engine, std::move(next));
    // Until a crossfade begins, only the previous engine is heard.
    if (faded > 0) std::swap(previous, replaced);
    channels = nextChannels;
    faded = engine ? -engine->lag() : 0;
    // Devices deliver up to 50 ms at once. The time-out keeps a stalled stream from blocking the setter.
    const auto end = std::chrono::steady_clock::now() + 100ms;
    while (fades && faded < fadeFrames && std::chrono::steady_clock::now() < end) {
        lock.unlock();
        std::this_thread::sleep_for(2ms);
        lock.lock();
    }
    if (fades && faded < fadeFrames) return;
    ended = std::exchange(previous, nullptr);
    lock.unlock();
    wholeBlocks = nextWhole;
}

// ---- streaming thread

static void run(Engine* engine, Block block)
{
    // A block-based engine may be swapped in while a buffer of another size is being processed.
    if (engine && (!engine->wholeBlocks() || block[0].size() == blockFrames)) engine->process(block);
}

void Element::processSlice(std::span<float> samples)
{
    const size_t count = size_t(channels), frames = samples.size() / count;
    std::array<Channel, 2> now, before;
    for (size_t i = 0; i < count; ++i) {
        now[i] = {planar[i].data(), frames};
        before[i] = {old[i].data(), frames};
        // A NaN would stay in the state of most effects for ever.
        for (size_t at = 0; at < frames; ++at) {
            const float sample = samples[at * count + i];
            now[i][at] = std::isfinite(sample) ? sample : 0;
        }
    }
    const bool fades = faded < fadeFrames;
    if (fades) old = planar;
    run(engine.get(), Block(now).first(count));
    if (fades) run(previous.get(), Block(before).first(count));
    for (size_t at = 0; fades && at < frames; ++at) {
        const float done = float(std::clamp(++faded, 0, fadeFrames)) / fadeFrames;
        const float share = done * done * (3 - 2 * done);
        for (size_t i = 0; i < count; ++i) now[i][at] = std::lerp(before[i][at], now[i][at], share);
    }
    for (size_t i = 0; i < count; ++i)
        for (size_t at = 0; at < frames; ++at) samples[at * count + i] = now[i][at];
}

/// Flushes denormals to zero. Decaying filters produce them, and some processors are a hundred times slower
/// on them.
class NoDenormals {
public:
    NoDenormals() { _mm_setcsr(saved_ | 0x8040); }
    ~NoDenormals() { _mm_setcsr(saved_); }
    NoDenormals(const NoDenormals&) = delete;

private:
    const unsigned saved_ = _mm_getcsr();
};

void Element::process(std::span<float> samples)
{
    const NoDenormals quick;
    std::lock_guard lock(running);
    flowing = true;
    const bool active = (engine || previous) && channels == streamChannels;
    if (active && engine && changed.exchange(false)) engine->update(*settings.get());
    delay = active && engine ? engine->delay() : 0;
    if (!active) return;
    const size_t slice = blockFrames * channels;
    for (size_t at = 0; at < samples.size(); at += slice)
        processSlice(samples.subspan(at, std::min(slice, samples.size() - at)));
}

GstBuffer* Element::drain()
{
    return waiting.take(true, [this](std::span<float> blocks) { process(blocks); });
}

// Whole blocks are processed in place; everything else goes through `waiting`.
GstBuffer* Element::processBlocks(GstBuffer* buffer)
{
    GstMapInfo map;
    if (!gst_buffer_map(buffer, &map, GST_MAP_READWRITE)) return buffer;
    const std::span samples(reinterpret_cast<float*>(map.data), map.size / sizeof(float));
    const bool direct =
        waiting.empty() && (!wholeBlocks || samples.size() % (blockFrames * streamChannels) == 0);
    if (direct) {
        process(samples);
    } else {
        waiting.add(samples, streamChannels, GST_BUFFER_PTS(buffer));
    }
    gst_buffer_unmap(buffer, &map);
    if (direct) return buffer;
    gst_buffer_unref(buffer);
    return waiting.take(!wholeBlocks, [this](std::span<float> blocks) { process(blocks); });
}

// ---- GObject's side

struct Instance {
    GstElement parent;
    GstPad* sinkpad;
    GstPad* srcpad;
    Element* element;
};
struct Class {
    GstElementClass parent;
    const Description* description;
};

static Element& elementOf(void* object)
{
    return *static_cast<Instance*>(object)->element;
}
static GstElementClass* parentClass;

static GstFlowReturn pushDrained(Instance* self)
{
    GstBuffer* rest = self->element->drain();
    return rest ? gst_pad_push(self->srcpad, rest) : GST_FLOW_OK;
}

static GstFlowReturn chain(GstPad*, GstObject* parent, GstBuffer* buffer)
{
    auto* self = reinterpret_cast<Instance*>(parent);
    if (!self->element->streamChannels) {
        gst_buffer_unref(buffer);
        return GST_FLOW_NOT_NEGOTIATED;
    }
    if (!self->element->waiting.continues(GST_BUFFER_PTS(buffer))) pushDrained(self);
    // A shared buffer (after a tee) must be copied before it is modified.
    buffer = self->element->processBlocks(gst_buffer_make_writable(buffer));
    if (const int delay = self->element->delay; std::exchange(self->element->announcedDelay, delay) != delay)
        gst_element_post_message(&self->parent, gst_message_new_latency(parent));
    return buffer ? gst_pad_push(self->srcpad, buffer) : GST_FLOW_OK;
}

static gboolean sinkEvent(GstPad* pad, GstObject* parent, GstEvent* event)
{
    auto* self = reinterpret_cast<Instance*>(parent);
    Element& element = *self->element;
    switch (GST_EVENT_TYPE(event)) {
    case GST_EVENT_FLUSH_STOP:
        element.waiting.clear();
        break;
    case GST_EVENT_CAPS: {
        pushDrained(self);
        GstCaps* now;
        gst_event_parse_caps(event, &now);
        int channels = 0;
        gst_structure_get_int(gst_caps_get_structure(now, 0), "channels", &channels);
        element.streamChannels = channels;
        element.setChannels(channels);
        break;
    }
    case GST_EVENT_SEGMENT:
    case GST_EVENT_GAP:
    case GST_EVENT_EOS:
        pushDrained(self);
        break;
    default:
        break;
    }
    return gst_pad_event_default(pad, parent, event);
}

static gboolean srcQuery(GstPad* pad, GstObject* parent, GstQuery* query)
{
    if (!gst_pad_query_default(pad, parent, query)) return FALSE;
    if (GST_QUERY_TYPE(query) == GST_QUERY_LATENCY) {
        gboolean live;
        GstClockTime min, max;
        gst_query_parse_latency(query, &live, &min, &max);
        const Element& element = elementOf(parent);
        const GstClockTime own =
            ((element.wholeBlocks ? blockFrames : 0) + element.delay) * GST_SECOND / sampleRate;
        gst_query_set_latency(query, live, min + own, GST_CLOCK_TIME_IS_VALID(max) ? max + own : max);
    }
    return TRUE;
}

// The base class's properties; those of the element's table follow.
enum : guint { channelsId = 1, bypassId, firstId };

static void setProperty(GObject* object, guint id, const GValue* value, GParamSpec*)
{
    Element& element = elementOf(object);
    if (id == channelsId) {
        // Negotiated caps take precedence over the property.
        if (!element.streamChannels) element.setChannels(g_value_get_int(value));
        return;
    }
    if (id == bypassId) return element.bypass(g_value_get_boolean(value));
    element.set(id - firstId, value);
}

static void getProperty(GObject* object, guint id, GValue* value, GParamSpec*)
{
    if (id == bypassId) return g_value_set_boolean(value, elementOf(object).isBypassed());
    elementOf(object).settings.get()->get(id - firstId, value);
}

static void initClass(void* type, void* data)
{
    const auto& description = *static_cast<const Description*>(data);
    static_cast<Class*>(type)->description = &description;
    parentClass = static_cast<GstElementClass*>(g_type_class_peek_parent(type));

    auto* object = G_OBJECT_CLASS(type);
    object->set_property = setProperty;
    object->get_property = getProperty;
    object->finalize = [](GObject* self) {
        delete &elementOf(self);
        G_OBJECT_CLASS(parentClass)->finalize(self);
    };
    g_object_class_install_property(object, channelsId,
                                    g_param_spec_int("channels", "channels", "channels", 1, 2, 1,
                                                     GParamFlags(G_PARAM_WRITABLE | G_PARAM_STATIC_STRINGS)));
    g_object_class_install_property(
        object, bypassId,
        g_param_spec_boolean("bypass", "bypass", "bypass", FALSE,
                             GParamFlags(G_PARAM_READWRITE | G_PARAM_STATIC_STRINGS)));
    elements::installProperties(object, firstId, description.properties);

    auto* element = GST_ELEMENT_CLASS(type);
    gst_element_class_set_static_metadata(element, description.longName, "Source/Audio",
                                          description.description, "Quorvane " VC_MAKER_URL);
    const GstPtr<GstCaps> template_(gst_caps_from_string(caps));
    gst_element_class_add_pad_template(
        element, gst_pad_template_new("src", GST_PAD_SRC, GST_PAD_ALWAYS, template_.get()));
    gst_element_class_add_pad_template(
        element, gst_pad_template_new("sink", GST_PAD_SINK, GST_PAD_ALWAYS, template_.get()));
}

static void initInstance(GTypeInstance* instance, void* type)
{
    auto* self = reinterpret_cast<Instance*>(instance);
    auto* elementClass = static_cast<GstElementClass*>(type);
    self->element = new Element(*static_cast<Class*>(type)->description);

    self->sinkpad =
        gst_pad_new_from_template(gst_element_class_get_pad_template(elementClass, "sink"), "sink");
    gst_pad_set_event_function(self->sinkpad, sinkEvent);
    gst_pad_set_chain_function(self->sinkpad, chain);
    GST_PAD_SET_PROXY_CAPS(self->sinkpad);
    gst_element_add_pad(&self->parent, self->sinkpad);

    self->srcpad = gst_pad_new_from_template(gst_element_class_get_pad_template(elementClass, "src"), "src");
    gst_pad_set_query_function(self->srcpad, srcQuery);
    GST_PAD_SET_PROXY_CAPS(self->srcpad);
    gst_element_add_pad(&self->parent, self->srcpad);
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
    const GType type = g_type_register_static(GST_TYPE_ELEMENT, description.typeName, &info, GTypeFlags(0));
    return gst_element_register(plugin, description.factory, GST_RANK_NONE, type);
}

} // namespace vc::audio
