// mfdeviceprovider: lists the virtual cameras of other programs, which are PipeWire's video sources that no
// hardware stands behind. Without PipeWire the list is empty.
//
//   gst-device-monitor-1.0 Source/Video
//
// A device has one caps structure for each raw mode, and its "device.path" is the name of its node. It
// creates no element: capture it with `pipewiresrc target-object=PATH`.
#include "platform/gst/ptr.h"
#include "vc-config.h"
#include <tuple>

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

struct Mode {
    std::string format;
    int width = 0, height = 0, numerator = 0, denominator = 1;

    // By format, then the largest and fastest first.
    auto order() const
    {
        return std::tuple(format, -double(width) * height, -double(numerator) / denominator);
    }
};

// Lists yield one mode for each entry, ranges the value that is nearest to 1080p at 30 frames per second.
GstPtr<GstCaps> listModes(GstDevice* node)
{
    GstCaps* const reported = gst_device_get_caps(node);
    const GstPtr<GstCaps> offered(reported ? gst_caps_normalize(reported) : gst_caps_new_empty());
    std::vector<Mode> modes;
    for (guint i = 0; i < gst_caps_get_size(offered.get()); ++i) {
        const GstPtr<GstStructure> copy(gst_structure_copy(gst_caps_get_structure(offered.get(), i)));
        GstStructure* const fields = copy.get();
        const char* const format = gst_structure_get_string(fields, "format");
        if (!gst_structure_has_name(fields, "video/x-raw") || !format) continue;
        Mode mode{format};
        if (!gst_structure_has_field(fields, "width") || !gst_structure_has_field(fields, "height")) continue;
        gst_structure_fixate_field_nearest_int(fields, "width", 1920);
        gst_structure_fixate_field_nearest_int(fields, "height", 1080);
        if (gst_structure_has_field(fields, "framerate"))
            gst_structure_fixate_field_nearest_fraction(fields, "framerate", 30, 1);
        gst_structure_get_int(fields, "width", &mode.width);
        gst_structure_get_int(fields, "height", &mode.height);
        gst_structure_get_fraction(fields, "framerate", &mode.numerator, &mode.denominator);
        if (mode.width > 0 && mode.height > 0) modes.push_back(mode);
    }
    std::ranges::stable_sort(modes, {}, &Mode::order);

    GstPtr<GstCaps> caps(gst_caps_new_empty());
    for (const Mode& mode : modes)
        gst_caps_append_structure(caps.get(), gst_structure_new("video/x-raw", "format", G_TYPE_STRING,
                                                                mode.format.c_str(), "width", G_TYPE_INT,
                                                                mode.width, "height", G_TYPE_INT, mode.height,
                                                                "framerate", GST_TYPE_FRACTION,
                                                                mode.numerator, mode.denominator, nullptr));
    return caps;
}

// Returns null unless the node is a software camera with a raw mode. Hardware is listed by V4L2's provider.
GstPtr<GstDevice> createDevice(GstDevice* node)
{
    const GstPtr<GstStructure> properties(gst_device_get_properties(node));
    if (!properties || !gst_device_has_classes(node, "Video/Source")) return nullptr;
    for (const char* hardwareKey : {"device.id", "api.v4l2.path", "api.libcamera.path"})
        if (gst_structure_has_field(properties.get(), hardwareKey)) return nullptr;
    const char* const path = gst_structure_get_string(properties.get(), "node.name");
    const GstPtr<GstCaps> caps = listModes(node);
    if (!path || !*path || gst_caps_is_empty(caps.get())) return nullptr;

    const char* name = gst_structure_get_string(properties.get(), "node.description");
    if (!name || !*name) name = path;
    const GstPtr<GstStructure> fields(gst_structure_new("mf-proplist", "device.api", G_TYPE_STRING,
                                                        "mediafoundation", "device.path", G_TYPE_STRING, path,
                                                        "device.name", G_TYPE_STRING, name, nullptr));
    return GstPtr<GstDevice>(GST_DEVICE(gst_object_ref_sink(
        g_object_new(gst_mf_device_get_type(), "device-path", path, "display-name", name, "caps", caps.get(),
                     "device-class", "Source/Video", "properties", fields.get(), nullptr))));
}

// --- Watching PipeWire ----------------------------------------------------------------------------------

// Reports PipeWire's software cameras, those that exist before the constructor returns, and later ones on
// PipeWire's thread. Of several nodes with one name only the oldest can be captured, so only it is reported.
class Watcher {
public:
    using Listener = std::function<void(GstDevice* device, bool added)>;

