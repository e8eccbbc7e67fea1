#include "qvxsdk/Sink/Mp4Boxes.h"
#include <cstring>
#include <filesystem>
#include <fstream>
#include <gst/gst.h>

namespace QVXSDK::Sink::Mp4Boxes {
namespace {

constexpr std::size_t headSize = 8;
constexpr std::uint32_t defaultSize = 0x10; // in the flags of "tfhd"
constexpr std::uint32_t ownSizes = 0x200;   // in the flags of "trun"

bool isBox(const std::uint8_t* data, const char* type)
{
    return std::memcmp(data + 4, type, 4) == 0;
}

// Calls `work` with every box in a row of boxes, and its length.
template <class Work>
void forEachBox(std::uint8_t* data, std::size_t size, Work work)
{
    while (size >= headSize) {
        const std::size_t length = GST_READ_UINT32_BE(data);
        if (length < headSize || length > size) return;
        work(data, length);
        data += length;
        size -= length;
    }
}

void mendTrack(std::uint8_t* data, std::size_t size)
{
    std::uint32_t defaults = 0;
    forEachBox(data, size, [&](std::uint8_t* box, std::size_t length) {
        if (length < headSize + 4) return;
        const std::uint32_t flags = GST_READ_UINT32_BE(box + headSize);
        if (isBox(box, "tfhd")) defaults = flags;
        if (isBox(box, "trun") && !(flags & ownSizes) && !(defaults & defaultSize))
            std::memcpy(box + 4, "free", 4);
    });
}

} // namespace

bool isFragment(const std::uint8_t* data, std::size_t size)
{
    return size > 2 * headSize && isBox(data, "moof") && isBox(data + headSize, "mfhd") &&
           GST_READ_UINT32_BE(data) == size;
}

void mendFragment(std::uint8_t* data, std::size_t size)
{
    forEachBox(data + headSize, size - headSize, [](std::uint8_t* box, std::size_t length) {
        if (isBox(box, "traf")) mendTrack(box + headSize, length - headSize);
    });
}

void cutAfterLastBox(const std::string& path)
{
    std::error_code error;
    const auto size = std::filesystem::file_size(path, error);
    std::ifstream file(path, std::ios::binary);
    std::uint64_t end = 0;
    while (!error && file.seekg(std::streamoff(end))) {
        unsigned char head[16];
        if (!file.read(reinterpret_cast<char*>(head), sizeof head)) break;
        std::uint64_t length = GST_READ_UINT32_BE(head);
        if (length == 1) length = GST_READ_UINT64_BE(head + headSize);
        if (length < headSize || length > size - end) break;
        end += length;
    }
    if (end && end < size) std::filesystem::resize_file(path, end, error);
}

} // namespace QVXSDK::Sink::Mp4Boxes
