// qvxvirtualaudiosink: plays into the virtual microphone. Audio is dropped while the microphone does not
// exist or nobody records from it.
//
//   gst-launch-1.0 audiotestsrc is-live=true ! qvxvirtualaudiosink dev-name="Vireocast Virtual Microphone"
#include "helpers/Relaybrook/Relaybrook.h"
#include "platform/gst/path.h"
#include "platform/text/text.h"
#include "vc-config.h"
#include <gst/base/gstbasesink.h>

namespace {

struct Feeder {
    std::mutex lock; // "dev-name" may change while the element plays
    std::unique_ptr<void, decltype([](void* handle) { DestroyCopyAudioLibInstance(handle); })> instance;
};

struct GstQvxVirtualAudioSink {
    GstBaseSink parent;
    Feeder feeder;
};
struct GstQvxVirtualAudioSinkClass {
    GstBaseSinkClass parent;
};

G_DEFINE_TYPE(GstQvxVirtualAudioSink, gst_qvx_virtual_audio_sink, GST_TYPE_BASE_SINK)

constexpr guint deviceNameProperty = 1;

GstStaticPadTemplate sinkTemplate = GST_STATIC_PAD_TEMPLATE(
    "sink", GST_PAD_SINK, GST_PAD_ALWAYS,
    GST_STATIC_CAPS("audio/x-raw, format=(string)S16LE, rate=48000, layout=(string)interleaved, channels=2"));

Feeder& feederOf(void* element)
{
    return static_cast<GstQvxVirtualAudioSink*>(element)->feeder;
}

void setProperty(GObject* object, guint id, const GValue* value, GParamSpec* spec)
{
    if (id != deviceNameProperty) {
        G_OBJECT_WARN_INVALID_PROPERTY_ID(object, id, spec);
        return;
    }
    static std::atomic<std::int32_t> lastFeederId = 0;
    const std::wstring name = vc::text::toWide(vc::pathFromVariant(g_value_get_variant(value)));
    Feeder& feeder = feederOf(object);
    const std::lock_guard lock(feeder.lock);
    feeder.instance.reset(name.empty() ? nullptr : CreateCopyAudioLibInstance(++lastFeederId, name.c_str()));
}

GstFlowReturn render(GstBaseSink* sink, GstBuffer* buffer)
{
    Feeder& feeder = feederOf(sink);
    const std::lock_guard lock(feeder.lock);
    if (const BufferMap map{buffer, GST_MAP_READ})
        CopyAudioData(feeder.instance.get(), map.data(), std::int64_t(GST_BUFFER_PTS(buffer) / 100),
                      std::int32_t(map.size()));
    return GST_FLOW_OK;
}

void finalize(GObject* object)
{
    std::destroy_at(&feederOf(object));
    G_OBJECT_CLASS(gst_qvx_virtual_audio_sink_parent_class)->finalize(object);
}

void gst_qvx_virtual_audio_sink_init(GstQvxVirtualAudioSink* self)
{
    std::construct_at(&self->feeder);
}

void gst_qvx_virtual_audio_sink_class_init(GstQvxVirtualAudioSinkClass* type)
{
    auto* const object = G_OBJECT_CLASS(type);
    object->set_property = setProperty;
    object->finalize = finalize;
    g_object_class_install_property(
        object, deviceNameProperty,
        g_param_spec_variant("dev-name", "Device Name", "Device Name", G_VARIANT_TYPE_ARRAY, nullptr,
                             GParamFlags(G_PARAM_WRITABLE | G_PARAM_STATIC_STRINGS)));
    auto* const element = GST_ELEMENT_CLASS(type);
    gst_element_class_add_static_pad_template(element, &sinkTemplate);
    gst_element_class_set_static_metadata(element, "Quorvane Virtual Audio Sink", "Sink/Audio",
                                          "Sends audi frames to Quorvane virtual audio device", "Quorvane");
    type->parent.render = render;
}

gboolean registerElement(GstPlugin* plugin)
{
    vc::registerPathDeserializer();
    return gst_element_register(plugin, "qvxvirtualaudiosink", GST_RANK_NONE,
                                gst_qvx_virtual_audio_sink_get_type());
}

} // namespace

GST_PLUGIN_DEFINE(GST_VERSION_MAJOR, GST_VERSION_MINOR, qvxvirtualaudiodevice,
                  "Quorvane Virtual Audio Device", registerElement, VC_VERSION, VC_GST_LICENSE, "Vireocast",
                  "https://vireocast.invalid/")
