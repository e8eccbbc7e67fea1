// Runs a function over bands of image rows in parallel.
//
//   rows::run(height, 16, [&](int first, int end) { … });   // returns when all rows are done
//
// There is one pool per process. Any thread may call, concurrently and from inside a band: the caller works
// too, so a call finishes even when all pool threads are busy. Bands are handed out in order, each exactly
// once, and their writes are visible to the caller afterwards. Other threads are woken only for work that
// takes much longer than waking them: the caller processes a small image alone.
#pragma once
#include "platform/api.h"
#include <memory>
#include <type_traits>

namespace vc::rows {

using Band = void (*)(const void* work, int first, int end);
VC_API void run(int rows, int band, Band function, const void* work);

// `band` is how many rows one thread takes at a time: enough for about 50 µs of work.
template <class Work>
void run(int rows, int band, const Work& work)
{
    run(
        rows, band,
        [](const void* work, int first, int end) { (*static_cast<const Work*>(work))(first, end); },
        std::addressof(work));
}

// For frames that are due one by one, in real time. While the object exists, its thread does up to two
// milliseconds of work alone: waking others would take more processor time and win nothing.
class VC_API Unhurried {
public:
    Unhurried();
    ~Unhurried();
    Unhurried(const Unhurried&) = delete;
    Unhurried& operator=(const Unhurried&) = delete;

private:
    bool before_;
};

// The number of threads that work on one frame, including the caller.
VC_API int threads();

} // namespace vc::rows
