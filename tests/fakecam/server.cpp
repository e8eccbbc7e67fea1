#include "server.h"
#include <cerrno>
#include <cstdio>
#include <cstring>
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

std::string hex(const std::vector<unsigned char>& bytes)
{
    std::string text;
    char digits[3];
    for (const unsigned char byte : bytes) {
        std::snprintf(digits, sizeof digits, "%02x", byte);
        text += digits;
    }
    return text;
}

std::vector<unsigned char> bytes(const std::string& hex)
{
    std::vector<unsigned char> value;
    for (std::size_t i = 0; i + 1 < hex.size(); i += 2)
        value.push_back(static_cast<unsigned char>(std::stoul(hex.substr(i, 2), nullptr, 16)));
    return value;
}

} // namespace

Server::Server(const std::string& folder)
    : m_nodes(listenAt(folder + "/node")), m_commands(listenAt(folder + "/control"))
{
}

Server::~Server()
{
    for (const auto& [client, camera] : m_clients) close(client);
    close(m_nodes);
    close(m_commands);
}

std::shared_ptr<Camera>& Server::at(const std::string& port)
{
    const auto found = m_cameras.find(port);
    if (found == m_cameras.end()) throw std::runtime_error("no camera on port " + port);
    return found->second;
}

// The lowest free number, as the kernel gives it: that of a camera which is gone stays taken while a
// program still has it open.
std::string Server::plug(const std::string& text)
{
    Description description = parse(text);
    if (m_cameras.contains(description.port))
        throw std::runtime_error("port " + description.port + " is taken");
    const auto taken = [this](int number) {
        for (const auto& [port, camera] : m_cameras)
            if (numberOf(*camera) == number) return true;
        for (const auto& [client, camera] : m_clients)
            if (numberOf(*camera) == number) return true;
        return false;
    };
    int number = 0;
    while (taken(number)) ++number;
    const std::string node = "video" + std::to_string(number);
    // Create the camera first, since programs open it as soon as it is announced.
    m_cameras[description.port] = std::make_shared<Camera>(description, node, m_bus.file(number));
    m_bus.plug(description, number);
    return node;
}

void Server::unplug(const std::string& port)
{
    const std::shared_ptr<Camera> camera = at(port);
    camera->unplug();
    m_bus.unplug(camera->description(), numberOf(*camera));
    m_cameras.erase(port);
}

std::string Server::perform(const std::string& text)
{
    std::istringstream words(text);
    std::string verb, port, value;
    words >> verb;
    if (verb == "plug") {
        std::getline(words >> std::ws, value);
        return plug(value);
    }
    if (verb == "list") {
        std::string list;
        for (const auto& [key, camera] : m_cameras)
            list += (list.empty() ? "" : "\n") + key + " " + camera->state();
        return list;
    }
    words >> port;
    if (verb == "unplug") return unplug(port), "";
    if (verb == "freeze" || verb == "thaw") return at(port)->freeze(verb == "freeze"), "";
    if (verb == "state") return at(port)->state();
    if (verb == "microphone") return m_bus.microphone(at(port)->description(), numberOf(*at(port)));
    unsigned selector = 0;
    if (verb != "control" || !(words >> selector)) throw std::runtime_error("not a command");
    Camera& camera = *at(port);
    const std::lock_guard guard(camera.lock());
    if (words >> value) camera.control(3, selector) = bytes(value);
    return hex(camera.control(3, selector));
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
    char node[40];
    const ssize_t size = recv(client, node, sizeof node, 0);
    int sockets[2];
    for (const auto& [port, camera] : m_cameras) {
        if (size <= 0 || camera->node() != std::string(node, size) ||
            socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, sockets))
            continue;
        camera->open(client, sockets[0]);
        m_clients[client] = camera;
        giveDescriptor(client, sockets[1]);
        close(sockets[1]);
        return;
    }
    close(client);
}

void Server::answer(int client)
{
    Message message;
    const ssize_t size = recv(client, &message, sizeof message, 0);
    if (size < ssize_t(offsetof(Message, argument)) || std::size_t(size) != message.length()) {
        m_clients[client]->close(client);
        m_clients.erase(client);
        close(client);
        return;
    }
    message.request = m_clients[client]->answer(client, message);
    send(client, &message, message.length(), MSG_NOSIGNAL);
}

void Server::serve(int until)
{
    for (;;) {
        std::vector<pollfd> entries = {{until, POLLIN, 0}, {m_nodes, POLLIN, 0}, {m_commands, POLLIN, 0}};
        for (const auto& [client, camera] : m_clients) entries.push_back({client, POLLIN, 0});
        if (poll(entries.data(), entries.size(), -1) < 0) continue;
        if (entries[0].revents) return;
        for (std::size_t i = 3; i < entries.size(); ++i)
            if (entries[i].revents) answer(entries[i].fd);
        if (entries[1].revents) connect();
        if (entries[2].revents) command();
    }
}

} // namespace fakecam
