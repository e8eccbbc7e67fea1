// with-display [--size 1280x720] COMMAND …   with-sound [--pipewire] COMMAND …   with-rtmp COMMAND …
// with-pipewire COMMAND …   with-wayland COMMAND …
// Runs the command with that server around it and ends with its exit status.
#include "display.h"
#include "pipewire.h"
#include "rtmp.h"
#include "sound.h"
#include "wayland.h"
#include <cstdlib>
#include <iostream>

using namespace vc::harness;

int main(int count, char** arguments)
{
    const std::string name = std::filesystem::path(arguments[0]).filename();
    std::vector<std::string> command(arguments + 1, arguments + count);
    unsigned width = 1920, height = 1080;
    if (name == "with-display" && command.size() > 2 && command[0] == "--size" &&
        std::sscanf(command[1].c_str(), "%ux%u", &width, &height) == 2)
        command.erase(command.begin(), command.begin() + 2);
    const bool usesPipeWire = name == "with-sound" && !command.empty() && command[0] == "--pipewire";
    if (usesPipeWire) command.erase(command.begin());
    if (command.empty()) {
        std::cerr << "usage: " << name << " COMMAND …\n";
        return 2;
    }
    try {
        if (name == "with-display") {
            const Display display(width, height);
            return runBelow(command);
        }
        if (name == "with-sound") {
            const Sound sound(usesPipeWire ? Sound::pipeWire : Sound::own);
            return runBelow(command);
        }
        if (name == "with-pipewire") {
            const PipeWire pipeWire;
            return runBelow(command);
        }
        if (name == "with-wayland") {
            const Wayland session;
            return runBelow(command);
        }
        if (name == "with-rtmp") {
            const RtmpServer server;
            setenv("RTMP_URL", server.url().c_str(), 1);
            setenv("RTMP_FOLDER", server.folder().c_str(), 1);
            setenv("RTMP_PID", std::to_string(server.pid()).c_str(), 1);
            return runBelow(command);
        }
    } catch (const std::exception& error) {
        std::cerr << name << ": " << error.what() << "\n";
    }
    return 1;
}
