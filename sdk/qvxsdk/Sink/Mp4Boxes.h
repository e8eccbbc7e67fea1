// Small repairs of MP4 and QuickTime files: of the muxer's output, and of files that were cut off while
// they grew.
#pragma once
#include <cstddef>
#include <cstdint>
#include <string>

namespace QVXSDK::Sink::Mp4Boxes {

// A growing file is a sequence of fragments, each with a "moof" box after its data. The muxer omits the
// size or duration of a fragment's last sample when it equals the first one's, which is common for still
// video and silence; players then reject the whole file. This writes the missing values as track defaults.
// `data` is one "moof" box and `position` its offset in the file.
void fixFragment(std::uint8_t* data, std::size_t size, std::uint64_t position);
bool isFragment(const std::uint8_t* data, std::size_t size);

// `data` is the "moov" box. A track that never received data has no sample description, and players reject
// such a file, so this turns the track into a "free" box.
void hideEmptyTracks(std::uint8_t* data, std::size_t size);
// GStreamer 1.22 writes the header of Opus tracks in the wrong byte order, and players then skip the first
// 300 ms of the audio. `data` is the "moov" box.
void fixOpusHeaders(std::uint8_t* data, std::size_t size);
bool isIndex(const std::uint8_t* data, std::size_t size);

// Truncates the file before an incomplete last box.
void cutAfterLastBox(const std::string& path);

} // namespace QVXSDK::Sink::Mp4Boxes
