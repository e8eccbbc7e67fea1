// Internal to the link service: an open video node, used for control only.
#pragma once
#include <cerrno>
#include <fcntl.h>
#include <linux/videodev2.h>
#include <string>
#include <sys/ioctl.h>
#include <unistd.h>

namespace vc::link {

class Node {
public:
    explicit Node(const std::string& path) : fd_(::open(path.c_str(), O_RDWR | O_NONBLOCK | O_CLOEXEC)) {}
    ~Node()
    {
        if (isOpen()) ::close(fd_);
    }
    Node(const Node&) = delete;
    Node& operator=(const Node&) = delete;

    bool isOpen() const { return fd_ >= 0; }

    // Returns 0 or a negative errno.
    int request(unsigned long code, void* argument) const
    {
        while (::ioctl(fd_, code, argument) < 0)
            if (errno != EINTR) return -errno;
        return 0;
    }

    bool isUnplugged() const
    {
        v4l2_capability capability{};
        return request(VIDIOC_QUERYCAP, &capability) == -ENODEV;
    }

private:
    const int fd_;
};

} // namespace vc::link
