#include "platform/memory/memory.h"
#include <cstdint>
#include <malloc.h>
#include <mutex>
#include <sys/mman.h>

namespace vc::memory {
namespace {

constexpr std::size_t smallPage = 4 << 10, hugePage = 2 << 20;

// Setting a threshold turns off glibc's own adjustment of both. These are the values it would grow to; with
// them, large blocks that are allocated one by one are reused instead of being mapped anew.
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

// Huge pages must be aligned, and the system aligns to small ones.
std::byte* mapAligned(std::size_t size, std::size_t alignment)
{
    void* const all =
        mmap(nullptr, size + alignment, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    if (all == MAP_FAILED) return nullptr;
    auto* const begin = static_cast<std::byte*>(all);
    const std::size_t before = -reinterpret_cast<std::uintptr_t>(begin) % alignment;
    if (before) munmap(begin, before);
    if (before < alignment) munmap(begin + before + size, alignment - before);
    return begin + before;
}

} // namespace

Frame::Frame(std::size_t size) : size_((size + smallPage - 1) / smallPage * smallPage)
{
    data_ = mapAligned(size_, size_ < hugePage ? smallPage : hugePage);
    if (data_ && size_ >= hugePage) madvise(data_, size_, MADV_HUGEPAGE); // a hint
}

Frame::~Frame()
{
    if (data_) munmap(data_, size_);
}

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
