#include "qvxsdk/Device/Controller/Edid.h"
#include "platform/link/link.h"
#include <algorithm>
#include <numeric>

namespace QVXSDK::Device::Controller::Edid {
namespace {

constexpr std::size_t baseSlots[] = {54, 72};
constexpr int slotCount = 5;
constexpr std::size_t displayIdTag = 261, displayIdLength = 263, displayIdTimings = 264,
                      displayIdChecksum = 382;
constexpr std::size_t displayIdSize = 20;
constexpr std::uint8_t preferredFlag = 0x80; // in byte 3 of a DisplayID descriptor

int word(View bytes, std::size_t at)
{
    return static_cast<int>(vc::link::littleEndian(bytes, at, 2));
}

// Where the descriptors of the CTA block begin. An offset below 4 would point into its header.
std::optional<std::size_t> ctaDescriptors(View edid)
{
    if (edid.size() < standardSize || edid[130] < 4) return {};
    return blockSize + edid[130];
}

bool endsBeforeChecksum(std::size_t offset)
{
    return offset + descriptorSize < standardSize;
}

std::size_t displayIdPayload(View edid)
{
    return std::min<std::size_t>(edid[displayIdLength], displayIdChecksum - displayIdTimings);
}

// The offsets of the DisplayID descriptors that hold a timing.
std::vector<std::size_t> displayIdSlots(View edid)
{
    std::vector<std::size_t> slots;
    for (int index = 0; index < slotCount; ++index)
        if (const auto at = getDisplayIDTimingOffset(edid, index);
            at && parseDisplayIDTiming(edid.subspan(*at)))
            slots.push_back(*at);
    return slots;
}

} // namespace

std::uint8_t calcChecksum8(View bytes)
{
    return static_cast<std::uint8_t>(-std::accumulate(bytes.begin(), bytes.end(), 0u));
}

void fixEDIDChecksums(Buffer edid)
{
    for (; edid.size() >= blockSize; edid = edid.subspan(blockSize))
        edid[blockSize - 1] = calcChecksum8(edid.first(blockSize - 1));
}

bool validateEDIDChecksums(View edid)
{
    for (; edid.size() >= blockSize; edid = edid.subspan(blockSize))
        if (calcChecksum8(edid.first(blockSize))) return false;
    return true;
}

bool hasHeader(View edid)
{
    constexpr std::uint8_t header[] = {0x00, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0x00};
    return edid.size() >= blockSize && std::ranges::equal(edid.first(sizeof header), header);
}

std::optional<std::size_t> getDetailedTimingOffset(View edid, int slot)
{
    if (slot < 0 || slot >= slotCount || edid.size() < blockSize) return {};
    if (slot < 2) return baseSlots[slot];
    int rank = 2;
    for (auto at = ctaDescriptors(edid); at && endsBeforeChecksum(*at); *at += descriptorSize)
        if (edid[*at] && edid[*at + 1] && rank++ == slot) return at;
    return {};
}

std::vector<std::size_t> timingSlots(View edid)
{
    std::vector<std::size_t> slots;
    for (int slot = 0; slot < slotCount; ++slot)
        if (const auto at = getDetailedTimingOffset(edid, slot); at && parseDetailedTiming(edid.subspan(*at)))
            slots.push_back(*at);
    return slots;
}

std::vector<std::size_t> fixedSlots(View edid)
{
    if (edid.size() < blockSize) return {};
    const auto first = ctaDescriptors(edid);
    if (!first || !endsBeforeChecksum(*first + descriptorSize)) return {baseSlots[0], baseSlots[1]};
    return {baseSlots[0], baseSlots[1], *first, *first + descriptorSize};
}

std::optional<Timing> parseDetailedTiming(View bytes)
{
    if (bytes.size() < descriptorSize || !word(bytes, 0)) return {};
    const int width = (bytes[4] & 0xF0) << 4 | bytes[2], horizontalBlank = (bytes[4] & 0x0F) << 8 | bytes[3];
    const int height = (bytes[7] & 0xF0) << 4 | bytes[5], verticalBlank = (bytes[7] & 0x0F) << 8 | bytes[6];
    const int total = (width + horizontalBlank) * (height + verticalBlank);
    if (!total) return {};
    const float rate = float(word(bytes, 0) * 10) * 1000.0f / float(total);
    const bool below60 = width == 2560 && height == 1440 ? rate < 59.95f : rate <= 59.97f;
    return timing(width, height, rate > 59.0f && below60 ? 59 : static_cast<unsigned>(double(rate) + 0.5));
}

std::optional<DetailedTimingEntry> readEntry(View bytes)
{
    const auto parsed = parseDetailedTiming(bytes);
    if (!parsed) return {};
    DetailedTimingEntry entry{*parsed};
    std::copy_n(bytes.begin(), descriptorSize, entry.descriptor.begin());
    return entry;
}

std::optional<Timing> parseDisplayIDTiming(View bytes)
{
    if (bytes.size() < displayIdSize) return {};
    const std::uint32_t clock = vc::link::littleEndian(bytes, 0, 3);
    // Without their "+ 1", the fields give a rate that truncates to the nominal one.
    const auto total = std::int64_t{word(bytes, 4) + word(bytes, 6)} * (word(bytes, 12) + word(bytes, 14));
    if (!clock || !total) return {};
    const float rate = std::min(float(clock) * 10000.0f / float(total), 1e9f);
    return timing(word(bytes, 4) + 1, word(bytes, 12) + 1, static_cast<unsigned>(rate));
}

bool replaceTimings(Buffer edid, std::span<const Timing> timings, Table table)
{
    const std::vector<std::size_t> slots = timingSlots(edid);
    if (slots.size() != timings.size()) return false;
    for (std::size_t k = 0; k < slots.size(); ++k)
        if (const DetailedTimingEntry* row = find(table, timings[k]))
            std::ranges::copy(row->descriptor, &edid[slots[k]]);
    return true;
}

void setScreenSize(Buffer edid, int width, int height)
{
    if (edid.size() < blockSize) return;
    if (width >= 0) edid[screenWidth] = static_cast<std::uint8_t>(width);
    if (height >= 0) edid[screenHeight] = static_cast<std::uint8_t>(height);
}

std::optional<std::size_t> getDisplayIDTimingOffset(View edid, int index)
{
    constexpr int typeOneTimings = 3;
    if (edid.size() < extendedSize || edid[displayIdTag] != typeOneTimings || index < 0 ||
        std::size_t(index) >= displayIdPayload(edid) / displayIdSize)
        return {};
    return displayIdTimings + displayIdSize * std::size_t(index);
}

std::vector<Timing> preferredDisplayIDTimings(View edid)
{
    std::vector<Timing> timings;
    for (const std::size_t at : displayIdSlots(edid))
        if (edid[at + 3] & preferredFlag) timings.push_back(*parseDisplayIDTiming(edid.subspan(at)));
    return timings;
}

bool preferDisplayIDTiming(Buffer edid, const DisplayIDTimingEntry* wanted)
{
    bool found = false;
    for (const std::size_t at : displayIdSlots(edid)) {
        const bool same = wanted && parseDisplayIDTiming(edid.subspan(at)) == wanted->timing;
        edid[at + 3] =
            static_cast<std::uint8_t>((edid[at + 3] & ~preferredFlag) | (same ? preferredFlag : 0));
        found |= same;
    }
    if (!wanted || found) return true;
    const auto first = getDisplayIDTimingOffset(edid, 0);
    if (!first) return false;
    std::ranges::copy(wanted->descriptor, &edid[*first]);
    edid[*first + 3] |= preferredFlag;
    return true;
}

void fixDisplayIDChecksum(Buffer edid)
{
    if (edid.size() < extendedSize) return;
    constexpr std::size_t section = standardSize + 1;
    edid[displayIdChecksum] =
        calcChecksum8(edid.subspan(section, displayIdTimings - section + displayIdPayload(edid)));
}

bool hasVRRDataBlock(View edid)
{
    for (const std::uint8_t maximum : {120, 240}) {
        // A vendor-specific data block with a refresh range from 48 Hz.
        const std::uint8_t block[] = {0x68, 0x1A, 0x00, 0x00, 0x01, 0x01, 48, maximum, 0x00};
        if (!std::ranges::search(edid, block).empty()) return true;
    }
    return false;
}

void parseHDRMetadata(View record, Graph::HDR::QvxHDRMetadata& metadata)
{
    if (record.size() < hdrRecordSize || !record[0]) return;
    const auto x = [&](int primary) { return word(record, 6 + 4 * primary); };
    const auto y = [&](int primary) { return word(record, 8 + 4 * primary); };
    // Sources send the primaries in any order.
    int red = 0;
    for (const int primary : {1, 2})
        if (x(primary) > x(red)) red = primary;
    int green = red == 0 ? 1 : 0, blue = red == 2 ? 1 : 2;
    if (y(blue) > y(green)) std::swap(green, blue);
    metadata = {x(green),         y(green),         x(blue),
                y(blue),          x(red),           y(red),
                word(record, 18), word(record, 20), word(record, 22) * 10000,
                word(record, 24), word(record, 26), word(record, 28)};
}

// The tables.
namespace {

template <std::size_t Size = descriptorSize>
consteval TimingEntry<Size> row(int width, int height, unsigned rate, const char (&hex)[Size * 3])
{
    const auto digit = [](char c) { return c <= '9' ? c - '0' : c - 'A' + 10; };
    TimingEntry<Size> entry{timing(width, height, rate)};
    for (std::size_t i = 0; i < Size; ++i)
        entry.descriptor[i] = static_cast<std::uint8_t>(digit(hex[3 * i]) << 4 | digit(hex[3 * i + 1]));
    return entry;
}

constexpr DetailedTimingEntry unitRows[] = {
    row(1920, 1080, 120, "86 6F 80 A0 70 38 40 40 30 20 35 00 2E 64 63 00 00 1E"),
    row(3840, 2160, 60, "40 D1 00 80 F0 70 5A 80 20 18 8A 00 40 84 63 00 00 1E"),
    row(2560, 1440, 60, "56 5E 00 A0 A0 A0 29 50 30 20 35 00 0E 52 63 00 00 1E"),
    row(1280, 800, 60, "B7 20 00 90 51 20 1F 30 40 20 36 00 22 12 00 00 00 1C"),
};

constexpr DetailedTimingEntry boxRows[] = {
    row(1280, 800, 60, "BC 1B 00 A0 50 20 17 30 30 20 36 00 20 54 21 00 00 1A"),
    row(1920, 1080, 60, "02 3A 80 18 71 38 2D 40 58 2C 45 00 40 84 63 00 00 1E"),
    row(1920, 1080, 120, "04 74 80 18 71 38 2D 40 58 2C 45 00 20 32 21 00 00 1E"),
    row(1920, 1080, 144, "FC 7E 80 88 70 38 12 40 18 20 35 00 20 2F 21 00 00 1E"),
    row(1920, 1080, 240, "A3 D3 80 88 70 38 12 40 18 20 35 00 20 2F 21 00 00 1C"),
    row(2560, 1080, 59, "44 4D 00 B8 A1 38 14 40 F8 2C 45 00 1D 50 31 00 00 1E"),
    row(2560, 1080, 60, "58 4D 00 B8 A1 38 14 40 F8 2C 45 00 1D 50 31 00 00 1E"),
    row(2560, 1080, 144, "F4 B0 00 A0 A0 38 4D 40 30 20 3A 00 1D 50 31 00 00 1A"),
    row(2560, 1440, 59, "D2 60 00 78 A0 A0 67 50 08 20 98 04 55 50 21 00 00 1E"),
    row(2560, 1440, 60, "56 5E 00 A0 A0 A0 29 50 30 20 35 00 55 50 21 00 00 1A"),
    row(2560, 1440, 100, "5A A0 00 A0 A0 A0 46 50 30 20 35 00 55 50 21 00 00 1A"),
    row(2560, 1440, 120, "6F C2 00 A0 A0 A0 55 50 30 20 35 00 55 50 21 00 00 1A"),
    row(2560, 1440, 144, "9E E8 00 78 A0 A0 67 50 08 20 98 04 55 50 21 00 00 1E"),
    row(3440, 1440, 60, "E7 7C 70 A0 D0 A0 29 50 30 20 3A 00 1D 4E 31 00 00 1A"),
    row(3440, 1440, 100, "4E D4 70 A0 D0 A0 46 50 30 20 3A 00 1D 4E 31 00 00 1A"),
    row(3840, 2160, 30, "02 74 00 30 F2 70 5A 80 B0 58 8A 00 20 C2 31 00 00 1E"),
    row(3840, 2160, 60, "08 E8 00 30 F2 70 5A 80 B0 58 8A 00 20 C2 31 00 00 1E"),
};

constexpr DetailedTimingEntry chipRows[] = {
    boxRows[1],  row(1920, 1080, 120, "04 74 80 18 71 38 2D 40 58 2C 45 00 20 2F 21 00 00 1E"),
    boxRows[3],  boxRows[4],
    boxRows[5],  boxRows[6],
    boxRows[7],  boxRows[8],
    boxRows[9],  boxRows[10],
    boxRows[11], boxRows[12],
    boxRows[13], boxRows[14],
    boxRows[16],
};

constexpr DetailedTimingEntry cardRows[] = {
    row(1920, 1080, 120, "04 74 80 18 71 38 2D 40 58 2C 45 00 00 00 00 00 00 1E"),
};

constexpr DisplayIDTimingEntry displayIdRows[] = {
    row<20>(3840, 2160, 144, "A5 08 02 04 FF 0E 9F 00 2F 00 1F 00 6F 08 99 00 02 80 04 00"),
    row<20>(2560, 1440, 144, "9D E8 00 84 FF 09 77 00 07 00 1F 00 9F 05 66 00 18 80 07 00"),
    row<20>(2560, 1440, 240, "CA 9C 01 04 FF 09 9F 00 2F 80 1F 00 9F 05 B2 00 02 00 04 00"),
    row<20>(1920, 1080, 360, "B5 7A 01 04 7F 07 9F 00 2F 80 1F 00 37 04 D6 00 02 00 04 00"),
    row<20>(1920, 1080, 144, "FB 7E 00 04 7F 07 87 00 17 00 1F 00 37 04 11 00 02 80 04 00"),
    row<20>(3440, 1440, 120, "52 01 01 06 6F 0D 9F 00 2F 80 1F 00 9F 05 54 00 02 00 09 00"),
    row<20>(2560, 1440, 120, "6E C2 00 04 FF 09 9F 00 2F 80 1F 00 9F 05 54 00 02 00 04 00"),
    row<20>(1920, 1080, 240, "A2 D3 00 04 7F 07 87 00 17 00 1F 00 37 04 11 00 02 80 04 00"),
    row<20>(1920, 1080, 60, "01 3A 00 04 7F 07 17 01 57 80 2B 00 37 04 2C 00 03 80 04 00"),
    row<20>(3440, 1440, 175, "8B 81 01 06 6F 0D 9F 00 2F 80 1F 00 9F 05 7E 00 02 00 09 00"),
};

} // namespace

constinit const Table XUDetailedTimings = unitRows, TK690DetailedTimings = boxRows,
                      RTKDetailedTimings = chipRows, TK439or417DExtraDetailedTimings = cardRows;
constinit const std::span<const DisplayIDTimingEntry> RTKDisplayIDTimings = displayIdRows;

} // namespace QVXSDK::Device::Controller::Edid
