// Internal to the link service: an open video or HID node, used for control only.
#pragma once
#include <cerrno>
#include <cstddef>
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

    // Both return the driver's result, or a negative errno.
    int request(unsigned long code, void* argument) const
    {
        return retried([&] { return ::ioctl(fd_, code, argument); });
    }
    int write(const void* data, std::size_t size) const
    {
        return retried([&] { return static_cast<int>(::write(fd_, data, size)); });
    }

    bool isUnplugged() const
    {
        v4l2_capability capability{};
        return request(VIDIOC_QUERYCAP, &capability) == -ENODEV;
    }

private:
    template <class Call>
    static int retried(Call call)
    {
        int result = 0;
        while ((result = call()) < 0)
            if (errno != EINTR) return -errno;
        return result;
    }

    const int fd_;
};

} // namespace vc::link
