// Rules for recording to a capture device's own card.
#pragma once

namespace CardRecording {

constexpr unsigned minimumFreeSpace = 200; // megabytes; a recording needs more to start

// The recorder's bit rate in Mbit/s for a format and a quality level (1 to 3).
int bitrate(int width, int height, int fps, int quality);

} // namespace CardRecording
