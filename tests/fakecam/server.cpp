#include "server.h"
#include "tests/harness/sound.h"
#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstring>
#include <linux/videodev2.h>
#include <poll.h>
#include <sstream>
#include <stdexcept>
#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

namespace fakecam {
namespace {

int listenAt(const std::string& path)
{
    const int fd = socket(AF_UNIX, SOCK_SEQPACKET | SOCK_CLOEXEC, 0);
    sockaddr_un address{};
    address.sun_family = AF_UNIX;
    std::snprintf(address.sun_path, sizeof address.sun_path, "%s", path.c_str());
    if (bind(fd, reinterpret_cast<sockaddr*>(&address), sizeof address) != 0 || listen(fd, 64) != 0)
        throw std::runtime_error(path + ": " + std::strerror(errno));
    return fd;
}

void giveDescriptor(int socket, int fd)
{
    iovec data{const_cast<char*>("r"), 1};
    alignas(cmsghdr) char space[CMSG_SPACE(sizeof(int))]{};
    msghdr message{};
    message.msg_iov = &data;
    message.msg_iovlen = 1;
    message.msg_control = space;
    message.msg_controllen = sizeof space;
    cmsghdr* header = CMSG_FIRSTHDR(&message);
    header->cmsg_level = SOL_SOCKET;
    header->cmsg_type = SCM_RIGHTS;
    header->cmsg_len = CMSG_LEN(sizeof fd);
    std::memcpy(CMSG_DATA(header), &fd, sizeof fd);
    sendmsg(socket, &message, MSG_NOSIGNAL);
}

int numberOf(const Camera& camera)
{
    return std::stoi(camera.node().substr(5));
}

// The maker's devices bring their microphone along when the harness' sound server is running.
bool hasEndpoint(const Description& description)
{
    return (description.model || description.isUq195()) && description.microphone && description.endpoint &&
           std::getenv("VC_SOUND");
}

} // namespace

Server::Server(const std::string& folder)
    : m_nodes(listenAt(folder + "/node")), m_commands(listenAt(folder + "/control"))
{
}

Server::~Server()
{
    for (const auto& [client, file] : m_clients) close(client);
    close(m_nodes);
    close(m_commands);
}

Server::Port& Server::at(const std::string& port)
{
    const auto found = m_ports.find(port);
    if (found == m_ports.end()) throw std::runtime_error("no camera on port " + port);
    return found->second;
}

Camera& Server::cameraAt(const std::string& port)
{
    if (!at(port).camera) throw std::runtime_error("no camera on port " + port);
    return *at(port).camera;
}

// Another device of the same box that is plugged in.
Server::Port* Server::findSibling(const Description& description)
{
    for (auto& [name, port] : m_ports)
        if (port.camera && name != description.port && description.isSameBox(port.device->description()))
            return &port;
    return nullptr;
}

// The lowest free number, as the kernel gives it: that of a camera which is gone stays taken while a
// program still has it open.
int Server::freeNumber() const
{
    int number = 0;
    const auto has = [&](const auto& entry) {
        return entry.second.camera && numberOf(*entry.second.camera) == number;
    };
    while (std::ranges::any_of(m_ports, has) || std::ranges::any_of(m_clients, has)) ++number;
    return number;
}

std::string Server::plug(const std::string& text)
{
    const Description description = parse(text);
    if (m_ports.contains(description.port) && at(description.port).camera)
        throw std::runtime_error("port " + description.port + " is taken");
    const Port* sibling = findSibling(description);
    Port& port = m_ports[description.port];
    port = {std::make_shared<Device>(description,
                                     sibling ? sibling->device->box() : std::make_shared<Box>(description))};
    attach(port);
    return port.camera->node();
}

void Server::attach(Port& port)
{
    const Description& description = port.device->description();
    const int number = freeNumber();
    // Create the camera first, since programs open it as soon as it is announced.
    port.camera = std::make_shared<Camera>(description, "video" + std::to_string(number), m_bus.file(number));
    const Port* sibling = findSibling(description);
    const bool newHid = !sibling && port.device->box()->hid && description.hid;
    port.hid = newHid ? std::make_shared<HidNode>(m_hidCount++) : sibling ? sibling->hid : nullptr;
    m_bus.plug(description, number, newHid ? port.hid->number : -1);
    if (!hasEndpoint(description)) return;
    vc::harness::Sound sound(vc::harness::Sound::around);
    const std::string endpoint = "port" + description.port,
                      properties = m_bus.microphone(description, number);
    sound.plugMicrophone(endpoint, description.name, properties);
    if (description.bitstream)
        sound.plugMicrophone(endpoint + "-bitstream", "Not To Use (" + description.name + ")",
                             properties + " device.profile.name=iec958-stereo");
}

void Server::detach(Port& port)
{
    const Description& description = port.device->description();
    const bool lastOfBox = port.hid && !findSibling(description);
    if (lastOfBox) port.hid->plugged = false;
    port.camera->unplug();
    m_bus.unplug(description, numberOf(*port.camera), lastOfBox ? port.hid->number : -1);
    port.camera = nullptr;
    port.hid = nullptr;
    if (!hasEndpoint(description)) return;
    vc::harness::Sound sound(vc::harness::Sound::around);
    sound.unplug("port" + description.port);
    if (description.bitstream) sound.unplug("port" + description.port + "-bitstream");
}

void Server::restart(Port& port)
{
    const int away = port.device->description().away;
    port.device->box()->transcript.note("RESTART");
    if (!away) return;
    detach(port);
    port.returns = Clock::now() + std::chrono::milliseconds(away);
}

// Plugs in the devices whose restart is over. Returns the milliseconds until the next, or -1.
int Server::returnDevices()
{
    int next = -1;
    for (auto& [name, port] : m_ports) {
        if (!port.returns) continue;
        const int left =
            int(std::chrono::ceil<std::chrono::milliseconds>(*port.returns - Clock::now()).count());
        if (left > 0) {
            next = next < 0 ? left : std::min(next, left);
        } else {
            port.returns.reset();
            attach(port);
        }
    }
    return next;
}

std::string Server::perform(const std::string& text)
{
    std::istringstream words(text);
    std::string verb, port, value;
    words >> verb;
    if (verb == "plug" || verb == "note") {
        std::getline(words >> std::ws, value);
        if (verb == "plug") return plug(value);
        for (auto& [name, one] : m_ports)
            if (const Port* sibling = findSibling(one.device->description());
                one.camera && (!sibling || sibling->device->description().port > name))
                one.device->box()->transcript.note(value);
        return "";
    }
    if (verb == "list") {
        for (const auto& [name, one] : m_ports)
            if (one.camera) value += (value.empty() ? "" : "\n") + name + " " + one.camera->state();
        return value;
    }
    words >> port;
    if (verb == "unplug" && at(port).returns) return at(port).returns.reset(), "";
    if (verb == "unplug") return cameraAt(port), detach(at(port)), "";
    if (verb == "restart") return cameraAt(port), restart(at(port)), "";
    if (verb == "freeze" || verb == "thaw") return cameraAt(port).freeze(verb == "freeze"), "";
    if (verb == "film") {
        std::getline(words >> std::ws, value);
        return cameraAt(port).show(value), "";
    }
    if (verb == "write") {
        words >> value;
        cameraAt(port).write(value == "none" ? std::vector<Mode>() : parse("formats=" + value).modes);
        return "";
    }
    if (verb == "state") return cameraAt(port).state();
    if (verb == "microphone") return m_bus.microphone(cameraAt(port).description(), numberOf(cameraAt(port)));
    if (verb != "control" || at(port).device->hasExtensionUnit())
        return at(port).device->perform(verb, words);

    unsigned selector = 0;
    if (!(words >> selector)) throw std::runtime_error("not a command");
    Camera& camera = cameraAt(port);
    const std::lock_guard guard(camera.lock());
    if (words >> value) camera.control(3, selector) = fromHex(value);
    return toHex(camera.control(3, selector));
}

void Server::command()
{
    const int client = accept4(m_commands, nullptr, nullptr, SOCK_CLOEXEC);
    char text[20000];
    const ssize_t size = recv(client, text, sizeof text, 0);
    std::string answer;
    try {
        answer = "ok " + perform({text, size > 0 ? std::size_t(size) : 0});
    } catch (const std::exception& error) {
        answer = std::string("error ") + error.what();
    }
    send(client, answer.data(), answer.size(), MSG_NOSIGNAL);
    close(client);
}

void Server::connect()
{
    const int client = accept4(m_nodes, nullptr, nullptr, SOCK_CLOEXEC);
    char text[40];
    const std::string node(text, std::size_t(std::max<ssize_t>(recv(client, text, sizeof text, 0), 0)));
    for (const auto& [name, port] : m_ports) {
        const bool camera = port.camera && port.camera->node() == node;
        const bool hid = port.hid && node == "hidraw" + std::to_string(port.hid->number);
        int sockets[2];
        if ((!camera && !hid) || socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, sockets)) continue;
        m_clients[client] = {name, port.device, camera ? port.camera : nullptr, hid ? port.hid : nullptr};
        camera ? port.camera->open(client, sockets[0]) : void(close(sockets[0]));
        giveDescriptor(client, sockets[1]);
        close(sockets[1]);
        return;
    }
    close(client);
}

