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

// The number of threads that work on one frame, including the caller.
VC_API int threads();

} // namespace vc::rows
