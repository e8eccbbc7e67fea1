#include "rtmp.h"
#include <algorithm>
#include <arpa/inet.h>
#include <csignal>
#include <fstream>
#include <stdexcept>
#include <sys/socket.h>
#include <unistd.h>

namespace vc::harness {
namespace {

sockaddr_in address(int port)
{
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    address.sin_port = htons(std::uint16_t(port));
    return address;
}

int freePort()
{
    const int fd = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    sockaddr_in own = address(0);
    socklen_t size = sizeof own;
    if (bind(fd, reinterpret_cast<sockaddr*>(&own), size) != 0) throw std::runtime_error("no free port");
    getsockname(fd, reinterpret_cast<sockaddr*>(&own), &size);
    close(fd);
    return ntohs(own.sin_port);
}

} // namespace

RtmpServer::RtmpServer(const RtmpOptions& options) : m_options(options)
{
    std::filesystem::create_directory(folder());
    if (options.tls)
        outputOf({"openssl", "req", "-x509", "-newkey", "ec", "-pkeyopt", "ec_paramgen_curve:prime256v1",
                  "-nodes", "-days", "1", "-subj", "/CN=127.0.0.1", "-addext", "subjectAltName=IP:127.0.0.1",
                  "-keyout", m_folder / "key.pem", "-out", certificate()});
    // Another program may take a port before nginx binds it, so try several.
    for (int tries = 0; tries < 5; ++tries) {
        m_port = freePort();
        m_rtmpPort = hasProxy() ? freePort() : m_port;
        configure();
        start();
        if (m_process.running()) return;
    }
    throw std::runtime_error("nginx does not start: " + contents(m_folder / "log"));
}

void RtmpServer::configure() const
{
    std::ofstream file(m_folder / "nginx.conf");
    file << "load_module /usr/lib/nginx/modules/ngx_rtmp_module.so;\n"
         << (hasProxy() ? "load_module /usr/lib/nginx/modules/ngx_stream_module.so;\n" : "")
         << "daemon off;\n"
            "master_process off;\n"
         << (getuid() == 0 ? "user root;\n" : "") << "pid nginx.pid;\n"
         << "error_log log;\n"
            "events { worker_connections 100; }\n"
            "rtmp { access_log off; server { listen 127.0.0.1:"
         << m_rtmpPort
         << "; chunk_size 4096; application live { live on; record all; record_unique on; record_path "
         << folder().string() << "; } } }\n";
    if (!hasProxy()) return;
    // A small receive buffer makes the client feel the limit at once.
    file << "stream { server { listen 127.0.0.1:" << m_port << (m_options.tls ? " ssl" : "")
         << (m_options.maxKbits ? " rcvbuf=16k" : "") << "; proxy_pass 127.0.0.1:" << m_rtmpPort
         << "; proxy_upload_rate " << m_options.maxKbits * 125 << ";";
    if (m_options.tls) file << " ssl_certificate certificate.pem; ssl_certificate_key key.pem;";
    file << " } }\n";
}

void RtmpServer::start()
{
    m_process =
        Process({"/usr/sbin/nginx", "-p", m_folder.path().string() + "/", "-c", "nginx.conf", "-e", "log"},
                {.environment = {}, .output = m_folder / "log", .folder = {}});
    eventually([this] { return reachable() || !m_process.running(); });
}

void RtmpServer::stop()
{
    m_process.stop();
}
void RtmpServer::kill()
{
    m_process.signal(SIGKILL);
    m_process.wait();
}
void RtmpServer::freeze() const
{
    m_process.signal(SIGSTOP);
}
void RtmpServer::thaw() const
{
    m_process.signal(SIGCONT);
}

bool RtmpServer::reachable() const
{
    const int fd = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    const sockaddr_in own = address(m_port);
    const bool reached = connect(fd, reinterpret_cast<const sockaddr*>(&own), sizeof own) == 0;
    close(fd);
    return reached;
}

std::string RtmpServer::url(const std::string& stream) const
{
    return (m_options.tls ? "rtmps://127.0.0.1:" : "rtmp://127.0.0.1:") + std::to_string(m_port) + "/live/" +
           stream;
}

// Files are called <stream>-<seconds>.flv.
std::vector<std::filesystem::path> RtmpServer::recordings(const std::string& stream) const
{
    std::vector<std::filesystem::path> files;
    for (const auto& entry : std::filesystem::directory_iterator(folder())) {
        const std::string name = entry.path().stem();
        if (name.substr(0, name.rfind('-')) == stream) files.push_back(entry.path());
    }
    std::sort(files.begin(), files.end());
    return files;
}

std::filesystem::path RtmpServer::recording(const std::string& stream) const
{
    const auto files = recordings(stream);
    if (files.empty()) throw std::runtime_error("nothing was recorded of " + stream);
    return files.back();
}

std::uintmax_t RtmpServer::recorded(const std::string& stream) const
{
    std::uintmax_t size = 0;
    for (const auto& file : recordings(stream)) size += std::filesystem::file_size(file);
    return size;
}

} // namespace vc::harness
