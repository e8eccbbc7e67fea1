#include "watcher.h"
#include <list>
#include <pipewire/pipewire.h>
#include <regex>
#include <spa/debug/types.h>
#include <spa/param/video/format-utils.h>
#include <spa/param/video/type-info.h>
#include <span>

namespace vc::vellmoor {
namespace {

constexpr int firstListSeconds = 2, reconnectSeconds = 2;

template <auto destroy>
using Destroyer = decltype([](auto* object) { destroy(object); });
template <class T>
using Proxy =
    std::unique_ptr<T, decltype([](void* proxy) { pw_proxy_destroy(static_cast<pw_proxy*>(proxy)); })>;

// Declare it after the object that it listens to.
struct Hook : spa_hook {
    Hook() : spa_hook{} {}
    Hook(const Hook&) = delete;
    ~Hook()
    {
        if (link.next) spa_hook_remove(this);
    }
};

// The alternatives of an enumeration; of a range, its default.
template <class Value>
std::span<const Value> valuesOf(const spa_pod* format, std::uint32_t key, std::uint32_t type)
{
    const spa_pod_prop* const property = spa_pod_find_prop(format, nullptr, key);
    if (!property) return {};
    std::uint32_t count = 0, choice = 0;
    const spa_pod* const values = spa_pod_get_values(&property->value, &count, &choice);
    if (values->type != type || values->size != sizeof(Value) || count == 0) return {};
    const std::span all(static_cast<const Value*>(SPA_POD_BODY_CONST(values)), count);
    return choice == SPA_CHOICE_Enum && count > 1 ? all.subspan(1) : all.first(1);
}

void addModes(const spa_pod* format, std::vector<Mode>& modes)
{
    std::uint32_t type = 0, subtype = 0;
    if (spa_format_parse(format, &type, &subtype) < 0 || type != SPA_MEDIA_TYPE_video ||
        subtype != SPA_MEDIA_SUBTYPE_raw)
        return;
    // libcamera does not tell the rate, and without one the application cannot offer the smaller sizes.
    static constexpr spa_fraction usualRate{30, 1};
    auto rates = valuesOf<spa_fraction>(format, SPA_FORMAT_VIDEO_framerate, SPA_TYPE_Fraction);
    if (rates.empty()) rates = {&usualRate, 1};
    for (const auto id : valuesOf<std::uint32_t>(format, SPA_FORMAT_VIDEO_format, SPA_TYPE_Id)) {
        const char* const name = spa_debug_type_find_short_name(spa_type_video_format, id);
        for (const auto size : valuesOf<spa_rectangle>(format, SPA_FORMAT_VIDEO_size, SPA_TYPE_Rectangle))
            for (const auto rate : rates)
                if (const Mode mode{name ? name : "", int(size.width), int(size.height), int(rate.num),
                                    int(rate.denom)};
                    name && mode.width > 0 && mode.height > 0 && mode.numerator >= 0 && mode.denominator > 0)
                    modes.push_back(mode);
    }
    std::ranges::stable_sort(modes, {}, [](const Mode& mode) {
        return std::tuple(mode.format, -double(mode.width) * mode.height,
                          -double(mode.numerator) / mode.denominator);
    });
}

std::string lookUp(const spa_dict* properties, const char* key)
{
    const char* const value = properties ? spa_dict_lookup(properties, key) : nullptr;
    return value ? value : "";
}

// Whether V4L2 lists the camera, too. Of those that libcamera drives, these are the USB cameras, whose path
// ends with the ids of the product; the sensor of a recent laptop has no other way to deliver a picture.
bool isListedByV4l2(const spa_dict* properties)
{
    const std::string path = lookUp(properties, "api.libcamera.path");
    static const std::regex usbIds("-[0-9a-f]{4}:[0-9a-f]{4}$");
    return path.empty()
               ? !lookUp(properties, "api.v4l2.path").empty() || !lookUp(properties, PW_KEY_DEVICE_ID).empty()
               : std::regex_search(path, usbIds);
}

} // namespace

// Used under the loop's lock. Cameras are reported when the server has answered every request so far.
class Watcher::Connection {
public:
    Connection(pw_context* context, Listener listener)
        : listener_(std::move(listener)), core_(pw_context_connect(context, nullptr, 0))
    {
        static constexpr pw_core_events coreEvents{
            .version = PW_VERSION_CORE_EVENTS, .done = onDone, .error = onError};
        static constexpr pw_registry_events registryEvents{
            .version = PW_VERSION_REGISTRY_EVENTS, .global = onGlobal, .global_remove = onGlobalRemoved};
        if (core_) registry_.reset(pw_core_get_registry(core_.get(), PW_VERSION_REGISTRY, 0));
        if (!registry_) return;
        pw_core_add_listener(core_.get(), &coreHook_, &coreEvents, this);
        pw_registry_add_listener(registry_.get(), &registryHook_, &registryEvents, this);
        sync();
    }

    bool isAlive() const { return registry_ && !lost_; }

private:
    struct Node {
        Connection& connection;
        std::uint32_t id;
        Proxy<pw_node> proxy;
        Hook hook;
        Camera camera;
    };

    void sync() { lastSync_ = pw_core_sync(core_.get(), PW_ID_CORE, lastSync_); }

