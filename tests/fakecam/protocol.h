// The protocol between the preloaded library (preload.cpp) and the camera server: one packet socket per open
// file of a camera node, one message per ioctl and per reply.
#pragma once
#include <cstddef>
#include <cstdint>

namespace fakecam {

// Folder with the sockets "node" (for the preloaded library) and "control" (for commands).
inline constexpr const char* folderVariable = "VC_CAMERAS";

inline constexpr std::size_t argumentLimit = 8192; // larger than any V4L2 structure with its payload

inline constexpr std::uint64_t writeRequest = 1; // not an ioctl: write() to a HID node

struct Message {
    std::uint64_t request; // ioctl number; in the reply, 0 or errno
    std::uint32_t size;    // of the argument
    std::uint32_t extra;   // bytes that the argument points to (extension-unit requests)
    unsigned char argument[argumentLimit];

    std::size_t length() const { return offsetof(Message, argument) + size + extra; }
};

} // namespace fakecam
