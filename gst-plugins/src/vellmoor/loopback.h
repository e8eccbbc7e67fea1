// Watches v4l2loopback devices, through which a phone or another program offers its video. A device is a
// camera only while it has a picture. GStreamer's provider does not notice when one comes, and with the
// module's default options it leaves the device out altogether.
#pragma once
#include "platform/gst/ptr.h"
#include <functional>
#include <string>
#include <thread>
#include <vector>

namespace vc::vellmoor {

struct LoopbackCamera {
    std::string node, name;
    GstPtr<GstCaps> caps;
};

std::vector<LoopbackCamera> findLoopbackCameras();

class LoopbackWatcher {
public:
    // Receives all cameras, again and again, on the watcher's thread.
    using Listener = std::function<void(const std::vector<LoopbackCamera>&)>;
    explicit LoopbackWatcher(Listener listener);

private:
    std::jthread thread_;
};

} // namespace vc::vellmoor
