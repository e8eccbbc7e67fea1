// The fake USB cameras of the `with-camera` that this test runs below: plug, unplug, disturb them.
//
//   Cameras cameras;
//   cameras.plug("port=3,product=4d24,serial=,name=Second Cam");   // keys: tests/fakecam/description.cpp
//   cameras.unplug("3");
//
// The test is declared with `vc_test(devices … WITH camera)`, or started with tests/with-camera. A program
// sees a camera as it sees a real one: v4l2src, udev and /sys need to know nothing.
// From the shell the same commands: `camera plug port=3`, `camera unplug 3`, `camera state 3`.
#pragma once
#include <cstdint>
#include <string>
#include <vector>

namespace vc::harness {

class Cameras {
public:
    Cameras(); // throws when there is no with-camera around this test

    std::string plug(const std::string& description); // gives "video0"
    void unplug(const std::string& port);
    void freeze(const std::string& port); // it stays present but sends no frames
    void thaw(const std::string& port);
    // Shows frames of this size from now on, in a loop, instead of the test pattern. `input` is anything that
    // ffmpeg reads, with its options: {"-i", "face.png"} or {"-f", "lavfi", "-i",
    // "color=green,noise=alls=20"}. The camera must stream YUY2.
    void film(const std::string& port, unsigned width, unsigned height,
              const std::vector<std::string>& input);

    struct State {
        std::string node; // "video0"
        bool busy = false, streaming = false;
        unsigned captured = 0, dropped = 0; // since the stream began; dropped: no free buffer was there
        std::string format;                 // "YUYV/1920x1080@60:1"
    };
    State state(const std::string& port);

    // What a program wrote into a control of the extension unit, and what it will read there.
    std::vector<std::uint8_t> control(const std::string& port, unsigned selector);
    void setControl(const std::string& port, unsigned selector, const std::vector<std::uint8_t>& value);

    // What PulseAudio says of the microphone in the same device: "device.bus=usb sysfs.path=…".
    std::string microphone(const std::string& port);

    // The exchanges with the device since the last call, one a line: "XU W 21: 51". Trailing zeros are left
    // out.
    std::string transcript(const std::string& port);

    // Any command of camera-command.cpp, such as "press 2 short" or "signal 2 3840x2160p60 hdr".
    std::string command(const std::string& text); // throws when the reply is an error
};

// Reads the frame number (0 to 255) from the luma plane or any plane in which white is bright.
unsigned pictureNumber(const std::uint8_t* plane, std::size_t stride, unsigned width,
                       unsigned bytesPerPixel = 1);

} // namespace vc::harness
