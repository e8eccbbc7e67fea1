// The rules for EDID images and their timings, as plain functions on bytes. An image comes from a device or a
// file, so every function accepts any content and any length.
#pragma once
#include <array>
#include <cstdint>
#include <optional>
#include <qvxsdk/Device/Controller/QvxDeviceSetting.h>
#include <qvxsdk/Graph/HDR/QvxHDRParam.h>
#include <span>
#include <vector>

namespace QVXSDK::Device::Controller::Edid {

using View = std::span<const std::uint8_t>;
using Buffer = std::span<std::uint8_t>;
using Timing = QvxEDIDDetailedTiming;

inline constexpr std::size_t blockSize = 128;
inline constexpr std::size_t standardSize = 256;                  // the base block and a CTA-861 block
inline constexpr std::size_t extendedSize = 384;                  // and a DisplayID block
inline constexpr std::size_t screenWidth = 21, screenHeight = 22; // positions; the values are centimetres
inline constexpr std::size_t descriptorSize = 18;

constexpr Timing timing(int width, int height, unsigned rate)
{
    return {{width, height}, {rate, 1}};
}

// A descriptor is never computed; it is copied from the first row whose timing is equal.
template <std::size_t Size>
struct TimingEntry {
    Timing timing;
    std::array<std::uint8_t, Size> descriptor;
};
using DetailedTimingEntry = TimingEntry<descriptorSize>;
using DisplayIDTimingEntry = TimingEntry<20>;
using Table = std::span<const DetailedTimingEntry>;

extern const Table XUDetailedTimings, TK690DetailedTimings, RTKDetailedTimings,
    TK439or417DExtraDetailedTimings;
extern const std::span<const DisplayIDTimingEntry> RTKDisplayIDTimings;

template <class Rows>
const typename Rows::value_type* find(const Rows& rows, const Timing& wanted)
{
    for (const auto& row : rows)
        if (row.timing == wanted) return &row;
    return nullptr;
}

// These leave out an incomplete last block.
std::uint8_t calcChecksum8(View bytes);
void fixEDIDChecksums(Buffer edid);
bool validateEDIDChecksums(View edid);
bool hasHeader(View edid);

// Slots 0 and 1 lie in the base block, whatever they hold; 2 to 4 are the first timings of the CTA block.
std::optional<std::size_t> getDetailedTimingOffset(View edid, int slot);
std::vector<std::size_t> timingSlots(View edid); // the offsets of those that hold a timing
// The two slots of the base block and, if they fit, the first two of the CTA block, whatever they hold.
std::vector<std::size_t> fixedSlots(View edid);

// These read the descriptor at the start of `bytes`. A rate just below 60 Hz counts as 59.
std::optional<Timing> parseDetailedTiming(View bytes);
std::optional<DetailedTimingEntry> readEntry(View bytes);
std::optional<Timing> parseDisplayIDTiming(View bytes);

// Puts timing k into the k-th slot that holds a timing, if `table` has it. Returns false, and changes
// nothing, when the counts differ.
[[nodiscard]] bool replaceTimings(Buffer edid, std::span<const Timing> timings, Table table);
void setScreenSize(Buffer edid, int width, int height); // a negative value keeps the old one

// The third block.
std::optional<std::size_t> getDisplayIDTimingOffset(View edid, int index);
std::vector<Timing> preferredDisplayIDTimings(View edid);
// Marks only `wanted` (or with null, none) as preferred; if the block lacks it, it replaces the first timing.
// Returns false when there is none to replace.
[[nodiscard]] bool preferDisplayIDTiming(Buffer edid, const DisplayIDTimingEntry* wanted);
void fixDisplayIDChecksum(Buffer edid);

bool hasVRRDataBlock(View edid);

// Leaves `metadata` unchanged when the record says that there is none.
inline constexpr std::size_t hdrRecordSize = 30;
void parseHDRMetadata(View record, Graph::HDR::QvxHDRMetadata& metadata);

} // namespace QVXSDK::Device::Controller::Edid
