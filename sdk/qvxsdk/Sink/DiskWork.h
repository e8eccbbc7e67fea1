// Work that waits for a disk while a recording, or the user, does not.
#pragma once
#include <functional>

namespace QVXSDK::Sink {

// Runs it on a thread of its own, since each disk takes its own time.
void runInBackground(std::function<void()> task);

// Waits for all of it. A recording that is not finished by then is finished at the next start.
void finishBackgroundWork();

// Waits until the disk has the file's data and length. Returns 0 or a value of errno.
[[nodiscard]] int storeData(int file);

} // namespace QVXSDK::Sink
