#include "platform/memory/memory.h"
#include <malloc.h>
#include <mutex>

namespace vc::memory {
namespace {

// Setting a threshold turns off glibc's own adjustment of both. These are the values it would grow to; with
// them, frames that are allocated one by one are reused instead of being mapped anew.
constexpr int mmapThreshold = 32 << 20;
constexpr int usualTrimThreshold = 2 * mmapThreshold;
constexpr int eagerTrimThreshold = 128 << 10;

// Small blocks in "fast bins" stay apart from the free memory around them until malloc_trim joins them. That
// can move large free blocks into an arena's top, which malloc_trim leaves resident.
constexpr int noFastBins = 0;

void countTeardowns(int change)
{
    static std::mutex mutex;
    static int running = 0;
    const std::lock_guard lock(mutex);
    running += change;
    mallopt(M_MXFAST, noFastBins);
    mallopt(M_MMAP_THRESHOLD, mmapThreshold);
    mallopt(M_TRIM_THRESHOLD, running ? eagerTrimThreshold : usualTrimThreshold);
}

} // namespace

// malloc_trim does not reach the free top of a thread's arena. Only free() shrinks that, and only when it
// exceeds the trim threshold.
void releaseAfter(const std::function<void()>& teardown)
{
    countTeardowns(+1);
    teardown();
    malloc_trim(0);
    countTeardowns(-1);
}

} // namespace vc::memory
