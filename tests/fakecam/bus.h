// The USB bus of the fake cameras: what programs see below /sys and receive from udev.
#pragma once
#include "description.h"
#include <string>

typedef struct _UMockdevTestbed UMockdevTestbed;

namespace fakecam {

class Bus {
public:
    Bus();
    ~Bus();
    std::string folder() const; // UMOCKDEV_DIR of the programs

    // Throw std::runtime_error. `number` is that of /dev/video<number>; `hid` is that of a /dev/hidraw<hid>
    // which comes or goes with it, or -1.
    void plug(const Description& camera, int number, int hid);
    void unplug(const Description& camera, int number, int hid);
    std::string microphone(const Description& camera, int number) const; // its properties in PulseAudio
    std::string file(int number) const;                                  // what stands for /dev/video<number>

private:
    UMockdevTestbed* m_testbed;
};

} // namespace fakecam
