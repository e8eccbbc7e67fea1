// The interface between the preloaded library, which is in every process below with-virtual-camera and needs
// libc only, and the camera, which it loads when a process opens the node.
#pragma once
#include "platform/api.h"
#include <sys/types.h>

namespace vc::virtualcamera {

inline constexpr unsigned nodeMajor = 81, nodeMinor = 42;

// An open file of the camera is a socket, which is readable while a frame is ready. Its inode identifies it,
// so duplicated descriptors and every way of polling work without help.
struct Driver {
    int (*open)(int flags); // returns -1 and sets errno on failure
    bool (*owns)(ino_t socket);
    int (*control)(ino_t socket, int fd, unsigned request, void* argument); // returns 0 or an errno value
    int (*bufferFile)(ino_t socket); // what mmap() maps instead of the socket
    void (*closed)();                // after a descriptor of the camera was closed
};

} // namespace vc::virtualcamera

extern "C" VC_API const vc::virtualcamera::Driver qorvSourceDriver;
