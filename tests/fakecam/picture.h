// What a fake camera sees: colour bars, a white line that moves, and the number of the picture as
// eight squares in the upper left corner (white is 1, the highest bit first), so that a test can tell
// from a decoded picture which one it is.
#pragma once
#include <cstddef>
#include <cstdint>
#include <map>
#include <vector>

namespace fakecam {

// All formats but YUYV, NV12 and P010.
bool isCompressed(std::uint32_t format);

class Scene {
public:
    void setup(std::uint32_t format, unsigned width, unsigned height);
    // Writes picture `number` (it repeats every 256) and gives its size in bytes.
    std::size_t write(unsigned number, std::uint8_t* target);
    std::size_t limit() const; // the most that a picture can take

private:
    struct Colour {
        std::uint8_t y, u, v;
    };
    void fill(std::uint8_t* picture, unsigned x, unsigned y, unsigned width, unsigned height,
              Colour colour) const;
    void mark(std::uint8_t* picture, unsigned number) const;
    const std::vector<std::uint8_t>& compressed(unsigned number);
    void compressVideo();

    std::uint32_t m_format = 0;
    unsigned m_width = 0, m_height = 0;
    std::vector<std::uint8_t> m_background;
    std::map<unsigned, std::vector<std::uint8_t>> m_compressed; // encoding takes longer than a picture lasts
};

} // namespace fakecam
