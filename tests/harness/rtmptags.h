// An RTMP server that keeps every media message as it arrived, for tests that check bytes. It can refuse a
// video format, as services do that do not know it.
//
//   RtmpTags server;
//   … publish to server.url() + "show" …
//   server.connections().at(0).at(0).body       // the first message of the first connection
//
// RtmpServer records files and is closer to a real service.
#pragma once
#include <atomic>
#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

namespace vc::harness {

class RtmpTags {
public:
    enum Type { Audio = 8, Video = 9, Metadata = 18 };
    struct Tag {
        int type;
        unsigned time; // ms
        std::string body;
    };
    using Connection = std::vector<Tag>;

    RtmpTags();
    ~RtmpTags();

    std::string url() const; // "rtmp://127.0.0.1:PORT/live/"
    // What each connection sent that published `stream`, the oldest first.
    std::vector<Connection> connections(const std::string& stream) const;
    void disconnect() const; // all publishers; they may come back
    // From now on, closes a connection at the first video message that begins with one of these bytes.
    void refuse(std::function<bool(unsigned char first)> unwanted);

private:
    struct Publisher;
    void accept();
    void serve(Publisher& publisher);
    bool take(Publisher& publisher, int type, unsigned time, std::string body);
    static void reply(Publisher& publisher, const std::string& command);

    const int m_listener;
    mutable std::mutex m_mutex;
    std::function<bool(unsigned char)> m_unwanted;
    std::vector<std::unique_ptr<Publisher>> m_publishers;
    std::thread m_acceptor;
};

} // namespace vc::harness
