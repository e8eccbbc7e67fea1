#include "platform/devices/v4l2stream.h"
#include "platform/descriptor.h"
#include <algorithm>
#include <cerrno>
#include <cstring>
#include <fcntl.h>
#include <linux/videodev2.h>
#include <poll.h>
#include <sys/eventfd.h>
#include <sys/ioctl.h>
#include <sys/mman.h>
#include <system_error>
#include <unistd.h>

namespace vc::devices {
namespace {

constexpr unsigned bufferCount = 4;

[[noreturn]] void fail(int error, const char* what)
{
    throw std::system_error(error, std::generic_category(), what);
}

bool tryRequest(int device, unsigned long code, void* argument)
{
    int result;
    do result = ioctl(device, code, argument);
    while (result < 0 && errno == EINTR);
    return result == 0;
}

void request(int device, unsigned long code, void* argument, const char* what)
{
    if (!tryRequest(device, code, argument)) fail(errno, what);
}

v4l2_buffer bufferRecord(unsigned index = 0)
{
    return {.index = index, .type = V4L2_BUF_TYPE_VIDEO_CAPTURE, .memory = V4L2_MEMORY_MMAP};
}

std::vector<FrameRate> listRates(int device, unsigned width, unsigned height)
{
    std::vector<FrameRate> rates;
    v4l2_frmivalenum interval{.pixel_format = V4L2_PIX_FMT_P010, .width = width, .height = height};
    for (; tryRequest(device, VIDIOC_ENUM_FRAMEINTERVALS, &interval); ++interval.index) {
        // Of a range, the shortest interval is listed.
        const bool discrete = interval.type == V4L2_FRMIVAL_TYPE_DISCRETE;
        const v4l2_fract time = discrete ? interval.discrete : interval.stepwise.min;
        if (time.numerator && time.denominator) rates.push_back({time.denominator, time.numerator});
        if (!discrete) break;
    }
    return rates;
}

std::chrono::nanoseconds ageOf(const v4l2_buffer& buffer)
{
    using namespace std::chrono;
    if ((buffer.flags & V4L2_BUF_FLAG_TIMESTAMP_MASK) != V4L2_BUF_FLAG_TIMESTAMP_MONOTONIC) return {};
    const nanoseconds age = steady_clock::now().time_since_epoch() - seconds(buffer.timestamp.tv_sec) -
                            microseconds(buffer.timestamp.tv_usec);
    // Some drivers report timestamps of another clock.
    return age >= 0s && age < 1s ? age : 0s;
}

} // namespace

std::optional<FrameRate> fixedRate(const std::string& node)
{
    const Descriptor device(open(node.c_str(), O_RDWR | O_NONBLOCK | O_CLOEXEC));
    v4l2_streamparm timing{.type = V4L2_BUF_TYPE_VIDEO_CAPTURE};
    v4l2_std_id standard = 0;
    const v4l2_fract& time = timing.parm.capture.timeperframe;
    if (tryRequest(device.get(), VIDIOC_G_PARM, &timing) && time.numerator && time.denominator)
        return FrameRate{time.denominator, time.numerator};
    if (tryRequest(device.get(), VIDIOC_G_STD, &standard) && standard)
        return standard & V4L2_STD_525_60 ? FrameRate{30000, 1001} : FrameRate{25, 1};
    return std::nullopt;
}

std::vector<CaptureMode> listP010Modes(const std::string& node)
{
    std::vector<CaptureMode> modes;
    const int device = open(node.c_str(), O_RDWR | O_NONBLOCK | O_CLOEXEC);
    if (device < 0) return modes;
    v4l2_frmsizeenum size{.pixel_format = V4L2_PIX_FMT_P010};
    for (; tryRequest(device, VIDIOC_ENUM_FRAMESIZES, &size); ++size.index) {
        // Of a range, the largest size is listed.
        const bool discrete = size.type == V4L2_FRMSIZE_TYPE_DISCRETE;
        const unsigned width = discrete ? size.discrete.width : size.stepwise.max_width;
        const unsigned height = discrete ? size.discrete.height : size.stepwise.max_height;
        if (auto rates = listRates(device, width, height); !rates.empty())
            modes.push_back({width, height, std::move(rates)});
        if (!discrete) break;
    }
    close(device);
    return modes;
}

P010Stream::P010Stream(const std::string& node, unsigned width, unsigned height, FrameRate rate)
    : width_(width), height_(height)
{
    try {
        if ((wakeUp_ = eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK)) < 0) fail(errno, "eventfd");
        if ((device_ = open(node.c_str(), O_RDWR | O_NONBLOCK | O_CLOEXEC)) < 0) fail(errno, node.c_str());
        start(rate);
    } catch (...) {
        release();
        throw;
    }
}

