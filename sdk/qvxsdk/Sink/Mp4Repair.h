// Turns a recording that a crash, a power cut or a full disk has ended into an ordinary file. Until then it
// is a sequence of fragments, of which some players show only the first.
//
// The new index is appended. When it is on the disk, one write of 16 bytes makes it the valid one and
// everything before it media data, as the muxer does at the end of a recording. The frames are neither read
// nor moved, so this takes little time and space even for a long recording, and does not disturb a player.
#pragma once
#include <stop_token>

namespace QVXSDK::Sink {

enum class Mp4RepairResult {
    Complete,
    NotPossible, // an ordinary file, or one without a usable index; unchanged
    Postponed,   // no space, or stopped; unchanged, and worth another attempt
};

// `file` can be read and written. Blocks. Keeps the file's times.
[[nodiscard]] Mp4RepairResult repairMp4(int file, const std::stop_token& stop = {});

} // namespace QVXSDK::Sink
