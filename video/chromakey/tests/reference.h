// The passes of the chroma key for one pixel, written out plainly in double precision and without shortcuts.
// Each reads the real planes before it, so that differences do not add up from pass to pass.
#pragma once
#include "video/chromakey/kernels/passes.h"
#include <array>

namespace vc::video::reference {

// The four channels of a plane, from the lowest bits up. NaN marks one that is unused.
using Texel = std::array<double, 4>;
using Pass = Texel(const KeyJob& job, int x, int y);
Pass keyed, holes, eroded, mainPass, hair, edges, restored, output;

// Set when a comparison was so close that single precision may decide it the other way.
extern bool closeCall;

} // namespace vc::video::reference