P010Stream::~P010Stream()
{
    release();
}

void P010Stream::start(FrameRate rate)
{
    v4l2_format format{.type = V4L2_BUF_TYPE_VIDEO_CAPTURE};
    v4l2_pix_format& pixels = format.fmt.pix;
    pixels = {.width = width_, .height = height_, .pixelformat = V4L2_PIX_FMT_P010, .field = V4L2_FIELD_NONE};
    request(device_, VIDIOC_S_FMT, &format, "setting the format");
    if (pixels.pixelformat != V4L2_PIX_FMT_P010 || pixels.width != width_ || pixels.height != height_ ||
        width_ % 2 || height_ % 2)
        fail(EINVAL, "the device has no such P010 mode");
    stride_ = std::max(pixels.bytesperline, width_ * 2);

    // Capture cards that follow their input signal refuse to set a rate.
    v4l2_streamparm timing{.type = V4L2_BUF_TYPE_VIDEO_CAPTURE};
    timing.parm.capture.timeperframe = {rate.denominator, rate.numerator};
    tryRequest(device_, VIDIOC_S_PARM, &timing);

    v4l2_requestbuffers wanted{
        .count = bufferCount, .type = V4L2_BUF_TYPE_VIDEO_CAPTURE, .memory = V4L2_MEMORY_MMAP};
    request(device_, VIDIOC_REQBUFS, &wanted, "requesting buffers");
    for (unsigned index = 0; index < wanted.count; ++index) {
        v4l2_buffer buffer = bufferRecord(index);
        request(device_, VIDIOC_QUERYBUF, &buffer, "querying a buffer");
        void* const memory = mmap(nullptr, buffer.length, PROT_READ, MAP_SHARED, device_, buffer.m.offset);
        if (memory == MAP_FAILED) fail(errno, "mapping a buffer");
        buffers_.emplace_back(static_cast<std::uint8_t*>(memory), buffer.length);
        request(device_, VIDIOC_QBUF, &buffer, "queueing a buffer");
    }
    request(device_, VIDIOC_STREAMON, &wanted.type, "starting the stream");
}

void P010Stream::release()
{
    for (const auto& buffer : buffers_) munmap(buffer.data(), buffer.size());
    // Closing the node also stops the stream and frees its buffers.
    for (const int descriptor : {device_, wakeUp_})
        if (descriptor >= 0) close(descriptor);
}

void P010Stream::interrupt(bool on)
{
    eventfd_t count;
    on ? eventfd_write(wakeUp_, 1) : eventfd_read(wakeUp_, &count);
}

std::optional<std::chrono::nanoseconds> P010Stream::read(std::span<std::uint8_t> frame)
{
    const std::size_t rowBytes = width_ * 2, rows = height_ * 3 / 2;
    if (frame.size() < rowBytes * rows) fail(ENOBUFS, "the frame is too small");
    for (;;) {
        pollfd watched[] = {{wakeUp_, POLLIN}, {device_, POLLIN}};
        if (poll(watched, 2, -1) < 0 && errno != EINTR) fail(errno, "waiting for a frame");
        if (watched[0].revents) return std::nullopt;
        v4l2_buffer buffer = bufferRecord();
        if (!tryRequest(device_, VIDIOC_DQBUF, &buffer)) {
            if (errno == EAGAIN && !(watched[1].revents & (POLLERR | POLLHUP))) continue;
            fail(errno, "reading a frame");
        }
        // USB devices deliver short or damaged frames after packet loss; those are skipped.
        const auto data = buffers_.at(buffer.index);
        const bool complete = !(buffer.flags & V4L2_BUF_FLAG_ERROR) &&
                              std::min<std::size_t>(buffer.bytesused, data.size()) >= stride_ * rows;
        for (std::size_t row = 0; complete && row < rows; ++row)
            std::memcpy(&frame[row * rowBytes], &data[row * stride_], rowBytes);
        const auto age = ageOf(buffer);
        request(device_, VIDIOC_QBUF, &buffer, "queueing a buffer");
        if (complete) return age;
    }
}

} // namespace vc::devices
