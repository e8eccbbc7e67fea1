#include "web.h"
#include <algorithm>
#include <arpa/inet.h>
#include <fstream>
#include <future>
#include <list>
#include <poll.h>
#include <ranges>
#include <sstream>
#include <sys/socket.h>
#include <unistd.h>

namespace vc::harness {
namespace {

bool matches(std::string_view pattern, std::string_view path)
{
    return pattern.ends_with('*') ? path.starts_with(pattern.substr(0, pattern.size() - 1)) : path == pattern;
}

int portOf(int fd)
{
    sockaddr_in address{};
    socklen_t size = sizeof address;
    getsockname(fd, reinterpret_cast<sockaddr*>(&address), &size);
    return ntohs(address.sin_port);
}

std::string decoded(const std::string& text)
{
    std::string out;
    for (std::size_t i = 0; i < text.size(); ++i) {
        if (text[i] == '%' && i + 2 < text.size() && std::isxdigit(text[i + 1]) &&
            std::isxdigit(text[i + 2])) {
            out += char(std::stoi(text.substr(i + 1, 2), nullptr, 16));
            i += 2;
        } else {
            out += text[i] == '+' ? ' ' : text[i];
        }
    }
    return out;
}

std::optional<std::string> formField(const std::string& form, const std::string& name)
{
    std::istringstream fields(form);
    for (std::string field; std::getline(fields, field, '&');)
        if (const auto equals = field.find('=');
            equals != field.npos && decoded(field.substr(0, equals)) == name)
            return decoded(field.substr(equals + 1));
    return {};
}

std::optional<std::string> multipartField(const std::string& body, const std::string& name)
{
    const std::string delimiter = "\r\n" + body.substr(0, body.find("\r\n"));
    const auto headersEnd = body.find("\r\n\r\n", body.find(" name=\"" + name + '"'));
    if (headersEnd == body.npos) return {};
    const auto start = headersEnd + 4;
    return body.substr(start, body.find(delimiter, start) - start);
}

bool receiveMore(int fd, std::string& data)
{
    char buffer[65536];
    const ssize_t size = recv(fd, buffer, sizeof buffer, 0);
    if (size > 0) data.append(buffer, std::size_t(size));
    return size > 0;
}

std::optional<WebService::Request> receiveRequest(int fd)
{
    std::string data;
    std::size_t headEnd;
    while ((headEnd = data.find("\r\n\r\n")) == data.npos)
        if (!receiveMore(fd, data)) return {};

    WebService::Request request;
    std::istringstream head(data.substr(0, headEnd + 2));
    std::string target, version;
    head >> request.method >> target >> version >> std::ws;
    const auto question = target.find('?');
    request.path = target.substr(0, question);
    if (question != target.npos) request.query = target.substr(question + 1);
    for (std::string name, value; std::getline(head, name, ':') && std::getline(head >> std::ws, value, '\r');
         head >> std::ws) {
        std::ranges::transform(name, name.begin(), [](unsigned char c) { return std::tolower(c); });
        request.headers[name] = value;
    }

    request.body = data.substr(headEnd + 4);
    if (const auto length = request.headers.find("content-length"); length != request.headers.end())
        while (request.body.size() < std::stoull(length->second))
            if (!receiveMore(fd, request.body)) return {};
    return request;
}

bool sendAll(int fd, std::string_view data)
{
    while (!data.empty()) {
        const ssize_t sent = send(fd, data.data(), data.size(), MSG_NOSIGNAL);
        if (sent < 0) return false;
        data.remove_prefix(std::size_t(sent));
    }
    return true;
}

// Returns when either side closes the connection, or after the time-out.
void hold(int fd, int milliseconds = -1)
{
    pollfd connection{fd, POLLRDHUP, 0};
    poll(&connection, 1, milliseconds);
}

void sendReply(int fd, const WebService::Reply& reply)
{
    hold(fd, reply.silent ? -1 : int(reply.delay.count()));
    if (reply.silent) return;
    const std::size_t size = reply.file.empty() ? reply.body.size() : std::filesystem::file_size(reply.file);
    std::string head = "HTTP/1.1 " + std::to_string(reply.status) + " Scripted\r\nConnection: close\r\n";
    if (reply.announceLength) head += "Content-Length: " + std::to_string(size) + "\r\n";
    for (const auto& [name, value] : reply.headers) head += name + ": " + value + "\r\n";
    sendAll(fd, head + "\r\n");

    std::size_t left = std::min({size, reply.cutAfter.value_or(size), reply.stallAfter.value_or(size)});
    if (reply.file.empty()) {
        sendAll(fd, std::string_view(reply.body).substr(0, left));
    } else {
        std::ifstream file(reply.file);
        std::vector<char> chunk(1 << 20);
        while (left > 0) {
            const std::size_t count = std::min(left, chunk.size());
            if (!file.read(chunk.data(), std::streamsize(count)) || !sendAll(fd, {chunk.data(), count}))
                return;
            left -= count;
        }
    }
    if (reply.stallAfter) hold(fd);
}

} // namespace

std::optional<std::string> WebService::Request::field(const std::string& name) const
{
    if (auto value = formField(query, name)) return value;
    const auto type = headers.find("content-type");
    const bool multipart = type != headers.end() && type->second.starts_with("multipart/");
    return multipart ? multipartField(body, name) : formField(body, name);
}

WebService::Socket::Socket(int descriptor) : fd(descriptor) {}

WebService::Socket::~Socket()
{
    close(fd);
}

int WebService::bindTo(int port)
{
    const int fd = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    const int on = 1;
    // Lets the listener share its port with the socket that reserves it.
    setsockopt(fd, SOL_SOCKET, SO_REUSEPORT, &on, sizeof on);
    const sockaddr_in address{AF_INET, htons(std::uint16_t(port)), {htonl(INADDR_LOOPBACK)}};
    if (bind(fd, reinterpret_cast<const sockaddr*>(&address), sizeof address) != 0)
        throw std::runtime_error("the web service finds no port");
    return fd;
}

std::string WebService::url(const std::string& path) const
{
    return "http://127.0.0.1:" + std::to_string(portOf(m_reservation.fd)) + path;
}

void WebService::on(const std::string& pattern, Reply reply)
{
    on(pattern, Handler([reply = std::move(reply)](const Request&) { return reply; }));
}

void WebService::on(const std::string& pattern, Handler handler)
{
    const std::lock_guard lock(m_mutex);
    m_routes.emplace_back(pattern, std::move(handler));
}

std::vector<WebService::Request> WebService::requests(const std::string& pattern) const
{
    const std::lock_guard lock(m_mutex);
    std::vector<Request> found;
    std::ranges::copy_if(m_requests, std::back_inserter(found),
                         [&](const Request& request) { return matches(pattern, request.path); });
    return found;
}

void WebService::stop()
{
    m_acceptor = {};
}

void WebService::start()
{
    if (m_acceptor.joinable()) return;
    const int listener = bindTo(portOf(m_reservation.fd));
    listen(listener, SOMAXCONN);
    m_acceptor = std::jthread([this, listener](std::stop_token stop) { acceptConnections(stop, listener); });
}

void WebService::acceptConnections(const std::stop_token& stop, int listener)
{
    const Socket owner(listener);
    const std::stop_callback interrupt(stop, [=] { shutdown(listener, SHUT_RDWR); });
    std::list<std::future<void>> connections;
    while (!stop.stop_requested()) {
        const int fd = accept4(listener, nullptr, nullptr, SOCK_CLOEXEC);
        if (fd >= 0) connections.push_back(std::async(std::launch::async, [=, this] { serve(stop, fd); }));
        connections.remove_if([](const auto& connection) {
            return connection.wait_for(std::chrono::seconds(0)) == std::future_status::ready;
        });
    }
}

void WebService::serve(const std::stop_token& stop, int fd)
{
    const Socket owner(fd);
    const std::stop_callback interrupt(stop, [=] { shutdown(fd, SHUT_RDWR); });
    const std::optional<Request> request = receiveRequest(fd);
    if (!request) return;
    const Handler handler = route(*request);
    sendReply(fd, handler ? handler(*request) : Reply{.status = 404, .body = "<html>Not found</html>"});
}

WebService::Handler WebService::route(const Request& request)
{
    const std::lock_guard lock(m_mutex);
    m_requests.push_back(request);
    for (const auto& [pattern, handler] : m_routes | std::views::reverse)
        if (matches(pattern, request.path)) return handler;
    return {};
}

} // namespace vc::harness
