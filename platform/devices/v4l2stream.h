// Reads P010 frames from a V4L2 capture node. HDR signals arrive in this format, which GStreamer 1.22's
// v4l2src neither lists nor captures.
//
//     P010Stream stream("/dev/video0", 1920, 1080, {60, 1});
//     while (const auto age = stream.read(frame)) …
#pragma once
#include "platform/api.h"
#include <chrono>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <vector>

namespace vc::devices {

struct FrameRate {
    unsigned numerator = 0, denominator = 1;
};

struct CaptureMode {
    unsigned width = 0, height = 0;
    std::vector<FrameRate> rates;
};

// The rate at which a device delivers that offers no choice: as the driver says, else by its TV standard.
VC_API std::optional<FrameRate> fixedRate(const std::string& node);

// Empty when the node has no P010 format or cannot be opened.
VC_API std::vector<CaptureMode> listP010Modes(const std::string& node);

// Used by one thread, except for interrupt(). Failures throw std::system_error.
class VC_API P010Stream {
public:
    // Starts streaming. Fails when the driver would deliver another size.
    P010Stream(const std::string& node, unsigned width, unsigned height, FrameRate rate);
    P010Stream(const P010Stream&) = delete;
    ~P010Stream();

    // Waits for a frame and copies both planes into `frame` without row padding. Returns how long ago the
    // frame was captured, or nothing while interrupted.
    std::optional<std::chrono::nanoseconds> read(std::span<std::uint8_t> frame);
    void interrupt(bool on);

private:
    void start(FrameRate rate);
    void release();

    const unsigned width_, height_;
    unsigned stride_ = 0;
    int device_ = -1, wakeUp_ = -1;
    std::vector<std::span<std::uint8_t>> buffers_;
};

} // namespace vc::devices
