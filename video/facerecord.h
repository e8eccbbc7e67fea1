// One face as the signal "face-landmark-info" carries it. Coordinates are pixels of the video.
#pragma once
#include <cstdint>

namespace vc::video {

struct FaceRecord {
    struct Point {
        int32_t x, y;
    };
    Point landmarks[68];
    Point mesh[478];
    float roll; // degrees, counter-clockwise
    float reserved[3];
    int32_t box[4]; // x, y, width, height in the frame as the detector turned it
};
static_assert(sizeof(FaceRecord) == 4400);

} // namespace vc::video