// Returns 0 or an errno.
int Server::answer(int client, Message& message)
{
    const Client& file = m_clients[client];
    if (file.hid) return file.hid->plugged ? file.device->box()->answerHid(message) : ENODEV;
    if (file.camera != at(file.port).camera) return ENODEV;
    if (message.request == VIDIOC_QUERYCTRL && file.device->description().loose) return ENODEV;
    file.camera->describeStream(file.device->surroundings());
    const std::optional<int> result = file.device->answer(message);
    return result ? *result : file.camera->answer(client, message);
}

void Server::answer(int client)
{
    Message message;
    const Client file = m_clients[client];
    const ssize_t size = recv(client, &message, sizeof message, 0);
    if (size < ssize_t(offsetof(Message, argument)) || std::size_t(size) != message.length()) {
        if (file.camera) file.camera->close(client);
        m_clients.erase(client);
        close(client);
        return;
    }
    const int error = answer(client, message);
    Port& port = at(file.port);
    const bool present = file.hid ? port.hid == file.hid : port.camera == file.camera;
    if (present && error == ENODEV) detach(port); // a loose plug, or the command "drop"
    if (present && !error && file.device->takeRestart()) restart(port);
    message.request = std::uint64_t(error);
    send(client, &message, message.length(), MSG_NOSIGNAL);
}

void Server::serve(int until)
{
    for (;;) {
        const int timeout = returnDevices();
        std::vector<pollfd> entries = {{until, POLLIN, 0}, {m_nodes, POLLIN, 0}, {m_commands, POLLIN, 0}};
        for (const auto& [client, file] : m_clients) entries.push_back({client, POLLIN, 0});
        if (poll(entries.data(), entries.size(), timeout) < 0) continue;
        if (entries[0].revents) return;
        for (std::size_t i = 3; i < entries.size(); ++i)
            if (entries[i].revents) answer(entries[i].fd);
        if (entries[1].revents) connect();
        if (entries[2].revents) command();
    }
}

} // namespace fakecam
