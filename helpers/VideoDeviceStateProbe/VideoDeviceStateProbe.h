// Which program holds one of the maker's cameras? Plain C functions, so that a program can also load the
// library when it needs it.
//
//     initializeVideoDeviceChecker();
//     char name[260], path[260], package[260], program[260];
//     for (int i = 0, count = getDeviceCount(); i < count; ++i)
//         if (getDeviceNameByIndex(i, name, path) && isTheOneThatFailed(path))
//             isDeviceOccupied(i, package, program);
//     unInitializeVideoDeviceChecker();
//
// Call them away from the user interface: isDeviceOccupied looks into every running process and tries the
// camera. The settings "VideoDeviceStateProbe/Sysfs" and "…/Dev" say where devices are looked up.
#pragma once
#include "platform/api.h"

extern "C" {

VC_API bool initializeVideoDeviceChecker(); // always true; a second call changes nothing
VC_API bool unInitializeVideoDeviceChecker();

// Looks for the devices anew. Indexes mean this list until the next call.
VC_API int getDeviceCount();

// The device's name and its path, as platform/devices writes it; UTF-8. False: no such index.
VC_API bool getDeviceNameByIndex(int index, char name[260], char path[260]);

// True when another program keeps this one from starting the camera. `packages` then gets the sandboxed
// applications among those that have it open, joined with "#" (often none), and `program` the file name
// of the first program that has it open, or nothing when it belongs to another user. Either may be null.
VC_API bool isDeviceOccupied(int index, char packages[260], char program[260]);
}
