// A stand-in for the v4l2loopback kernel module, preloaded into the host. The node is a regular file that
// holds the newest frame. As with the module, an output format must be set first, and one write is one frame.
#include <atomic>
#include <cerrno>
#include <cstdarg>
#include <cstdlib>
#include <linux/videodev2.h>
#include <string>
#include <sys/syscall.h>
#include <unistd.h>

static std::atomic<int> node = -1;
static std::atomic<size_t> frameBytes;

// umockdev provides the paths, but would expect a server behind the node.
extern "C" int open(const char* path, int flags, ...)
{
    va_list list;
    va_start(list, flags);
    const int mode = va_arg(list, int);
    va_end(list);
    const std::string root =
        std::string_view(path).starts_with("/dev/video") ? std::getenv("UMOCKDEV_DIR") : "";
    return int(syscall(SYS_open, (root + path).c_str(), flags, mode));
}

extern "C" int ioctl(int fd, unsigned long request, ...)
{
    va_list list;
    va_start(list, request);
    auto* const format = va_arg(list, v4l2_format*);
    va_end(list);
    if (request != VIDIOC_S_FMT) return int(syscall(SYS_ioctl, fd, request, format));
    if (format->type != V4L2_BUF_TYPE_VIDEO_OUTPUT || format->fmt.pix.pixelformat != V4L2_PIX_FMT_YUYV)
        return errno = EINVAL, -1;
    frameBytes = format->fmt.pix.width * format->fmt.pix.height * 2;
    node = fd;
    return 0;
}

extern "C" ssize_t write(int fd, const void* data, size_t size)
{
    if (fd != node) return syscall(SYS_write, fd, data, size);
    if (size != frameBytes) return errno = EINVAL, -1;
    return pwrite(fd, data, size, 0);
}