    explicit Watcher(Listener listener) : listener_(std::move(listener))
    {
        // An instance of our own, because the factory's is shared with the whole process.
        const GstPtr<GstDeviceProvider> shared(
            gst_device_provider_factory_get_by_name("pipewiredeviceprovider"));
        if (!shared) return;
        pipewire_.reset(
            GST_DEVICE_PROVIDER(gst_object_ref_sink(g_object_new(G_OBJECT_TYPE(shared.get()), nullptr))));
        const GstPtr<GstBus> bus(gst_device_provider_get_bus(pipewire_.get()));
        gst_bus_set_sync_handler(bus.get(), onMessage, this, nullptr);
        if (!gst_device_provider_start(pipewire_.get())) pipewire_.reset();
    }

    ~Watcher()
    {
        stopping_ = true;
        if (pipewire_) gst_device_provider_stop(pipewire_.get());
    }

private:
    struct Camera {
        GstPtr<GstDevice> node, device;
    };

    static GstBusSyncReply onMessage(GstBus*, GstMessage* borrowed, gpointer data)
    {
        const GstPtr<GstMessage> message(borrowed); // a handler that drops a message releases it
        auto* const self = static_cast<Watcher*>(data);
        GstDevice* node = nullptr;
        if (self->stopping_) return GST_BUS_DROP;
        if (GST_MESSAGE_TYPE(borrowed) == GST_MESSAGE_DEVICE_ADDED) {
            gst_message_parse_device_added(borrowed, &node);
            self->add(GstPtr<GstDevice>(node));
        } else if (GST_MESSAGE_TYPE(borrowed) == GST_MESSAGE_DEVICE_REMOVED) {
            gst_message_parse_device_removed(borrowed, &node);
            self->remove(GstPtr<GstDevice>(node).get());
        }
        return GST_BUS_DROP;
    }

    GstDevice* firstWithPathOf(GstDevice* device) const
    {
        for (const Camera& camera : cameras_)
            if (g_ascii_strcasecmp(pathOf(camera.device.get()), pathOf(device)) == 0)
                return camera.device.get();
        return nullptr;
    }

    void add(GstPtr<GstDevice> node)
    {
        GstPtr<GstDevice> device = createDevice(node.get());
        if (!device) return;
        if (!firstWithPathOf(device.get())) listener_(device.get(), true);
        cameras_.push_back({std::move(node), std::move(device)});
    }

    void remove(const GstDevice* node)
    {
        const auto found =
            std::ranges::find(cameras_, node, [](const Camera& one) { return one.node.get(); });
        if (found == cameras_.end()) return;
        const bool reported = firstWithPathOf(found->device.get()) == found->device.get();
        const GstPtr<GstDevice> device = std::move(found->device);
        cameras_.erase(found);
        if (!reported) return;
        listener_(device.get(), false);
        if (GstDevice* const successor = firstWithPathOf(device.get())) listener_(successor, true);
    }

    const Listener listener_;
    std::vector<Camera> cameras_;
    std::atomic<bool> stopping_ = false;
    GstPtr<GstDeviceProvider> pipewire_;
};

// --- The provider ---------------------------------------------------------------------------------------

struct GstMFDeviceProvider {
    GstDeviceProvider parent;
    std::unique_ptr<Watcher> watcher; // while started
};
struct GstMFDeviceProviderClass {
    GstDeviceProviderClass parent;
};

G_DEFINE_TYPE(GstMFDeviceProvider, gst_mf_device_provider, GST_TYPE_DEVICE_PROVIDER)

std::unique_ptr<Watcher>& watcherOf(void* provider)
{
    return static_cast<GstMFDeviceProvider*>(provider)->watcher;
}

GList* probe(GstDeviceProvider*)
{
    GList* devices = nullptr;
    Watcher([&devices](GstDevice* device, bool added) {
        if (added) devices = g_list_append(devices, gst_object_ref(device));
    });
    return devices;
}

gboolean start(GstDeviceProvider* provider)
{
    watcherOf(provider) = std::make_unique<Watcher>([provider](GstDevice* device, bool added) {
        added ? gst_device_provider_device_add(provider, device)
              : gst_device_provider_device_remove(provider, device);
    });
    return TRUE;
}

void gst_mf_device_provider_init(GstMFDeviceProvider* self)
{
    std::construct_at(&self->watcher);
}

void gst_mf_device_provider_class_init(GstMFDeviceProviderClass* type)
{
    type->parent.probe = probe;
    type->parent.start = start;
    type->parent.stop = [](GstDeviceProvider* provider) { watcherOf(provider).reset(); };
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
