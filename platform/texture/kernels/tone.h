// The inner loop of the tone curves; see mix.h for why it has plain types only.
#pragma once
#include <cstdint>

namespace vc::texture {

// Tables are read at the square root of the light, or at the fourth root, which the PQ curve needs.
struct ToneJob {
    static constexpr int steps = 4096;
    const float* decode;    // 1024 entries
    const float* squeeze;   // steps + 1 entries or none: light / brightest
    const uint32_t* encode; // steps + 1 entries, 0 to 1023
    float colours[9];
    float brightest;
    bool steep, inBgra, outBgra;
};

namespace v3 {
void tone(const ToneJob& job, const uint32_t* in, uint32_t* out, int count);
}
namespace baseline {
void tone(const ToneJob& job, const uint32_t* in, uint32_t* out, int count);
}

} // namespace vc::texture
