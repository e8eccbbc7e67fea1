// A view of one video frame in system memory, as the video effect libraries take it. It has plain types only,
// so kernel files (see vc_kernels) may include it.
#pragma once
#include <cstdint>
#include <cstring>

namespace vc::video {

// Four bytes per pixel. rgb10a2 has red in the lowest ten bits and alpha in the top two.
enum class Format : uint8_t { bgra, rgba, rgb10a2 };

struct Frame {
    uint8_t* data = nullptr;
    long stride = 0; // bytes from row to row; a multiple of four
    int width = 0, height = 0;
    Format format = Format::bgra;

    [[gnu::always_inline]] uint32_t* row(int y) const
    {
        return reinterpret_cast<uint32_t*>(data + y * stride);
    }
};

[[gnu::always_inline]] inline void makeTransparent(const Frame& frame)
{
    for (int y = 0; y < frame.height; ++y) std::memset(frame.row(y), 0, frame.width * 4L);
}

} // namespace vc::video
