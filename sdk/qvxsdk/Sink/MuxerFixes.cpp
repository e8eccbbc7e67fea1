#include "qvxsdk/Sink/MuxerFixes.h"
#include "qvxsdk/Sink/Mp4Boxes.h"
#include <algorithm>
#include <cstring>
#include <vector>

namespace QVXSDK::Sink::MuxerFixes {
namespace {

using namespace Mp4Boxes;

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
        if (typeOf(box) != "trak") return;
        const std::span<const std::uint8_t> description = find(box, {"mdia", "minf", "stbl", "stsd"});
        if (description.size() >= 16 && GST_READ_UINT32_BE(&description[12]) == 0)
            std::memcpy(&box[4], "free", 4);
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

void delayAudio(std::vector<std::uint8_t>& moov, GstClockTime start)
{
    const auto positionOf = [&](std::span<const std::uint8_t> box) { return box.data() - moov.data(); };
    std::ptrdiff_t track = 0, media = 0;
    forEach(Bytes(moov).subspan(headerSize), [&](Bytes box) {
        if (typeOf(box) != "trak" || find(box, {"mdia", "minf", "smhd"}).empty()) return;
        track = positionOf(box);
        media = positionOf(find(box, {"mdia"}));
    });
    const std::span<const std::uint8_t> header = find(moov, {"mvhd"});
    if (!start || !track || header.size() < 24) return;

    // A pause, and all of the track after it.
    std::uint8_t edits[] = {0, 0, 0, 48, 'e', 'd', 't', 's', 0, 0, 0, 40, 'e', 'l', 's', 't',
                            0, 0, 0, 0,  0,   0,   0,   2,   0, 0, 0, 0,  255, 255, 255, 255,
                            0, 1, 0, 0,  0,   0,   0,   0,   0, 0, 0, 0,  0,   1,   0,   0};
    const std::uint32_t timescale = GST_READ_UINT32_BE(&header[20]);
    GST_WRITE_UINT32_BE(&edits[24], gst_util_uint64_scale_round(start, timescale, GST_SECOND));
    moov.insert(moov.begin() + media, std::begin(edits), std::end(edits));
    for (std::uint8_t* const size : {&moov[0], &moov[std::size_t(track)]})
        GST_WRITE_UINT32_BE(size, GST_READ_UINT32_BE(size) + sizeof edits);
}

bool isFragment(std::span<const std::uint8_t> data)
{
    return data.size() > 2 * headerSize && typeOf(data) == "moof" &&
           typeOf(data.subspan(headerSize)) == "mfhd" && GST_READ_UINT32_BE(data.data()) == data.size();
}

void putAfterData(Bytes moof, std::uint64_t dataSize)
{
    const std::span<const std::uint8_t> run = find(moof, {"traf", "trun"});
    if (run.size() < 20) return;
    std::uint8_t* const offset = &moof[std::size_t(run.data() - moof.data()) + 16];
    GST_WRITE_UINT32_BE(offset, std::uint32_t(GST_READ_UINT32_BE(offset) - moof.size() - dataSize));
}

} // namespace QVXSDK::Sink::MuxerFixes
