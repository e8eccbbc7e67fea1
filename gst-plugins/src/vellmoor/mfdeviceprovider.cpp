// mfdeviceprovider: lists the cameras that GStreamer's own provider leaves out. These are the virtual cameras
// of other programs, through PipeWire or v4l2loopback, and laptop cameras that only PipeWire can use.
//
//   gst-device-monitor-1.0 Source/Video
//
// One of PipeWire has one caps structure for each raw mode, and its "device.path" is the name of its node. It
// creates no element: capture it with `pipewiresrc target-object=PATH`, and one of v4l2loopback with
// `v4l2src device=PATH`.
#include "loopback.h"
#include "platform/gst/ptr.h"
#include "vc-config.h"
#include "watcher.h"

using namespace vc::vellmoor;

namespace {

// --- Devices --------------------------------------------------------------------------------------------

struct GstMFDevice {
    GstDevice parent;
    char* path;
};
struct GstMFDeviceClass {
    GstDeviceClass parent;
};

G_DEFINE_TYPE(GstMFDevice, gst_mf_device, GST_TYPE_DEVICE)

char*& pathOf(void* device)
{
    return static_cast<GstMFDevice*>(device)->path;
}

void gst_mf_device_init(GstMFDevice*) {}

void gst_mf_device_class_init(GstMFDeviceClass* type)
{
    auto* const object = G_OBJECT_CLASS(type);
    object->set_property = [](GObject* self, guint, const GValue* value, GParamSpec*) {
        pathOf(self) = g_value_dup_string(value);
    };
    object->get_property = [](GObject* self, guint, GValue* value, GParamSpec*) {
        g_value_set_string(value, pathOf(self));
    };
    object->finalize = [](GObject* self) {
        g_free(pathOf(self));
        G_OBJECT_CLASS(gst_mf_device_parent_class)->finalize(self);
    };
    g_object_class_install_property(
        object, 1,
        g_param_spec_string(
            "device-path", "Device Path", "The device path", nullptr,
            GParamFlags(G_PARAM_READWRITE | G_PARAM_CONSTRUCT_ONLY | G_PARAM_STATIC_STRINGS)));
    type->parent.create_element = [](GstDevice*, const char*) -> GstElement* { return nullptr; };
}

GstPtr<GstDevice> createDevice(const char* api, const char* path, const char* name, GstCaps* caps)
{
    const GstPtr<GstStructure> fields(gst_structure_new("mf-proplist", "device.api", G_TYPE_STRING, api,
                                                        "device.path", G_TYPE_STRING, path, "device.name",
                                                        G_TYPE_STRING, name, nullptr));
    return GstPtr<GstDevice>(GST_DEVICE(gst_object_ref_sink(
        g_object_new(gst_mf_device_get_type(), "device-path", path, "display-name", name, "caps", caps,
                     "device-class", "Source/Video", "properties", fields.get(), nullptr))));
}

GstPtr<GstDevice> createDevice(const LoopbackCamera& camera)
{
    return createDevice("v4l2", camera.node.c_str(), camera.name.c_str(), camera.caps.get());
}

GstPtr<GstDevice> createDevice(const Camera& camera)
{
    const GstPtr<GstCaps> caps(gst_caps_new_empty());
    for (const Mode& mode : camera.modes)
        gst_caps_append_structure(caps.get(), gst_structure_new("video/x-raw", "format", G_TYPE_STRING,
                                                                mode.format.c_str(), "width", G_TYPE_INT,
                                                                mode.width, "height", G_TYPE_INT, mode.height,
                                                                "framerate", GST_TYPE_FRACTION,
                                                                mode.numerator, mode.denominator, nullptr));
    const char* const path = camera.node.c_str();
    const char* const name = camera.description.empty() ? path : camera.description.c_str();
    return createDevice("mediafoundation", path, name, caps.get());
}

using Devices = std::map<std::string, GstPtr<GstDevice>>; // by what identifyingText() returns

std::string identifyingText(const Camera& camera)
{
    return camera.node;
}

// With video of another size or format it is another device. The rate is what its last reader has chosen.
std::string identifyingText(const LoopbackCamera& camera)
{
    const GstStructure* const video = gst_caps_get_structure(camera.caps.get(), 0);
    const char* const format = gst_structure_get_string(video, "format");
    int width = 0, height = 0;
    gst_structure_get(video, "width", G_TYPE_INT, &width, "height", G_TYPE_INT, &height, nullptr);
    return camera.node + ' ' + camera.name + ' ' + (format ? format : gst_structure_get_name(video)) + ' ' +
           std::to_string(width) + 'x' + std::to_string(height);
}

// Of several nodes with one name only one can be captured, so only one is listed.
template <class Camera>
Devices createDevices(const std::vector<Camera>& cameras)
{
    Devices devices;
    for (const Camera& camera : cameras) devices.emplace(identifyingText(camera), createDevice(camera));
    return devices;
}

// --- The provider ---------------------------------------------------------------------------------------

struct Watchers {
    Watcher pipeWire;
    LoopbackWatcher loopback;
};

struct GstMFDeviceProvider {
    GstDeviceProvider parent;
    std::unique_ptr<Watchers> watchers; // while started
};
struct GstMFDeviceProviderClass {
    GstDeviceProviderClass parent;
};

G_DEFINE_TYPE(GstMFDeviceProvider, gst_mf_device_provider, GST_TYPE_DEVICE_PROVIDER)

std::unique_ptr<Watchers>& watchersOf(void* provider)
{
    return static_cast<GstMFDeviceProvider*>(provider)->watchers;
}

GList* probe(GstDeviceProvider*)
{
    std::vector<Camera> found;
    Watcher([&found](const std::vector<Camera>& cameras) { found = cameras; });
    GList* list = nullptr;
    for (auto& devices : {createDevices(found), createDevices(findLoopbackCameras())})
        for (auto& [text, device] : devices) list = g_list_append(list, gst_object_ref(device.get()));
    return list;
}

// A device that stays is not announced again.
void refresh(GstDeviceProvider* provider, Devices& published, Devices present)
{
    std::erase_if(published, [&](const auto& entry) {
        if (present.contains(entry.first)) return false;
        gst_device_provider_device_remove(provider, entry.second.get());
        return true;
    });
    for (auto& [text, device] : present)
        if (const auto [entry, added] = published.try_emplace(text, std::move(device)); added)
            gst_device_provider_device_add(provider, entry->second.get());
}

gboolean start(GstDeviceProvider* provider)
{
    const auto publish = [provider] {
        return [provider, published = std::make_shared<Devices>()](const auto& cameras) {
            refresh(provider, *published, createDevices(cameras));
        };
    };
    watchersOf(provider).reset(new Watchers{Watcher(publish()), LoopbackWatcher(publish())});
    return TRUE;
}

void gst_mf_device_provider_init(GstMFDeviceProvider* self)
{
    std::construct_at(&self->watchers);
}

void gst_mf_device_provider_class_init(GstMFDeviceProviderClass* type)
{
    type->parent.probe = probe;
    type->parent.start = start;
    type->parent.stop = [](GstDeviceProvider* provider) { watchersOf(provider).reset(); };
    gst_device_provider_class_set_static_metadata(&type->parent, "Media Foundation Device Provider",
                                                  "Source/Video", "List Media Foundation source devices",
                                                  "Quorvane");
}

gboolean registerProvider(GstPlugin* plugin)
{
    return gst_device_provider_register(plugin, "mfdeviceprovider", GST_RANK_SECONDARY,
                                        gst_mf_device_provider_get_type());
}

} // namespace

GST_PLUGIN_DEFINE(GST_VERSION_MAJOR, GST_VERSION_MINOR, vellmoor,
                  "Lists the virtual cameras of other programs", registerProvider, VC_VERSION, VC_GST_LICENSE,
                  "Vireocast", "https://vireocast.invalid/")
