// Small repairs of MP4 and QuickTime files: of what the muxer writes, and of files that were cut off while
// they grew.
#pragma once
#include <cstddef>
#include <cstdint>
#include <string>

namespace QVXSDK::Sink::Mp4Boxes {

// A growing file is a row of fragments, each with a description behind its data. The muxer leaves out the
// length of a fragment's last picture or sound when it is that of the first one, which is usual for still
// pictures and silence; players then give up on the whole file. This puts the missing lengths where players
// look for them. `data` is what the muxer writes at once, and `position` its place in the file.
void mendFragment(std::uint8_t* data, std::size_t size, std::uint64_t position);
bool isFragment(const std::uint8_t* data, std::size_t size);

// The description of all tracks. One of them has no format when its picture or sound never came; players then
// refuse the file, so they must not see it.
void hideEmptyTracks(std::uint8_t* data, std::size_t size);
bool isIndex(const std::uint8_t* data, std::size_t size);

// Drops a last box that was not written to its end.
void cutAfterLastBox(const std::string& path);

} // namespace QVXSDK::Sink::Mp4Boxes
