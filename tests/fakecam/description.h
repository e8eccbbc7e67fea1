// A fake USB camera in words: "port=2,vendor=3a9f,product=4d24,name=Test Cam,formats=YUY2:1920x1080@60".
// Every key may be left out; `defaults` in description.cpp shows them all.
#pragma once
#include <cstdint>
#include <string>
#include <vector>

namespace fakecam {

struct Rate {
    unsigned numerator = 60, denominator = 1; // frames per second
    bool operator==(const Rate&) const = default;
};

struct Mode {
    std::uint32_t format = 0; // V4L2_PIX_FMT_YUYV, …_NV12, …_P010, …_MJPEG, …_H264 or …_HEVC
    unsigned width = 0, height = 0;
    std::vector<Rate> rates;
};

struct Description {
    std::string port;    // where it is plugged in: "2", or "2.1" behind a hub
    std::string vendor;  // four hexadecimal digits
    std::string product; // four hexadecimal digits
    std::string serial;  // empty: the device reports none
    std::string name;
    std::string release;    // bcdDevice
    std::string speed;      // megabits a second: 480, 5000, 10000
    std::string unit;       // GUID of the extension unit, which has the number 3
    bool microphone = true; // a sound card below the same USB device
    std::vector<Mode> modes;
    std::string film; // a file of raw YUY2 or NV12 frames to show in a loop, instead of the test pattern
};

// Throws std::invalid_argument and says what is wrong.
Description parse(const std::string& text);

} // namespace fakecam
