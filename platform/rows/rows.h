// Work on pictures, spread over the processor.
//
//   rows::run(height, 16, [&](int first, int end) { … });   // returns when all rows are done
//
// One pool for the whole process. Any thread may call, several at once and from inside a band: the
// caller always works itself, so a call ends even while every other thread is busy. Bands are handed
// out in order, each exactly once; what a band wrote is visible to the caller afterwards.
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

// How many threads work on one picture, the caller included.
VC_API int threads();

} // namespace vc::rows
