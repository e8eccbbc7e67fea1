// Reads images from the X server into shared memory segments, which are reused.
#pragma once
#include "platform/screen/connection.h"
#include <cstdint>
#include <mutex>
#include <vector>

namespace vc::screen {

class Pixels {
public:
    // Throws std::runtime_error when the display's pixels are not four bytes of blue, green and red.
    explicit Pixels(const Connection& x);

    // Returns null when the drawable is gone or too small. The image is opaque and may outlive this object.
    std::shared_ptr<std::uint8_t> read(xcb_drawable_t from, int x, int y, int width, int height);

private:
    struct Segment {
        std::uint8_t* data = nullptr;
        std::size_t size = 0;
        std::uint32_t id = 0; // 0: the display does not share this memory
        Segment() = default;
        Segment(const Segment&) = delete;
        ~Segment();
    };
    struct Pool {
        std::mutex mutex;
        std::vector<std::unique_ptr<Segment>> free;
    };

    std::unique_ptr<Segment> take(std::size_t size);
    std::unique_ptr<Segment> make(std::size_t size);

    const Connection& x_;
    bool shared_ = false;
    std::shared_ptr<Pool> pool_ = std::make_shared<Pool>();
};

} // namespace vc::screen
