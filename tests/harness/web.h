// A scripted web service on the loopback interface. It stands in for the maker's servers, records every
// request, and fails in the ways that real servers do.
//
//   WebService web;
//   web.on("/list", {.body = "[]"});
//   web.on("/setup", {.body = bytes, .cutAfter = 100});
//   web.on("/check/*", [](const WebService::Request& request) { return WebService::Reply{.status = 401}; });
//   … point the program at web.url() …
//   web.requests("/list").at(0).field("os")
//
// Other paths get 404. Every connection has its own thread, so the service also answers while the test
// blocks, and handlers must be thread-safe. All members except stop() and start() are.
#pragma once
#include <chrono>
#include <filesystem>
#include <functional>
#include <map>
#include <mutex>
#include <optional>
#include <string>
#include <thread>
#include <vector>

namespace vc::harness {

class WebService {
public:
    struct Request {
        std::string method, path, query;            // as sent, still percent-encoded
        std::map<std::string, std::string> headers; // names in lower case
        std::string body;

        // The decoded value of a field of the query or of a form body, URL-encoded or multipart.
        std::optional<std::string> field(const std::string& name) const;
    };

    struct Reply {
        int status = 200;
        std::string body;
        std::filesystem::path file; // streamed in place of `body`
        std::map<std::string, std::string> headers;
        bool announceLength = true;
        std::chrono::milliseconds delay{};     // before the status line
        bool silent = false;                   // never answers
        std::optional<std::size_t> cutAfter;   // closes the connection after so many bytes of the body
        std::optional<std::size_t> stallAfter; // stops there and keeps the connection open
    };
    using Handler = std::function<Reply(const Request&)>;

    WebService() { start(); }
    ~WebService() { stop(); }

    std::string url(const std::string& path = "") const; // "http://127.0.0.1:PORT<path>"

    // A pattern is a path, or a prefix followed by "*". The latest matching one wins.
    void on(const std::string& pattern, Reply reply);
    void on(const std::string& pattern, Handler handler);
    // The matching requests, the oldest first.
    std::vector<Request> requests(const std::string& pattern = "*") const;

    // Closes all connections and refuses new ones until start(). The port stays reserved.
    void stop();
    void start();

private:
    // Owns a socket.
    struct Socket {
        explicit Socket(int descriptor);
        ~Socket();
        Socket(const Socket&) = delete;
        const int fd;
    };

    void acceptConnections(const std::stop_token& stop, int listener);
    void serve(const std::stop_token& stop, int fd);
    Handler route(const Request& request);

    static int bindTo(int port);
    const Socket m_reservation{bindTo(0)};
    mutable std::mutex m_mutex;
    std::vector<std::pair<std::string, Handler>> m_routes;
    std::vector<Request> m_requests;
    std::jthread m_acceptor;
};

} // namespace vc::harness
