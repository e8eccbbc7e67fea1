// Small repairs of MP4 and QuickTime files that were cut off while they grew.
#pragma once
#include <cstddef>
#include <cstdint>
#include <string>

namespace QVXSDK::Sink::Mp4Boxes {

// The muxer describes the last picture of a fragment wrongly when it is as long as the first one, which is
// usual for still pictures and silence: it names no length at all, and players give up on the whole file.
// `data` is what the muxer writes at once; where it is such a description, the picture is left out of it.
// The index of a finished file does not use these descriptions.
void mendFragment(std::uint8_t* data, std::size_t size);
bool isFragment(const std::uint8_t* data, std::size_t size);

// Drops a last box that was not written to its end.
void cutAfterLastBox(const std::string& path);

} // namespace QVXSDK::Sink::Mp4Boxes
