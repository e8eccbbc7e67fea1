// The boxes of MP4 and QuickTime files: each begins with its size and type, and may contain others. No size
// is believed that exceeds what there is.
#pragma once
#include <cstdint>
#include <gst/gst.h>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace QVXSDK::Sink::Mp4Boxes {

inline constexpr std::size_t headerSize = 8, longHeaderSize = 16;

// --- In memory: a span that begins with the header -----------------------------------------------------

inline std::string_view typeOf(std::span<const std::uint8_t> box)
{
    return {reinterpret_cast<const char*>(box.data()) + 4, 4};
}

// Only the last box of a sequence that may be cut off.
inline bool isCutOff(std::span<const std::uint8_t> box)
{
    return GST_READ_UINT32_BE(box.data()) > box.size();
}

// Calls `work` with each box of a sequence, or with what there is of the last one if it may be cut off.
// Returns whether they fill the sequence.
template <class Byte, class Work>
bool forEach(std::span<Byte> boxes, Work work, bool mayBeCut = false)
{
    while (!boxes.empty()) {
        std::size_t size = boxes.size() < headerSize ? 0 : GST_READ_UINT32_BE(boxes.data());
        if (mayBeCut && size > boxes.size()) size = boxes.size();
        if (size < headerSize || size > boxes.size()) return mayBeCut;
        work(boxes.first(size));
        boxes = boxes.subspan(size);
    }
    return true;
}

// The first box at that path below `parent`; empty if there is none.
inline std::span<const std::uint8_t> find(std::span<const std::uint8_t> parent,
                                          std::initializer_list<std::string_view> path)
{
    for (const std::string_view type : path) {
        std::span<const std::uint8_t> found;
        forEach(parent.subspan(headerSize), [&](std::span<const std::uint8_t> box) {
            if (found.empty() && typeOf(box) == type) found = box;
        });
        if (found.empty()) return {};
        parent = found;
    }
    return parent;
}

// Flags of a track in a fragment ("tfhd") and of a run of its samples ("trun"): the fields that they have.
inline constexpr std::uint32_t hasBase = 0x1, hasDescription = 0x2, hasDuration = 0x8, hasSize = 0x10,
                               hasFlags = 0x20;
inline constexpr std::uint32_t hasOffset = 0x1, hasFirstFlags = 0x4, ownDurations = 0x100, ownSizes = 0x200,
                               ownFlags = 0x400, ownShifts = 0x800;

// --- In a file -----------------------------------------------------------------------------------------

struct Box {
    std::uint64_t position = 0;
    std::uint64_t size = 0; // of what there is
    std::size_t headerSize = 0;
    std::string type;
    bool isCut = false; // the file ends before it
};

class FileReader {
public:
    // The file stays open.
    FileReader(int file, std::uint64_t size) : mFile(file), mSize(size) {}

    // Returns nothing at the end of the file, and where there is no box.
    std::optional<Box> readBox(std::uint64_t position);
    // With the header. Of a box that is too large for an index, only the header.
    std::vector<std::uint8_t> readContent(const Box& box);
    // The drive failed. What was read is not the whole file.
    bool hasFailed() const { return mFailed; }

private:
    bool read(std::uint64_t position, std::span<std::uint8_t> to);

    const int mFile;
    const std::uint64_t mSize;
    bool mFailed = false;
};

// Truncates the file before an incomplete last box.
void cutAfterLast(const std::string& path);

} // namespace QVXSDK::Sink::Mp4Boxes
