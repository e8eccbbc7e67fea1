#include "qvxsdk/Sink/Mp4Boxes.h"
#include <algorithm>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <gst/gst.h>
#include <vector>

namespace QVXSDK::Sink::Mp4Boxes {
namespace {

constexpr std::size_t headerSize = 8;

// Flags of the track fragment header ("tfhd") and of its sample runs ("trun").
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

// Calls `work` with each box of a sequence, and its length.
template <class Work>
void forEachBox(std::uint8_t* data, std::size_t size, Work work)
{
    while (size >= headerSize) {
        const std::size_t length = GST_READ_UINT32_BE(data);
        if (length < headerSize || length > size) return;
        work(data, length);
        data += length;
        size -= length;
    }
}

std::uint32_t flagsOf(const std::uint8_t* box)
{
    return GST_READ_UINT32_BE(box + headerSize) & 0xffffff;
}

// The muxer stores values that all samples share in the track header. When a sample differs, it moves the
// value into the samples so far, and later samples that equal the first get none. The header has room for
// both defaults once it drops the base data offset; data offsets are then relative to the fragment.
void fixTrack(std::uint8_t* data, std::size_t size, std::uint64_t position)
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

    GST_WRITE_UINT32_BE(head + headerSize,
                        BaseIsFragment | Duration | Size | flags | (shared ? Description : Head(0)));
    std::uint8_t* to = head + 16;
    const auto put = [&to](std::uint32_t value) { GST_WRITE_UINT32_BE((to += 4) - 4, value); };
    if (shared) put(1); // fills the remaining four bytes: the index of the only sample description
    put(duration);
    put(length);
    if (flags) put(flagsOfSamples);
    for (std::uint8_t* run : runs)
        GST_WRITE_UINT32_BE(run + 16, std::uint32_t(GST_READ_UINT32_BE(run + 16) + base - position));
}

// Whether the box contains an empty sample description ("stsd"), at any depth.
bool hasEmptyDescription(std::uint8_t* data, std::size_t size)
{
    bool found = false;
    forEachBox(data, size, [&](std::uint8_t* box, std::size_t length) {
        if (isBox(box, "mdia") || isBox(box, "minf") || isBox(box, "stbl"))
            found = found || hasEmptyDescription(box + headerSize, length - headerSize);
        else if (isBox(box, "stsd") && length >= 16)
            found = GST_READ_UINT32_BE(box + 12) == 0;
    });
    return found;
}

// Where the boxes begin that a box contains; 0 if they lead to no Opus header.
std::size_t childrenOf(const std::uint8_t* box)
{
    if (isBox(box, "stsd")) return headerSize + 8;
    if (isBox(box, "Opus")) return headerSize + (GST_READ_UINT16_BE(box + 16) == 1 ? 44 : 28); // 1: QuickTime
    for (const char* const type : {"moov", "trak", "mdia", "minf", "stbl"})
        if (isBox(box, type)) return headerSize;
    return 0;
}

} // namespace

bool isIndex(const std::uint8_t* data, std::size_t size)
{
    return size > headerSize && isBox(data, "moov") && GST_READ_UINT32_BE(data) == size;
}

void hideEmptyTracks(std::uint8_t* data, std::size_t size)
{
    forEachBox(data + headerSize, size - headerSize, [](std::uint8_t* box, std::size_t length) {
        if (isBox(box, "trak") && hasEmptyDescription(box + headerSize, length - headerSize))
            std::memcpy(box + 4, "free", 4);
    });
}

void fixOpusHeaders(std::uint8_t* data, std::size_t size)
{
    forEachBox(data, size, [](std::uint8_t* box, std::size_t length) {
        const std::size_t children = childrenOf(box);
        if (children && length > children) fixOpusHeaders(box + children, length - children);
        if (!isBox(box, "dOps") || length < 19) return;
        std::uint8_t *const skipped = box + 10, *const sampleRate = box + 12, *const gain = box + 16;
        if (GST_READ_UINT32_BE(sampleRate) < GST_READ_UINT32_LE(sampleRate)) return; // it is right
        for (std::uint8_t* const field : {skipped, gain}) std::swap(field[0], field[1]);
        std::reverse(sampleRate, gain);
    });
}

bool isFragment(const std::uint8_t* data, std::size_t size)
{
    return size > 2 * headerSize && isBox(data, "moof") && isBox(data + headerSize, "mfhd") &&
           GST_READ_UINT32_BE(data) == size;
}

void fixFragment(std::uint8_t* data, std::size_t size, std::uint64_t position)
{
    forEachBox(data + headerSize, size - headerSize, [&](std::uint8_t* box, std::size_t length) {
        if (isBox(box, "traf")) fixTrack(box + headerSize, length - headerSize, position);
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
        if (length == 1) length = GST_READ_UINT64_BE(head + headerSize);
        if (length < headerSize || length > size - end) break;
        end += length;
    }
    if (end && end < size) std::filesystem::resize_file(path, end, error);
}

} // namespace QVXSDK::Sink::Mp4Boxes
