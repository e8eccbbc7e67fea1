#include "qvxsdk/Sink/MuxerFixes.h"
#include "qvxsdk/Sink/Mp4Boxes.h"
#include <algorithm>
#include <cstring>
#include <vector>

namespace QVXSDK::Sink::MuxerFixes {
namespace {

using namespace Mp4Boxes;

std::uint32_t flagsOf(const std::uint8_t* box)
{
    return GST_READ_UINT32_BE(box + headerSize) & 0xffffff;
}

// The muxer stores values that all samples share in the track header. When a sample differs, it moves the
// value into the samples so far, and later samples that equal the first get none. The header has room for
// both defaults once it drops the base data offset; data offsets are then relative to the fragment.
void fixTrack(Bytes traf, std::uint64_t position)
{
    std::uint8_t* head = nullptr;
    std::vector<std::uint8_t*> runs;
    std::uint32_t known = ownDurations | ownSizes;
    forEach(traf.subspan(headerSize), [&](Bytes box) {
        if (box.size() < 20) return;
        const std::uint32_t flags = flagsOf(box.data());
        if (typeOf(box) == "tfhd" && (flags & ~(hasDuration | hasSize | hasFlags)) == hasBase)
            head = box.data();
        if (typeOf(box) != "trun" || !(flags & hasOffset)) return;
        runs.push_back(box.data());
        known &= flags;
    });
    if (!head || runs.empty()) return;
    const std::uint32_t shared = flagsOf(head) & (hasDuration | hasSize);
    if (shared & hasDuration) known |= ownDurations;
    if (shared & hasSize) known |= ownSizes;
    const std::uint32_t first = flagsOf(runs.front());
    if (known == (ownDurations | ownSizes) || shared == (hasDuration | hasSize)) return;
    if (!(shared & hasDuration || first & ownDurations) || !(shared & hasSize || first & ownSizes)) return;

    const std::uint64_t base = GST_READ_UINT64_BE(head + 16);
    const std::uint8_t* fromHead = head + 24;
    const std::uint8_t* fromSample = runs.front() + (first & hasFirstFlags ? 24 : 20);
    const auto next = [](const std::uint8_t*& from) { return GST_READ_UINT32_BE((from += 4) - 4); };
    const std::uint32_t duration = next(shared & hasDuration ? fromHead : fromSample);
    const std::uint32_t length = next(shared & hasSize ? fromHead : fromSample);
    const std::uint32_t flags = flagsOf(head) & hasFlags;
    const std::uint32_t flagsOfSamples = flags ? next(fromHead) : 0;

    GST_WRITE_UINT32_BE(head + headerSize,
                        baseIsFragment | hasDuration | hasSize | flags | (shared ? hasDescription : 0));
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
bool hasEmptyDescription(Bytes parent)
{
    bool found = false;
    forEach(parent.subspan(headerSize), [&](Bytes box) {
        if (typeOf(box) == "mdia" || typeOf(box) == "minf" || typeOf(box) == "stbl")
            found = found || hasEmptyDescription(box);
        else if (typeOf(box) == "stsd" && box.size() >= 16)
            found = GST_READ_UINT32_BE(&box[12]) == 0;
    });
    return found;
}

// Where the boxes begin that a box contains; 0 if they lead to no Opus header.
std::size_t childrenOf(Bytes box)
{
    if (typeOf(box) == "stsd") return headerSize + 8;
    if (typeOf(box) == "Opus" && box.size() >= 18)
        return headerSize + (GST_READ_UINT16_BE(&box[16]) == 1 ? 44 : 28); // 1: QuickTime
    for (const char* const type : {"moov", "trak", "mdia", "minf", "stbl"})
        if (typeOf(box) == type) return headerSize;
    return 0;
}

} // namespace

bool isIndex(std::span<const std::uint8_t> data)
{
    return data.size() > headerSize && typeOf(data) == "moov" &&
           GST_READ_UINT32_BE(data.data()) == data.size();
}

void hideEmptyTracks(Bytes moov)
{
    forEach(moov.subspan(headerSize), [](Bytes box) {
        if (typeOf(box) == "trak" && hasEmptyDescription(box)) std::memcpy(&box[4], "free", 4);
    });
}

void fixOpusHeaders(Bytes boxes)
{
    forEach(boxes, [](Bytes box) {
        const std::size_t children = childrenOf(box);
        if (children && box.size() > children) fixOpusHeaders(box.subspan(children));
        if (typeOf(box) != "dOps" || box.size() < 19) return;
        std::uint8_t *const skipped = &box[10], *const sampleRate = &box[12], *const gain = &box[16];
        if (GST_READ_UINT32_BE(sampleRate) < GST_READ_UINT32_LE(sampleRate)) return; // it is right
        for (std::uint8_t* const field : {skipped, gain}) std::swap(field[0], field[1]);
        std::reverse(sampleRate, gain);
    });
}

bool isFragment(std::span<const std::uint8_t> data)
{
    return data.size() > 2 * headerSize && typeOf(data) == "moof" &&
           typeOf(data.subspan(headerSize)) == "mfhd" && GST_READ_UINT32_BE(data.data()) == data.size();
}

void fixFragment(Bytes moof, std::uint64_t position)
{
    forEach(moof.subspan(headerSize), [&](Bytes box) {
        if (typeOf(box) == "traf") fixTrack(box, position);
    });
}

} // namespace QVXSDK::Sink::MuxerFixes
