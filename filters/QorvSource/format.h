// The formats that the virtual camera offers, and the choice that it remembers for the next client.
// Every pixel format comes in every size at every interval. Intervals are in units of 100 ns.
#pragma once
#include "platform/api.h"
#include <cstddef>
#include <cstdint>
#include <vector>

namespace vc::virtualcamera {

// The numbers are stored. In memory, Rgb24 is B G R and Argb32 is B G R A; rows run from the top.
enum class PixelFormat { Yuy2, Rgb24, Argb32 };

struct Size {
    int width, height;
    bool operator==(const Size&) const = default;
};

inline constexpr int interval30 = 333333, interval60 = 166666;
inline constexpr int offeredIntervals[] = {interval60, interval30};
inline constexpr Size offeredSizes[] = {{640, 360},   {360, 640},   {1280, 720},  {720, 1280},  {2560, 1440},
                                        {1440, 2560}, {3840, 2160}, {2160, 3840}, {1080, 1920}, {1920, 1080}};

constexpr unsigned framesPerSecond(int interval)
{
    return 10'000'000 / interval;
}

struct Format {
    Size size{1920, 1080};
    int interval = interval30;
    PixelFormat pixels = PixelFormat::Yuy2;

    size_t stride() const { return size_t(size.width) * (int(pixels) + 2); }
    size_t frameBytes() const { return stride() * size.height; }
    bool operator==(const Format&) const = default;
};

// The sizes to list: those in the orientation of the application's video, so that no client ends up with the
// other one by asking for something like 640x480. Without a video it is that of the stored format.
VC_API std::vector<Size> listedSizes();
// An offered size that is asked for outright, else the nearest of the listed ones.
VC_API Size nearestSize(int64_t width, int64_t height);
// Anything but 60 frames per second becomes 30.
VC_API int offeredInterval(int64_t requested);

// Always one of the offered formats, in a listed size.
VC_API Format storedFormat();
VC_API void storeFormat(const Format& format);

} // namespace vc::virtualcamera
