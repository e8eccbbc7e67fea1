#include "loopback.h"
#include "filters/virtualcamera.h"
#include "platform/descriptor.h"
#include "platform/devices/capture.h"
#include "platform/files/files.h"
#include <condition_variable>
#include <fcntl.h>
#include <linux/videodev2.h>
#include <map>
#include <mutex>
#include <optional>
#include <sys/ioctl.h>

namespace vc::vellmoor {
namespace {

using namespace std::chrono_literals;

// The device's name; empty for one of another driver, and nothing while it cannot be opened: a new node is
// closed to users until udev has seen it.
std::optional<std::string> loopbackName(const std::string& node)
{
    const Descriptor device(open(node.c_str(), O_RDWR | O_NONBLOCK | O_CLOEXEC));
    v4l2_capability capability{};
    if (!device) return std::nullopt;
    if (ioctl(device.get(), VIDIOC_QUERYCAP, &capability) != 0 ||
        !devices::isLoopbackDriver(reinterpret_cast<const char*>(capability.driver)))
        return "";
    return reinterpret_cast<const char*>(capability.card);
}

// Null while nobody writes into it. Newer versions of the module then offer every format and size.
GstPtr<GstCaps> captureCaps(const std::string& node)
{
    const GstPtr<GstElement> source(gst_element_factory_make("v4l2src", nullptr));
    if (!source) return {};
    gst_object_ref_sink(source.get());
    g_object_set(source.get(), "device", node.c_str(), nullptr);
    GstPtr<GstCaps> caps;
    if (gst_element_set_state(source.get(), GST_STATE_READY) != GST_STATE_CHANGE_FAILURE) {
        const GstPtr<GstPad> pad(gst_element_get_static_pad(source.get(), "src"));
        caps.reset(gst_pad_query_caps(pad.get(), nullptr));
    }
    gst_element_set_state(source.get(), GST_STATE_NULL);
    if (!caps || gst_caps_is_any(caps.get()) || gst_caps_is_empty(caps.get())) return {};
    int width = 0;
    return gst_structure_get_int(gst_caps_get_structure(caps.get(), 0), "width", &width) ? std::move(caps)
                                                                                         : GstPtr<GstCaps>();
}

// Each node is asked for its driver once, because opening some cameras wakes them up. Our own virtual camera
// is not asked again either: its host looks for a reader whenever the node is opened.
class Search {
public:
    std::vector<LoopbackCamera> find()
    {
        Names names;
        std::vector<LoopbackCamera> cameras;
        for (const devices::CaptureNode& capture : devices::captureNodes()) {
            const std::string label = files::firstLine(
                "/sys/class/video4linux" / std::filesystem::path(capture.node).filename() / "name");
            const std::pair device(capture.path, label);
            const auto known = names_.find(device);
            const auto name = known == names_.end() ? loopbackName(capture.node) : known->second;
            if (!name) continue;
            names[device] = *name;
            if (name->empty() || *name == virtualcamera::cameraId) continue;
            if (auto caps = captureCaps(capture.node))
                cameras.push_back({capture.node, *name, std::move(caps)});
        }
        names_ = std::move(names);
        return cameras;
    }

private:
    // By path and label, since another device may get the same node.
    using Names = std::map<std::pair<std::string, std::string>, std::string>;
    Names names_;
};

} // namespace

std::vector<LoopbackCamera> findLoopbackCameras()
{
    return Search().find();
}

LoopbackWatcher::LoopbackWatcher(Listener listener)
    : thread_([listener = std::move(listener)](const std::stop_token& stop) {
          Search search;
          std::mutex mutex;
          std::unique_lock lock(mutex);
          std::condition_variable_any never;
          while (!stop.stop_requested()) {
              listener(search.find());
              never.wait_for(lock, stop, 2s, [] { return false; });
          }
      })
{
}

} // namespace vc::vellmoor
