// A local RTMP server (nginx) that records what it gets, and can freeze or go away while a program streams.
//
//   RtmpServer server;
//   … stream to server.url("show") …
//   server.freeze();                                  // the connection stays, nothing is taken any more
//   Media(server.recording("show")).video().frames
//
// Several services are several objects. From the shell: tests/with-rtmp COMMAND …, in which RTMP_URL is
// the address to put a name behind, RTMP_FOLDER holds the recordings and RTMP_PID is to be stopped.
#pragma once
#include "process.h"

namespace vc::harness {

class RtmpServer {
public:
    RtmpServer();

    std::string url(const std::string& stream = "") const; // "rtmp://127.0.0.1:PORT/live/<stream>"
    // The newest file that the stream was recorded to: a program that connects again begins a new one.
    std::filesystem::path recording(const std::string& stream) const;
    std::vector<std::filesystem::path> recordings(const std::string& stream) const; // the oldest first
    std::uintmax_t recorded(const std::string& stream) const;                       // bytes, all files

    void freeze() const;
    void thaw() const;
    void stop();  // connections break, the port is closed
    void start(); // again, on the same port
    bool reachable() const;

    std::filesystem::path folder() const { return m_folder / "recordings"; }
    pid_t pid() const { return m_process.pid(); }

private:
    void configure() const;

    Folder m_folder;
    int m_port = 0;
    Process m_process;
};

} // namespace vc::harness
