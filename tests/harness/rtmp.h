// A local RTMP server (nginx) that records what it receives. It can freeze, go away, be slow or speak TLS.
//
//   RtmpServer server;                                // or: RtmpServer server({.tls = true});
//   … stream to server.url("show") …
//   server.freeze();                                  // the connection stays open, nothing is read
//   Media(server.recording("show")).video().frames
//
// Use one object per streaming service. From the shell: tests/with-rtmp COMMAND …, where RTMP_URL is the
// address without the stream name, RTMP_FOLDER holds the recordings and RTMP_PID is the server's process.
#pragma once
#include "process.h"

namespace vc::harness {

// Either option puts nginx's stream module in front of the RTMP server.
struct RtmpOptions {
    bool tls = false; // rtmps:// with a new self-signed certificate for 127.0.0.1
    int maxKbits = 0; // limits each connection's upload, in kbit/s; 0: no limit
};

class RtmpServer {
public:
    explicit RtmpServer(const RtmpOptions& options = {});

    std::string url(const std::string& stream = "") const; // "rtmp://127.0.0.1:PORT/live/<stream>"
    // The stream's newest file: each connection starts a new one, but overwrites one of the same second.
    std::filesystem::path recording(const std::string& stream) const;
    std::vector<std::filesystem::path> recordings(const std::string& stream) const; // the oldest first
    std::uintmax_t recorded(const std::string& stream) const;                       // bytes, all files

    void freeze() const;
    void thaw() const;
    void stop();  // closes the connections and the port
    void kill();  // the same by SIGKILL, without any goodbye
    void start(); // again, on the same port
    bool reachable() const;

    std::filesystem::path folder() const { return m_folder / "recordings"; }
    std::filesystem::path certificate() const { return m_folder / "certificate.pem"; } // with `tls`
    pid_t pid() const { return m_process.pid(); }

private:
    bool hasProxy() const { return m_options.tls || m_options.maxKbits; }
    void configure() const;

    const RtmpOptions m_options;
    Folder m_folder;
    int m_port = 0;     // where clients connect
    int m_rtmpPort = 0; // differs from m_port behind the proxy
    Process m_process;
};

} // namespace vc::harness
