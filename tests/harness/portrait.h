// A real photograph of a face: the public-domain astronaut of Debian's python3-skimage.
#pragma once
#include "tests/harness/process.h"
#include <string>
#include <vector>

namespace vc::harness::portrait {

constexpr const char* file = "/usr/lib/python3/dist-packages/skimage/data/astronaut.png";

// Read off the enlarged photograph by eye, in pixels of its upper 512 x 288.
struct Spot {
    double x, y;
};
constexpr Spot noseTip{224, 127}, leftEyeCorner{194, 101}, rightEyeCorner{258, 104};
constexpr double width = 512, faceWidth = 89;

// That part of the photograph after some ffmpeg filters, as raw pixels of an ffmpeg format.
inline std::string render(const std::string& filters, const std::string& format)
{
    return outputOf({"ffmpeg", "-v", "error", "-i", file, "-vf", "crop=512:288:0:0," + filters, "-pix_fmt",
                     format, "-f", "rawvideo", "-"});
}

} // namespace vc::harness::portrait
