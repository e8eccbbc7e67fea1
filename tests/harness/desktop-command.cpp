// desktop COMMAND …     inside with-wayland: what the user and the desktop do; wayland.h lists the commands
#include "wayland.h"
#include <iostream>

int main(int count, char** arguments)
try {
    std::string command;
    for (int i = 1; i < count; ++i) command += std::string(arguments[i]) + ' ';
    if (const std::string text = vc::harness::Wayland::desktop(command); !text.empty())
        std::cout << text << "\n";
} catch (const std::exception& error) {
    std::cerr << "desktop: " << error.what() << "\n";
    return 1;
}
