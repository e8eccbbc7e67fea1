// A fake USB camera in words: "port=2,vendor=3a9f,product=4d24,name=Test Cam,formats=YUY2:1920x1080@60".
// Every key may be left out; `defaults` in description.cpp shows them all. The ids of one of the maker's
// products make it that product, with its firmware; "model=11" stands for the model's ids. TK690 devices on
// the ports of one hub ("3.1", "3.2") form one box.
#pragma once
#include "platform/products/products.h"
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
    const vc::products::Product* model = nullptr; // null for other makers' cameras
    bool endpoint = true; // the maker's devices also appear in the sound server of with-sound, as "port2"
    bool flash = false;   // YUY2 and NV12 are white in the first 200 ms of each second, as Sound::Beeps sound
    bool bitstream = false; // a Dolby card's second endpoint, "port2-bitstream"
    int away = 0;           // milliseconds off the bus when it restarts
    bool loose = false;     // it is unplugged at the first query of its controls
    bool hid = true;        // without it, a product's HID interface is missing, as with an unsuitable cable
    std::string driver;     // any but "uvcvideo" is a module like v4l2loopback, into which a program writes

    // "product=c195" is the maker's USB microphone, which has a HID interface and no video node.
    bool isUq195() const { return vendor == "3a9f" && product == "c195"; }
    bool isLoopback() const { return driver != "uvcvideo"; }
    bool isCard() const { return model && model->transport == vc::products::Transport::Pci; }
    std::string hub() const { return port.substr(0, port.rfind('.')); }
    bool isSameBox(const Description& other) const
    {
        const auto isPart = [](const Description& one) { return one.model && !one.model->part.empty(); };
        return isPart(*this) && isPart(other) && hub() == other.hub();
    }
};

std::string hexadecimal(unsigned number); // four digits

// Throws std::invalid_argument and says what is wrong.
Description parse(const std::string& text);

} // namespace fakecam
