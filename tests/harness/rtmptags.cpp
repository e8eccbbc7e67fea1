#include "rtmptags.h"
#include <algorithm>
#include <arpa/inet.h>
#include <bit>
#include <cstdint>
#include <map>
#include <stdexcept>
#include <sys/socket.h>
#include <unistd.h>
#include <utility>

namespace vc::harness {
namespace {

constexpr std::size_t handshakeSize = 1536;
enum Message { SetChunkSize = 1, Command = 20 };

int listenOnFreePort()
{
    const int fd = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    const sockaddr_in address{AF_INET, 0, {htonl(INADDR_LOOPBACK)}};
    if (bind(fd, reinterpret_cast<const sockaddr*>(&address), sizeof address) != 0 || listen(fd, 10) != 0)
        throw std::runtime_error("no free port");
    return fd;
}

unsigned bigEndian(std::string_view bytes)
{
    unsigned value = 0;
    for (const char byte : bytes) value = value << 8 | static_cast<unsigned char>(byte);
    return value;
}

std::string bigEndian(std::uint64_t value, int size)
{
    std::string bytes;
    while (size--) bytes += char(value >> 8 * size);
    return bytes;
}

// Values in AMF0.
std::string amf(const std::string& text)
{
    return '\2' + bigEndian(text.size(), 2) + text;
}

std::string amf(double number)
{
    return '\0' + bigEndian(std::bit_cast<std::uint64_t>(number), 8);
}

std::string amfStatus(const std::string& code)
{
    const auto key = [](const std::string& name) { return bigEndian(name.size(), 2) + name; };
    return '\3' + key("level") + amf("status") + key("code") + amf(code) + std::string("\0\0\11", 3);
}

} // namespace

struct RtmpTags::Publisher {
    explicit Publisher(int socket) : fd(socket) {}

    std::string read(std::size_t size) const
    {
        std::string data(size, '\0');
        if (size && recv(fd, data.data(), size, MSG_WAITALL) != ssize_t(size)) throw Closed();
        return data;
    }
    void write(const std::string& data) const { send(fd, data.data(), data.size(), MSG_NOSIGNAL); }

    struct Closed {};
    const int fd;
    std::string stream;
    Connection tags;
    std::thread thread;
};

RtmpTags::RtmpTags() : m_listener(listenOnFreePort()), m_acceptor([this] { accept(); }) {}

RtmpTags::~RtmpTags()
{
    shutdown(m_listener, SHUT_RDWR);
    m_acceptor.join();
    disconnect();
    for (const auto& publisher : m_publishers) {
        publisher->thread.join();
        close(publisher->fd);
    }
    close(m_listener);
}

std::string RtmpTags::url() const
{
    sockaddr_in address{};
    socklen_t size = sizeof address;
    getsockname(m_listener, reinterpret_cast<sockaddr*>(&address), &size);
    return "rtmp://127.0.0.1:" + std::to_string(ntohs(address.sin_port)) + "/live/";
}

std::vector<RtmpTags::Connection> RtmpTags::connections(const std::string& stream) const
{
    const std::lock_guard lock(m_mutex);
    std::vector<Connection> found;
    for (const auto& publisher : m_publishers)
        if (publisher->stream == stream) found.push_back(publisher->tags);
    return found;
}

void RtmpTags::disconnect() const
{
    const std::lock_guard lock(m_mutex);
    for (const auto& publisher : m_publishers) shutdown(publisher->fd, SHUT_RDWR);
}

void RtmpTags::refuse(std::function<bool(unsigned char)> unwanted)
{
    const std::lock_guard lock(m_mutex);
    m_unwanted = std::move(unwanted);
}

void RtmpTags::accept()
{
    for (int fd; (fd = ::accept4(m_listener, nullptr, nullptr, SOCK_CLOEXEC)) >= 0;) {
        const std::lock_guard lock(m_mutex);
        Publisher& publisher = *m_publishers.emplace_back(std::make_unique<Publisher>(fd));
        publisher.thread = std::thread([this, &publisher] {
            try {
                serve(publisher);
            } catch (const Publisher::Closed&) {
            }
            shutdown(publisher.fd, SHUT_RDWR);
        });
    }
}

// Puts the messages together again: they arrive in chunks, each with as much of the header as has changed.
void RtmpTags::serve(Publisher& publisher)
{
    const std::string hello = publisher.read(1 + handshakeSize);
    publisher.write(hello + hello.substr(1));
    publisher.read(handshakeSize);

    struct Header {
        unsigned time = 0, step = 0, size = 0, type = 0;
        bool longTime = false;
        std::string body;
    };
    std::map<unsigned, Header> headers; // by chunk stream
    std::size_t chunkSize = 128;
    for (;;) {
        const unsigned first = bigEndian(publisher.read(1)), format = first >> 6;
        unsigned id = first & 63;
        if (id < 2) id = 64 + bigEndian(publisher.read(id + 1));
        Header& header = headers[id];
        constexpr std::size_t sizes[] = {11, 7, 3, 0};
        const std::string changed = publisher.read(sizes[format]);
        if (format < 3) header.step = bigEndian(changed.substr(0, 3));
        if (format < 3) header.longTime = header.step == 0xffffff;
        if (format < 2) header.size = bigEndian(changed.substr(3, 3));
        if (format < 2) header.type = bigEndian(changed.substr(6, 1));
        if (header.longTime) header.step = bigEndian(publisher.read(4));
        if (header.body.empty()) header.time = format == 0 ? header.step : header.time + header.step;
        header.body += publisher.read(std::min(chunkSize, header.size - header.body.size()));
        if (header.body.size() < header.size) continue;
        if (header.type == SetChunkSize) chunkSize = bigEndian(header.body);
        if (header.type == Command) reply(publisher, header.body);
        if (!take(publisher, int(header.type), header.time, std::exchange(header.body, {}))) return;
    }
}

bool RtmpTags::take(Publisher& publisher, int type, unsigned time, std::string body)
{
    const std::lock_guard lock(m_mutex);
    if (type == Command && body.find("publish") == 3) {
        // Name, transaction, null, and the stream's name as a string.
        const std::size_t name = 3 + 7 + 9 + 1 + 1;
        publisher.stream = body.substr(name + 2, bigEndian(body.substr(name, 2)));
    }
    if (type != Audio && type != Video && type != Metadata) return true;
    const bool refused =
        type == Video && m_unwanted && !body.empty() && m_unwanted(static_cast<unsigned char>(body[0]));
    publisher.tags.push_back({type, time, std::move(body)});
    return !refused;
}

void RtmpTags::reply(Publisher& publisher, const std::string& command)
{
    const std::size_t size = bigEndian(command.substr(1, 2));
    const std::string name = command.substr(3, size), transaction = command.substr(3 + size, 9);
    const std::string null = "\5";
    std::string body;
    if (name == "connect")
        body = amf("_result") + transaction + null + amfStatus("NetConnection.Connect.Success");
    if (name == "createStream") body = amf("_result") + transaction + null + amf(1.0);
    if (name == "publish") body = amf("onStatus") + amf(0.0) + null + amfStatus("NetStream.Publish.Start");
    if (body.empty()) return;
    // One chunk of at most 128 bytes on stream 3; the message stream is 1 for the answer to "publish".
    std::string stream(4, '\0');
    if (name == "publish") stream[0] = 1;
    publisher.write('\3' + bigEndian(0, 3) + bigEndian(body.size(), 3) + char(Command) + stream + body);
}

} // namespace vc::harness
