// Turns a recording that a crash, a power cut or a full disk has ended into an ordinary file. Until then it
// is a sequence of fragments, which some players do not show.
//
// The new index is appended. When it is on the disk, one write of 16 bytes makes it the valid one and
// everything before it media data, as at the end of a recording. The frames are neither read nor moved, so
// this takes little time and space even for a long recording, and does not disturb a player.
#pragma once
#include "qvxsdk/Sink/Mp4Index.h"
#include <stop_token>

namespace QVXSDK::Sink {

enum class Mp4RepairResult {
    Complete,
    NotPossible, // an ordinary file, or one without a usable index or any frame; unchanged
    Postponed,   // no space, or stopped; unchanged, and worth another attempt
};

// `file` can be read and written. Blocks. Keeps the file's times.
[[nodiscard]] Mp4RepairResult repairMp4(int file, const std::stop_token& stop = {});

// The two steps, for a file of `size` bytes in which 16 bytes at `dataPosition` can become the header of all
// media data. It is valid after each. They return 0 or a value of errno.
[[nodiscard]] int appendIndex(int file, std::uint64_t size, const Mp4Index& index,
                              std::uint64_t& indexPosition);
// The disk must have the index by then, and the header needs storeData(), too.
[[nodiscard]] int makeIndexValid(int file, std::uint64_t dataPosition, std::uint64_t indexPosition);

} // namespace QVXSDK::Sink
