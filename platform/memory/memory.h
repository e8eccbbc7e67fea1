// Returns freed heap memory to the system. The allocator otherwise keeps tens of megabytes in each of its
// per-thread arenas, long after the threads that used them have ended.
#pragma once
#include "platform/api.h"
#include <functional>

namespace vc::memory {

/// Runs `teardown` and returns the memory that it frees, along with other free pages. Takes milliseconds:
/// call it for large teardowns, and not on a GUI or streaming thread. Thread-safe.
VC_API void releaseAfter(const std::function<void()>& teardown);

} // namespace vc::memory
