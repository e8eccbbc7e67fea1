#include "camera.h"
#include "process.h"
#include <cstdio>
#include <cstdlib>
#include <stdexcept>
#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

namespace vc::harness {

Cameras::Cameras()
{
    if (!std::getenv("VC_CAMERAS"))
        throw std::runtime_error("no fake cameras here: start this through tests/with-camera");
}

std::string Cameras::command(const std::string& text)
{
    const int fd = socket(AF_UNIX, SOCK_SEQPACKET | SOCK_CLOEXEC, 0);
    sockaddr_un address{};
    address.sun_family = AF_UNIX;
    std::snprintf(address.sun_path, sizeof address.sun_path, "%s/control", std::getenv("VC_CAMERAS"));
    std::vector<char> answer(120000); // holds a full transcript
    ssize_t size = -1;
    if (connect(fd, reinterpret_cast<sockaddr*>(&address), sizeof address) == 0 &&
        send(fd, text.data(), text.size(), MSG_NOSIGNAL) > 0)
        size = recv(fd, answer.data(), answer.size(), 0);
    close(fd);
    if (size <= 0) throw std::runtime_error("the camera server does not answer");
    const std::string result(answer.data(), size);
    if (result.rfind("error ", 0) == 0) throw std::runtime_error(text + ": " + result.substr(6));
    return result.substr(3); // "ok "
}

std::string Cameras::plug(const std::string& description)
{
    return command("plug " + description);
}
void Cameras::unplug(const std::string& port)
{
    command("unplug " + port);
}
void Cameras::freeze(const std::string& port)
{
    command("freeze " + port);
}
void Cameras::thaw(const std::string& port)
{
    command("thaw " + port);
}

void Cameras::film(const std::string& port, unsigned width, unsigned height,
                   const std::vector<std::string>& input)
{
    const Folder folder;
    const std::string film = folder / "film";
    std::vector<std::string> command{"ffmpeg", "-v", "error"};
    command.insert(command.end(), input.begin(), input.end());
    const std::string scale = "scale=" + std::to_string(width) + ":" + std::to_string(height) +
                              ":out_color_matrix=" + (height >= 720 ? "bt709" : "bt601");
    // 256 frames are one round of the camera's counter; a single frame is repeated by the camera.
    for (const char* word :
         {"-vf", scale.c_str(), "-frames:v", "256", "-pix_fmt", "yuyv422", "-f", "rawvideo", film.c_str()})
        command.push_back(word);
    outputOf(command);
    this->command("film " + port + " " + film);
}

std::string Cameras::microphone(const std::string& port)
{
    return command("microphone " + port);
}

std::string Cameras::transcript(const std::string& port)
{
    return command("transcript " + port);
}

Cameras::State Cameras::state(const std::string& port)
{
    char node[40]{}, format[80]{};
    int busy = 0, streaming = 0;
    State state;
    if (std::sscanf(command("state " + port).c_str(),
                    "node=%39s busy=%d streaming=%d captured=%u dropped=%u format=%79s", node, &busy,
                    &streaming, &state.captured, &state.dropped, format) != 6)
        throw std::runtime_error("the camera server gives no state");
    state.node = node;
    state.busy = busy;
    state.streaming = streaming;
    state.format = format;
    return state;
}

std::vector<std::uint8_t> Cameras::control(const std::string& port, unsigned selector)
{
    const std::string text = command("control " + port + " " + std::to_string(selector));
    std::vector<std::uint8_t> value;
    for (std::size_t i = 0; i + 1 < text.size(); i += 2)
        value.push_back(std::uint8_t(std::stoul(text.substr(i, 2), nullptr, 16)));
    return value;
}

void Cameras::setControl(const std::string& port, unsigned selector, const std::vector<std::uint8_t>& value)
{
    std::string text = "control " + port + " " + std::to_string(selector) + " ";
    char digits[3];
    for (const std::uint8_t byte : value) {
        std::snprintf(digits, sizeof digits, "%02x", byte);
        text += digits;
    }
    command(text);
}

unsigned pictureNumber(const std::uint8_t* plane, std::size_t stride, unsigned width, unsigned bytesPerPixel)
{
    const unsigned square = width / 40 & ~1u;
    unsigned number = 0;
    for (unsigned bit = 0; bit < 8; ++bit)
        number =
            number << 1 | (plane[stride * (square / 2) + (bit * square + square / 2) * bytesPerPixel] > 127);
    return number;
}

} // namespace vc::harness
