// Work that waits for a disk while a recording, or the user, does not.
#pragma once
#include <functional>

namespace QVXSDK::Sink {

// Runs it on a thread of its own, since each disk takes its own time. The process waits for it at its end.
void runInBackground(std::function<void()> work);

} // namespace QVXSDK::Sink
