// Corrects what GStreamer's MP4 and QuickTime muxers write.
#pragma once
#include <cstdint>
#include <gst/gst.h>
#include <span>
#include <vector>

namespace QVXSDK::Sink::MuxerFixes {

// Each of these is one box with its header.
using Bytes = std::span<std::uint8_t>;
bool isFragment(std::span<const std::uint8_t> data); // a "moof" box
bool isIndex(std::span<const std::uint8_t> data);    // a "moov" box

// The muxer writes the "moof" box of a fragment before its data, and this makes it fit behind it. `dataSize`
// is that of the "mdat" box.
void putAfterData(Bytes moof, std::uint64_t dataSize);

// A track that never received data has no sample description, and players reject such a file, so this turns
// the track into a "free" box.
void hideEmptyTracks(Bytes moov);
// GStreamer 1.22 writes the header of Opus tracks in the wrong byte order, and players then skip the first
// 300 ms of the audio.
void fixOpusHeaders(Bytes moov);
// The muxer writes the index before it knows when the tracks begin, and takes zero for each. Video does.
void delayAudio(std::vector<std::uint8_t>& moov, GstClockTime start);

} // namespace QVXSDK::Sink::MuxerFixes