    static void onDone(void* data, std::uint32_t id, int sequence)
    {
        const Connection& self = *static_cast<Connection*>(data);
        if (id != PW_ID_CORE || sequence != self.lastSync_) return;
        std::vector<Camera> cameras;
        for (const Node& node : self.nodes_)
            if (!node.camera.modes.empty()) cameras.push_back(node.camera);
        self.listener_(cameras);
    }

    static void onError(void* data, std::uint32_t id, int, int result, const char*)
    {
        Connection& self = *static_cast<Connection*>(data);
        if (id != PW_ID_CORE || result != -EPIPE) return;
        self.lost_ = true;
        self.listener_({});
    }

    static void onGlobal(void* data, std::uint32_t id, std::uint32_t, const char* type, std::uint32_t,
                         const spa_dict* properties)
    {
        static constexpr pw_node_events events{
            .version = PW_VERSION_NODE_EVENTS, .info = onInfo, .param = onFormat};
        Connection& self = *static_cast<Connection*>(data);
        // A screen that some program shares is a video source too, but has no role.
        if (std::string_view(type) != PW_TYPE_INTERFACE_Node ||
            lookUp(properties, PW_KEY_MEDIA_CLASS) != "Video/Source" ||
            lookUp(properties, PW_KEY_MEDIA_ROLE) != "Camera")
            return;
        auto* const proxy =
            static_cast<pw_node*>(pw_registry_bind(self.registry_.get(), id, type, PW_VERSION_NODE, 0));
        if (!proxy) return;
        Node& node = self.nodes_.emplace_back(self, id, Proxy<pw_node>(proxy));
        pw_node_add_listener(proxy, &node.hook, &events, &node);
        self.sync();
    }

    static void onGlobalRemoved(void* data, std::uint32_t id)
    {
        Connection& self = *static_cast<Connection*>(data);
        if (std::erase_if(self.nodes_, [id](const Node& node) { return node.id == id; })) self.sync();
    }

    // A node may get its formats later than its properties.
    static void onInfo(void* data, const pw_node_info* info)
    {
        Node& node = *static_cast<Node*>(data);
        if (info->change_mask & PW_NODE_CHANGE_MASK_PROPS) {
            node.camera.node = isListedByV4l2(info->props) ? "" : lookUp(info->props, PW_KEY_NODE_NAME);
            node.camera.description = lookUp(info->props, PW_KEY_NODE_DESCRIPTION);
        }
        if (node.camera.node.empty() || !node.camera.modes.empty() ||
            !(info->change_mask & PW_NODE_CHANGE_MASK_PARAMS))
            return;
        pw_node_enum_params(node.proxy.get(), 0, SPA_PARAM_EnumFormat, 0, UINT32_MAX, nullptr);
        node.connection.sync();
    }

    static void onFormat(void* data, int, std::uint32_t, std::uint32_t index, std::uint32_t,
                         const spa_pod* format)
    {
        std::vector<Mode>& modes = static_cast<Node*>(data)->camera.modes;
        if (index == 0) modes.clear(); // they may have been requested twice
        if (format) addModes(format, modes);
    }

    const Listener listener_;
    const std::unique_ptr<pw_core, Destroyer<pw_core_disconnect>> core_;
    Proxy<pw_registry> registry_;
    Hook coreHook_, registryHook_;
    std::list<Node> nodes_;
    int lastSync_ = 0;
    bool lost_ = false;
};

struct Watcher::Loop {
    void connect()
    {
        if (connection && connection->isAlive()) return;
        connection.emplace(context.get(), [this](const std::vector<Camera>& cameras) {
            listener(cameras);
            reported = true;
            pw_thread_loop_signal(thread.get(), false);
        });
    }

    const Listener listener;
    std::unique_ptr<pw_thread_loop, Destroyer<pw_thread_loop_destroy>> thread; // owns the timer
    std::unique_ptr<pw_context, Destroyer<pw_context_destroy>> context;
    std::optional<Connection> connection;
    bool reported = false;
};

Watcher::Watcher(Listener listener) : loop_(std::make_unique<Loop>(std::move(listener)))
{
    pw_init(nullptr, nullptr);
    loop_->thread.reset(pw_thread_loop_new("camera-watcher", nullptr));
    pw_thread_loop* const thread = loop_->thread.get();
    if (!thread) return;
    pw_loop* const events = pw_thread_loop_get_loop(thread);
    loop_->context.reset(pw_context_new(events, nullptr, 0));
    if (!loop_->context) return;

    const auto reconnect = [](void* loop, std::uint64_t) { static_cast<Loop*>(loop)->connect(); };
    timespec interval{reconnectSeconds, 0};
    if (spa_source* const timer = pw_loop_add_timer(events, reconnect, loop_.get()))
        pw_loop_update_timer(events, timer, &interval, &interval, false);
    loop_->connect();
    const bool connected = loop_->connection->isAlive();
    if (pw_thread_loop_start(thread) < 0 || !connected) return;
    pw_thread_loop_lock(thread);
    if (!loop_->reported) pw_thread_loop_timed_wait(thread, firstListSeconds);
    pw_thread_loop_unlock(thread);
}

Watcher::~Watcher()
{
    if (loop_->thread) pw_thread_loop_stop(loop_->thread.get());
}

} // namespace vc::vellmoor
