// The small copy of a frame that face detection works on.
#pragma once
#include <cstdint>
#include <gst/video/video.h>
#include <optional>
#include <vector>

namespace vc::faces {

struct Thumbnail {
    static constexpr int width = 240;
    int height;
    float scale;                 // thumbnail pixels per frame pixel
    std::vector<uint8_t> pixels; // packed BGR
};

// Takes any raw video format. Reads only a few rows for each row of the result. Fails if the buffer cannot be
// mapped or the frame is too flat for one row.
std::optional<Thumbnail> makeThumbnail(GstBuffer* buffer, const GstVideoInfo& info);

} // namespace vc::faces
