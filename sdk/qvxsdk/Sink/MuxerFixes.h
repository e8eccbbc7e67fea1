// Corrects what GStreamer's MP4 and QuickTime muxers write.
#pragma once
#include <cstdint>
#include <span>

namespace QVXSDK::Sink::MuxerFixes {

// Each of these is one box with its header.
using Bytes = std::span<std::uint8_t>;
bool isFragment(std::span<const std::uint8_t> data); // a "moof" box
bool isIndex(std::span<const std::uint8_t> data);    // a "moov" box

// A growing file is a sequence of fragments, each with a "moof" box after its data. The muxer omits the
// size or duration of a fragment's last sample when it equals the first one's, which is common for still
// video and silence; players then reject the whole file. This writes the missing values as track defaults.
// `position` is the offset of the box in the file.
void fixFragment(Bytes moof, std::uint64_t position);

// A track that never received data has no sample description, and players reject such a file, so this turns
// the track into a "free" box.
void hideEmptyTracks(Bytes moov);
// GStreamer 1.22 writes the header of Opus tracks in the wrong byte order, and players then skip the first
// 300 ms of the audio.
void fixOpusHeaders(Bytes moov);

} // namespace QVXSDK::Sink::MuxerFixes
