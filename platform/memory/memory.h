// The process's heap.
#pragma once
#include "platform/api.h"

namespace vc::memory {

/// Returns freed heap memory to the system; the allocator would otherwise keep it for threads that no longer
/// exist. Takes milliseconds, so call it after large teardowns and not on a GUI or streaming thread.
VC_API void trim();

} // namespace vc::memory
