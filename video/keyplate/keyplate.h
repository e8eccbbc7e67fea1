// Turns a photograph of a green screen into clean plates for the chroma key: whatever is not confidently
// screen is painted over with the screen's mean colour of that row or column. Has no state.
//
// OpenCV's image codecs bring about a hundred libraries with them, so the SDK loads this one only when
// needed.
#pragma once
#include "platform/api.h"
#include <cstdint>
#include <span>
#include <vector>

namespace vc::video {

// The screen's colours in HSV, each from 0 to 1.
struct KeyRange {
    float minHue = 0.25f, maxHue = 0.5f, minSaturation = 0.05f, maxSaturation = 1, minValue = 0.05f,
          maxValue = 1;
};

struct KeyPlates {
    std::vector<uint8_t> files[2]; // 32-bit BMP
    KeyRange range;                // of the second plate
    bool corrected = false;        // the screen leans towards cyan, and the second plate is corrected for it
};

} // namespace vc::video

// `file` is the content of a picture file. Returns false if it cannot be decoded.
extern "C" VC_API bool vcEstimateKeyPlates(std::span<const uint8_t> file, vc::video::KeyPlates& result);
