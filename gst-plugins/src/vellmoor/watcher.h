// Watches PipeWire for the cameras that V4L2 does not list: those of other programs, and sensors that only
// libcamera can drive. They must have a raw mode. It connects again when PipeWire starts late or restarts.
//
// It has a connection of its own. PipeWire's GStreamer provider shares one with every pipewiresrc, never
// reconnects, and in version 0.3.65 is still called after it was freed.
#pragma once
#include <functional>
#include <memory>
#include <string>
#include <vector>

namespace vc::vellmoor {

struct Mode {
    std::string format; // GStreamer's name
    int width, height, numerator, denominator;
};

struct Camera {
    std::string node, description;
    std::vector<Mode> modes; // by format, then the largest and fastest first
};

class Watcher {
public:
    // Receives all cameras, oldest first, after each change. Called on the watcher's thread.
    using Listener = std::function<void(const std::vector<Camera>&)>;

    // Returns when the existing cameras were reported, or PipeWire has not responded for two seconds.
    explicit Watcher(Listener listener);
    ~Watcher();

private:
    class Connection;
    struct Loop;
    const std::unique_ptr<Loop> loop_;
};

} // namespace vc::vellmoor
