// camera COMMAND …: changes the fake cameras of the `with-camera` around it; without one, lists them.
//   camera plug port=3,name=Second Cam     camera unplug 3      camera freeze 3     camera thaw 3
//   camera film 3 PATH                                frames to show in a loop: YUY2, or NV12 also for P010
//   camera write 3 YUY2:1280x720@30                   a program writes into a loopback device, or stops: none
//   camera state 3      camera microphone 3      camera control 3 SELECTOR [HEX]
//
// The maker's devices (camera plug model=11, or product=1806) also take these:
//   camera signal 3 1920x1080p59.94 [hdr] [dolby]     the HDMI input; or 1920x1080i60, or none
//   camera press 3 short|long                         the hot button
//   camera card 3 none|ready|unformatted [SPACE]      the SD card
//   camera restart 3                                  leaves the bus for two seconds and keeps its state
//   camera transcript 3                               prints and clears the exchanges so far
//   camera value 3 NAME [HEX]                         what it stores; names in tests/fakecam/firmware/
//   camera fail 3 AFTER [COUNT]                       after so many exchanges, the next COUNT fail
//   camera drop 3 AFTER                               after so many exchanges, it is unplugged
#include "camera.h"
#include <exception>
#include <iostream>

int main(int count, char** arguments)
{
    std::string text = count > 1 ? arguments[1] : "list";
    for (int i = 2; i < count; ++i) text += std::string(" ") + arguments[i];
    try {
        std::cout << vc::harness::Cameras().command(text) << "\n";
    } catch (const std::exception& error) {
        std::cerr << "camera: " << error.what() << "\n";
        return 1;
    }
}
