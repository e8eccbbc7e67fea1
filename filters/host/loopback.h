// Feeds a v4l2loopback device, which every program sees as an ordinary camera. It captures only while another
// process keeps the device open. All readers get YUY2 in the size that was stored when the device was opened;
// open it again to follow the application between landscape and portrait.
#pragma once
#include "filters/QorvSource/capture.h"
#include "filters/descriptor.h"
#include <filesystem>

namespace vc::virtualcamera {

class LoopbackWriter {
public:
    // Opens the device that is labelled with the camera's built-in or display name; other loopback devices
    // belong to other programs. Returns null when there is none that can be written to.
    static std::unique_ptr<LoopbackWriter> create(const std::string& name);

    // Follows the readers; call it a few times a second. Returns false once the device has failed.
    bool update();
    // Nobody reads it, and the application's video has been turned since.
    bool isOutdated() const;

private:
    explicit LoopbackWriter(std::filesystem::path node) : node_(std::move(node)) {}
    bool open();
    void write(const texture::Picture& frame);

    const std::filesystem::path node_;
    Descriptor device_, openings_;
    Format format_ = storedFormat();
    std::vector<uint8_t> frame_;
    std::atomic<bool> failed_ = false;
    int pendingChecks_ = 2;
    bool hadReader_ = false;
    std::optional<Capture> capture_;
};

} // namespace vc::virtualcamera
