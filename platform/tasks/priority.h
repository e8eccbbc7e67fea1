// Priorities of threads.
#pragma once
#include "platform/api.h"

namespace vc::tasks {

// From now on, the calling thread gets only what others leave of the processor and the disk. Take no lock
// afterwards for which a recording could wait.
VC_API void yieldToOthers();

} // namespace vc::tasks
