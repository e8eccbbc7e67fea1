// Translates the "ResolutionFpsIndex" settings of recording and streaming into sizes and frame rates. Sizes
// are landscape: a portrait profile transposes them.
#pragma once
#include <QSize>
#include <array>

struct VideoMode {
    QSize size;
    int fps = 0;
};

// The position in this table is stored in the settings, so new modes go at the end.
inline constexpr std::array<VideoMode, 19> RECORD_VIDEO_MODES = {{
    {{3840, 2160}, 144}, {{3840, 2160}, 120}, {{3840, 2160}, 60},  {{3840, 2160}, 30},  {{2560, 1440}, 144},
    {{2560, 1440}, 120}, {{2560, 1440}, 60},  {{2560, 1440}, 30},  {{1920, 1080}, 240}, {{1920, 1080}, 120},
    {{1920, 1080}, 60},  {{1920, 1080}, 30},  {{1280, 720}, 60},   {{1280, 720}, 30},   {{3440, 1440}, 144},
    {{3440, 1440}, 120}, {{3440, 1440}, 60},  {{2560, 1080}, 120}, {{2560, 1080}, 60},
}};

// An unknown index means 1920x1080 at 60 frames per second.
constexpr VideoMode recordVideoMode(int index, bool portrait = false)
{
    const bool known = index >= 0 && index < int(RECORD_VIDEO_MODES.size());
    const VideoMode mode = known ? RECORD_VIDEO_MODES[index] : VideoMode{{1920, 1080}, 60};
    return {portrait ? mode.size.transposed() : mode.size, mode.fps};
}
