// camera COMMAND …: changes the fake cameras of the `with-camera` around it; without one, lists them.
//   camera plug port=3,name=Second Cam     camera unplug 3      camera freeze 3     camera thaw 3
//   camera state 3      camera microphone 3      camera control 3 SELECTOR [HEX]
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
