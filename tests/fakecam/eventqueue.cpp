// umockdev sends each device event as a datagram, and aborts when a listener has more than ten of them
// unread; the kernel's own queue holds thousands. This sendmsg() keeps such events and delivers them in
// order. The server cannot simply wait, because the listener may be waiting for the server.
#include <cerrno>
#include <deque>
#include <dlfcn.h>
#include <fcntl.h>
#include <mutex>
#include <string>
#include <sys/socket.h>
#include <thread>
#include <unistd.h>

namespace {

struct Backlog {
    std::mutex mutex;
    std::deque<std::pair<int, std::string>> events; // a connected socket and what is to be sent
};

void deliver(Backlog& backlog)
{
    std::unique_lock lock(backlog.mutex);
    while (!backlog.events.empty()) {
        const auto [socket, event] = backlog.events.front();
        lock.unlock();
        const timeval patience{30, 0}; // then the event is lost, as it would be on a real system
        setsockopt(socket, SOL_SOCKET, SO_SNDTIMEO, &patience, sizeof patience);
        fcntl(socket, F_SETFL, 0);
        send(socket, event.data(), event.size(), MSG_NOSIGNAL);
        close(socket);
        lock.lock();
        backlog.events.pop_front();
    }
}

bool isDatagramSocket(int socket)
{
    int type = 0;
    socklen_t size = sizeof type;
    return getsockopt(socket, SOL_SOCKET, SO_TYPE, &type, &size) == 0 && type == SOCK_DGRAM;
}

} // namespace

extern "C" [[gnu::visibility("default")]] ssize_t sendmsg(int socket, const msghdr* message, int flags)
{
    static const auto next = reinterpret_cast<decltype(&sendmsg)>(dlsym(RTLD_NEXT, "sendmsg"));
    static Backlog& backlog = *new Backlog; // its thread may outlive main()
    if (!isDatagramSocket(socket)) return next(socket, message, flags);

    const std::lock_guard lock(backlog.mutex);
    if (backlog.events.empty()) {
        const ssize_t sent = next(socket, message, flags);
        if (sent >= 0 || errno != EAGAIN) return sent;
        std::thread(deliver, std::ref(backlog)).detach();
    }
    std::string event;
    for (std::size_t i = 0; i < message->msg_iovlen; ++i)
        event.append(static_cast<const char*>(message->msg_iov[i].iov_base), message->msg_iov[i].iov_len);
    backlog.events.emplace_back(fcntl(socket, F_DUPFD_CLOEXEC, 0), event);
    return ssize_t(event.size());
}
