#include "qvxsdk/Sink/Mp4Boxes.h"
#include <cstring>
#include <filesystem>
#include <fstream>
#include <gst/gst.h>
#include <vector>

namespace QVXSDK::Sink::Mp4Boxes {
namespace {

constexpr std::size_t headSize = 8;

// Flags of a track's head ("tfhd") and of its runs of samples ("trun").
enum Head : std::uint32_t {
    BaseOffset = 0x1,
    Description = 0x2,
    Duration = 0x8,
    Size = 0x10,
    Flags = 0x20,
    BaseIsFragment = 0x20000
};
enum Run : std::uint32_t { Offset = 0x1, FirstFlags = 0x4, OwnDurations = 0x100, OwnSizes = 0x200 };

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

std::uint32_t flagsOf(const std::uint8_t* box)
{
    return GST_READ_UINT32_BE(box + headSize) & 0xffffff;
}

// The muxer notes in the head what all samples share. When one differs, it moves that to the samples so far,
// and later ones that are like the first say nothing. The head has room for both values once it no longer
// says where the data begins: that is then counted from the fragment.
void mendTrack(std::uint8_t* data, std::size_t size, std::uint64_t position)
{
    std::uint8_t* head = nullptr;
    std::vector<std::uint8_t*> runs;
    std::uint32_t known = OwnDurations | OwnSizes;
    forEachBox(data, size, [&](std::uint8_t* box, std::size_t length) {
        if (isBox(box, "tfhd") && (flagsOf(box) & ~(Duration | Size | Flags)) == BaseOffset) head = box;
        if (!isBox(box, "trun") || length < 20 || !(flagsOf(box) & Offset)) return;
        runs.push_back(box);
        known &= flagsOf(box);
    });
    if (!head || runs.empty()) return;
    const std::uint32_t shared = flagsOf(head) & (Duration | Size);
    if (shared & Duration) known |= OwnDurations;
    if (shared & Size) known |= OwnSizes;
    const std::uint32_t first = flagsOf(runs.front());
    if (known == (OwnDurations | OwnSizes) || shared == (Duration | Size)) return;
    if (!(shared & Duration || first & OwnDurations) || !(shared & Size || first & OwnSizes)) return;

    const std::uint64_t base = GST_READ_UINT64_BE(head + 16);
    const std::uint8_t* fromHead = head + 24;
    const std::uint8_t* fromSample = runs.front() + (first & FirstFlags ? 24 : 20);
    const auto next = [](const std::uint8_t*& from) { return GST_READ_UINT32_BE((from += 4) - 4); };
    const std::uint32_t duration = next(shared & Duration ? fromHead : fromSample);
    const std::uint32_t length = next(shared & Size ? fromHead : fromSample);
    const std::uint32_t flags = flagsOf(head) & Flags;
    const std::uint32_t flagsOfSamples = flags ? next(fromHead) : 0;

    GST_WRITE_UINT32_BE(head + headSize,
                        BaseIsFragment | Duration | Size | flags | (shared ? Description : Head(0)));
    std::uint8_t* to = head + 16;
    const auto put = [&to](std::uint32_t value) { GST_WRITE_UINT32_BE((to += 4) - 4, value); };
    if (shared) put(1); // fills the place that is left over: the track's only description
    put(duration);
    put(length);
    if (flags) put(flagsOfSamples);
    for (std::uint8_t* run : runs)
        GST_WRITE_UINT32_BE(run + 16, std::uint32_t(GST_READ_UINT32_BE(run + 16) + base - position));
}

// Whether there is a list of formats in it, however deep, that is empty.
bool hasNoFormat(std::uint8_t* data, std::size_t size)
{
    bool found = false;
    forEachBox(data, size, [&](std::uint8_t* box, std::size_t length) {
        if (isBox(box, "mdia") || isBox(box, "minf") || isBox(box, "stbl"))
            found = found || hasNoFormat(box + headSize, length - headSize);
        else if (isBox(box, "stsd") && length >= 16)
            found = GST_READ_UINT32_BE(box + 12) == 0;
    });
    return found;
}

} // namespace

bool isIndex(const std::uint8_t* data, std::size_t size)
{
    return size > headSize && isBox(data, "moov") && GST_READ_UINT32_BE(data) == size;
}

void hideEmptyTracks(std::uint8_t* data, std::size_t size)
{
    forEachBox(data + headSize, size - headSize, [](std::uint8_t* box, std::size_t length) {
        if (isBox(box, "trak") && hasNoFormat(box + headSize, length - headSize))
            std::memcpy(box + 4, "free", 4); // room that nobody reads
    });
}

bool isFragment(const std::uint8_t* data, std::size_t size)
{
    return size > 2 * headSize && isBox(data, "moof") && isBox(data + headSize, "mfhd") &&
           GST_READ_UINT32_BE(data) == size;
}

void mendFragment(std::uint8_t* data, std::size_t size, std::uint64_t position)
{
    forEachBox(data + headSize, size - headSize, [&](std::uint8_t* box, std::size_t length) {
        if (isBox(box, "traf")) mendTrack(box + headSize, length - headSize, position);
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
