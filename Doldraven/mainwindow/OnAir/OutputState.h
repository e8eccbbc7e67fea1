// The state that the record and stream controllers report and the tool row shows.
#pragma once

enum class OutputState { Idle, Starting, Running, Paused, Stopping };

// How much of its bitrate a stream delivers. The numbers are those of the status table's icons.
enum class StreamQuality { Good = 0, Weak = 1, Failing = 2 };

// Whether all targets receive their streams. None while nothing streams.
enum class StreamLink { None, Up, Interrupted };
