// Finds the process that holds one of the maker's cameras. Plain C functions, so that the library can be
// loaded on demand.
//
//     initializeVideoDeviceChecker();
//     char name[260], path[260], package[260], program[260];
//     for (int i = 0, count = getDeviceCount(); i < count; ++i)
//         if (getDeviceNameByIndex(i, name, path) && isTheOneThatFailed(path))
//             isDeviceOccupied(i, package, program);
//     unInitializeVideoDeviceChecker();
//
// Do not call them on the GUI thread: isDeviceOccupied scans every process and probes the camera. The
// settings "VideoDeviceStateProbe/Sysfs" and "…/Dev" say where devices are looked up.
#pragma once
#include "platform/api.h"

extern "C" {

VC_API bool initializeVideoDeviceChecker(); // always true; a second call changes nothing
VC_API bool unInitializeVideoDeviceChecker();

// Rescans the devices. Indexes refer to this list until the next call.
VC_API int getDeviceCount();

// Gets the device's name and path (as platform/devices writes it) in UTF-8. Returns false for a bad index.
VC_API bool getDeviceNameByIndex(int index, char name[260], char path[260]);

// Returns true when another process prevents starting the camera. `packages` then receives the sandboxed
// applications that have it open, joined with "#" (often none), and `program` the file name of the first
// holder, or an empty string if it belongs to another user. Either may be null.
VC_API bool isDeviceOccupied(int index, char packages[260], char program[260]);
}
