#include "video/sticker/apng.h"
#include <algorithm>
#include <png.h>
#include <stdexcept>
#include <string_view>
#include <zlib.h>

namespace vc::video {
namespace {

using Bytes = std::span<const uint8_t>;
using Buffer = std::vector<uint8_t>;

constexpr uint8_t signature[] = {0x89, 'P', 'N', 'G', '\r', '\n', 0x1a, '\n'};
constexpr uint32_t maxSide = 4096;
constexpr size_t maxPixels = 1 << 28; // of all frames

void require(bool condition, const char* problem)
{
    if (!condition) throw std::runtime_error(problem);
}

uint32_t bigEndian(Bytes bytes, size_t at, size_t size = 4)
{
    require(at + size <= bytes.size(), "the PNG file is truncated");
    uint32_t value = 0;
    for (size_t i = 0; i < size; ++i) value = value << 8 | bytes[at + i];
    return value;
}

void append(Buffer& to, Bytes bytes)
{
    std::ranges::copy(bytes, std::back_inserter(to));
}

void appendNumber(Buffer& to, uint32_t value)
{
    for (int shift = 24; shift >= 0; shift -= 8) to.push_back(uint8_t(value >> shift));
}

void appendChunk(Buffer& to, std::string_view type, Bytes content)
{
    appendNumber(to, uint32_t(content.size()));
    const size_t start = to.size();
    std::ranges::copy(type, std::back_inserter(to));
    append(to, content);
    appendNumber(to, uint32_t(crc32_z(0, &to[start], to.size() - start)));
}

enum class Dispose { none, background, previous };

struct CodedFrame {
    uint32_t width, height, x = 0, y = 0;
    double delay = 0.1;
    Dispose dispose = Dispose::none;
    bool blend = false;
    Buffer data;
};

struct CodedFile {
    uint32_t width = 0, height = 0;
    Bytes format;   // IHDR after the size
    Buffer palette; // whole PLTE and tRNS chunks
    std::vector<CodedFrame> frames;
};

CodedFrame readFrameControl(Bytes chunk, const CodedFile& file)
{
    const uint32_t denominator = bigEndian(chunk, 22, 2), dispose = bigEndian(chunk, 24, 1),
                   blend = bigEndian(chunk, 25, 1);
    CodedFrame frame{bigEndian(chunk, 4),
                     bigEndian(chunk, 8),
                     bigEndian(chunk, 12),
                     bigEndian(chunk, 16),
                     double(bigEndian(chunk, 20, 2)) / (denominator ? denominator : 100),
                     Dispose(dispose),
                     blend == 1};
    require(uint64_t(frame.x) + frame.width <= file.width &&
                uint64_t(frame.y) + frame.height <= file.height && dispose <= 2 && blend <= 1,
            "a frame control chunk is invalid");
    return frame;
}

CodedFile split(Bytes bytes)
{
    require(bytes.size() > 8 && std::ranges::equal(bytes.first(8), signature), "not a PNG file");
    CodedFile file;
    Buffer still; // the default image, unless it is the first frame
    uint32_t announced = 0;
    for (size_t at = 8;;) {
        const size_t size = bigEndian(bytes, at);
        const uint32_t checksum = bigEndian(bytes, at + 8 + size);
        require(checksum == crc32_z(0, &bytes[at + 4], size + 4), "a PNG chunk is damaged");
        const std::string_view type(reinterpret_cast<const char*>(&bytes[at + 4]), 4);
        const Bytes content = bytes.subspan(at + 8, size);
        require((type == "IHDR") == (at == 8), "the PNG header is misplaced");
        at += size + 12;
        if (type == "IEND") break;
        if (type == "IHDR") {
            file.width = bigEndian(content, 0);
            file.height = bigEndian(content, 4);
            file.format = content.subspan(8);
        } else if (type == "PLTE" || type == "tRNS") {
            appendChunk(file.palette, type, content);
        } else if (type == "acTL") {
            announced = bigEndian(content, 0);
        } else if (type == "fcTL" && announced) {
            file.frames.push_back(readFrameControl(content, file));
        } else if (type == "IDAT") {
            append(file.frames.empty() ? still : file.frames.back().data, content);
        } else if (type == "fdAT" && announced) {
            require(!file.frames.empty() && size >= 4, "frame data is misplaced");
            append(file.frames.back().data, content.subspan(4));
        }
    }
    require(file.frames.size() == announced, "the animation has the wrong number of frames");
    if (!announced)
        file.frames.push_back({.width = file.width, .height = file.height, .data = std::move(still)});
    require(file.width <= maxSide && file.height <= maxSide &&
                file.frames.size() * file.width * file.height <= maxPixels,
            "the image is too large");
    return file;
}

std::vector<uint32_t> decode(const CodedFile& file, const CodedFrame& frame)
{
    Buffer header, png;
    appendNumber(header, frame.width);
    appendNumber(header, frame.height);
    append(header, file.format);
    append(png, signature);
    appendChunk(png, "IHDR", header);
    append(png, file.palette);
    appendChunk(png, "IDAT", frame.data);
    appendChunk(png, "IEND", {});

    std::vector<uint32_t> pixels(size_t(frame.width) * frame.height);
    png_image image{.version = PNG_IMAGE_VERSION}; // libpng frees it on failure and when it has finished
    require(png_image_begin_read_from_memory(&image, png.data(), png.size()), image.message);
    image.format = PNG_FORMAT_RGBA;
    image.flags |= PNG_IMAGE_FLAG_16BIT_sRGB;
    require(png_image_finish_read(&image, nullptr, pixels.data(), 0, nullptr), image.message);
    return pixels;
}

// Straight alpha in and out. Rounds as ffmpeg does, which the tests compare with.
uint32_t over(uint32_t source, uint32_t canvas)
{
    if (source >> 24 == 0) return canvas;
    const uint32_t above = (source >> 24) * 255, below = (canvas >> 24) * (255 - (source >> 24));
    const uint32_t alpha = (above + below + 127) / 255, half = canvas >> 24 == 255 ? 127 * 255 : 0;
    uint32_t result = alpha << 24;
    for (int shift = 0; shift < 24; shift += 8) {
        const uint32_t sum = (source >> shift & 255) * above + (canvas >> shift & 255) * below;
        result |= std::min((sum + half) / (255 * alpha), 255u) << shift;
    }
    return result;
}

} // namespace

Animation decodePng(Bytes bytes)
{
    const CodedFile file = split(bytes);
    Animation animation{int(file.width), int(file.height)};
    std::vector<uint32_t> canvas(size_t(file.width) * file.height);
    for (const CodedFrame& frame : file.frames) {
        const std::vector<uint32_t> pixels = decode(file, frame);
        std::vector<uint32_t> shown = canvas;
        const uint32_t* source = pixels.data();
        for (size_t y = frame.y; y < frame.y + frame.height; ++y)
            for (size_t at = y * file.width + frame.x, end = at + frame.width; at < end; ++at, ++source) {
                shown[at] = frame.blend ? over(*source, canvas[at]) : *source;
                if (frame.dispose != Dispose::previous)
                    canvas[at] = frame.dispose == Dispose::none ? shown[at] : 0;
            }
        animation.frames.push_back({std::move(shown), frame.delay});
    }
    return animation;
}

} // namespace vc::video
