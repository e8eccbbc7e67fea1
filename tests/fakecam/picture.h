// The test pattern of a fake camera: colour bars, a moving white line, and the frame number as eight squares
// in the upper left corner (white is 1, highest bit first), so that a test can identify a decoded frame.
#pragma once
#include <cstddef>
#include <cstdint>
#include <map>
#include <string>
#include <vector>

namespace fakecam {

// All formats but YUYV, NV12 and P010.
bool isCompressed(std::uint32_t format);

class Scene {
public:
    void setup(std::uint32_t format, unsigned width, unsigned height);
    // Raw frames of this format and size that replace the pattern. An empty path selects the pattern.
    void loadFilm(const std::string& path);
    // Writes frame `number` (it repeats every 256) and returns its size in bytes.
    std::size_t write(unsigned number, std::uint8_t* target);
    void whiten(std::uint8_t* frame) const; // YUYV or NV12
    std::size_t limit() const;              // the maximum size of a frame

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
    std::vector<std::uint8_t> m_background, m_film;
    std::map<unsigned, std::vector<std::uint8_t>> m_compressed; // encoding takes longer than a frame lasts
};

} // namespace fakecam
