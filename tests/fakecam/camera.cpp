#include "camera.h"
#include <cerrno>
#include <cstdio>
#include <cstring>
#include <fcntl.h>
#include <linux/usb/video.h>
#include <linux/uvcvideo.h>
#include <linux/videodev2.h>
#include <sys/mman.h>
#include <sys/socket.h>
#include <unistd.h>

namespace fakecam {
namespace {

std::int64_t now()
{
    return std::chrono::duration_cast<std::chrono::microseconds>(
               std::chrono::steady_clock::now().time_since_epoch())
        .count();
}

template <std::size_t size>
void copy(unsigned char (&target)[size], const std::string& text)
{
    std::snprintf(reinterpret_cast<char*>(target), size, "%s", text.c_str());
}

const char* name(std::uint32_t format)
{
    return format == V4L2_PIX_FMT_YUYV   ? "YUYV 4:2:2"
           : format == V4L2_PIX_FMT_NV12 ? "Y/UV 4:2:0"
           : format == V4L2_PIX_FMT_P010 ? "10-bit Y/UV 4:2:0"
                                         : "Motion-JPEG";
}

} // namespace

Camera::Camera(Description description, std::string node, std::string file)
    : m_description(std::move(description)), m_modes(m_description.modes), m_node(std::move(node)),
      m_file(std::move(file)), m_mode(m_modes.front()), m_rate(m_mode.rates.front()),
      m_thread([this] { run(); })
{
    show(m_description.film);
}

Camera::~Camera()
{
    unplug();
    m_thread.join();
    unmap();
}

void Camera::unplug()
{
    {
        const std::lock_guard guard(m_lock);
        m_gone = true;
        for (const auto& [client, ready] : m_clients) ::close(ready);
        m_clients.clear();
    }
    m_changed.notify_all();
}

void Camera::open(int client, int ready)
{
    const std::lock_guard guard(m_lock);
    m_clients[client] = ready;
}

void Camera::close(int client)
{
    const std::lock_guard guard(m_lock);
    const auto found = m_clients.find(client);
    if (found == m_clients.end()) return;
    ::close(found->second);
    m_clients.erase(found);
    if (m_owner != client) return;
    stop();
    unmap();
    m_owner = -1;
}

void Camera::freeze(bool frozen)
{
    {
        const std::lock_guard guard(m_lock);
        if (m_frozen && !frozen)
            m_start = now() - m_sequence * 1000000ll * m_rate.denominator / m_rate.numerator;
        m_frozen = frozen;
    }
    m_changed.notify_all();
}

void Camera::write(const std::vector<Mode>& modes)
{
    freeze(modes.empty());
    const std::lock_guard guard(m_lock);
    m_isWritten = !modes.empty();
    if (!m_isWritten) return;
    m_modes = modes;
    if (!m_count) m_mode = m_modes.front();
}

void Camera::show(const std::string& film)
{
    const std::lock_guard guard(m_lock);
    m_scene.loadFilm(film);
}

std::string Camera::state()
{
    const std::lock_guard guard(m_lock);
    char text[200];
    std::snprintf(text, sizeof text,
                  "node=%s busy=%d streaming=%d captured=%u dropped=%u format=%.4s/%ux%u@%u:%u",
                  m_node.c_str(), m_owner >= 0, m_streaming, m_sequence, m_dropped,
                  reinterpret_cast<const char*>(&m_mode.format), m_mode.width, m_mode.height,
                  m_rate.numerator, m_rate.denominator);
    return text;
}

void Camera::describeStream(Surroundings& world)
{
    const std::lock_guard guard(m_lock);
    world.streaming = m_streaming;
    world.streamFormat = m_mode.format;
    world.streamWidth = int(m_mode.width);
    world.streamRate = int(m_rate.numerator / m_rate.denominator);
}

int Camera::answer(int client, Message& message)
{
    int result;
    {
        const std::lock_guard guard(m_lock);
        result = m_clients.contains(client) ? perform(client, message) : ENODEV;
    }
    m_changed.notify_all();
    return result;
}

int Camera::acquire(int client)
{
    if (m_owner >= 0 && m_owner != client) return EBUSY;
    m_owner = client;
    return 0;
}

int Camera::perform(int client, Message& message)
{
    void* argument = message.argument;
    switch (message.request) {
    case VIDIOC_QUERYCAP: {
        auto& info = *static_cast<v4l2_capability*>(argument);
        info = {};
        copy(info.driver, m_description.driver);
        copy(info.card, m_description.name);
        copy(info.bus_info, "usb-0000:00:14.0-" + m_description.port);
        info.version = 0x060100;
        info.device_caps = V4L2_CAP_VIDEO_CAPTURE | V4L2_CAP_STREAMING | V4L2_CAP_EXT_PIX_FORMAT;
        info.capabilities = info.device_caps | V4L2_CAP_DEVICE_CAPS;
        return 0;
    }
    case VIDIOC_ENUM_FMT:
    case VIDIOC_ENUM_FRAMESIZES:
    case VIDIOC_ENUM_FRAMEINTERVALS:
    case VIDIOC_ENUMINPUT:
        return enumerate(message.request, argument);
    case VIDIOC_G_INPUT:
        return *static_cast<int*>(argument) = 0;
    case VIDIOC_S_INPUT:
        return *static_cast<int*>(argument) == 0 ? 0 : EINVAL;
    case VIDIOC_G_FMT:
    case VIDIOC_TRY_FMT:
    case VIDIOC_S_FMT:
        return format(client, message.request, argument);
    case VIDIOC_G_PARM:
    case VIDIOC_S_PARM:
        return rate(client, message.request, argument);
    case VIDIOC_REQBUFS:
        return buffers(client, argument);
    case VIDIOC_QUERYBUF:
    case VIDIOC_QBUF:
    case VIDIOC_DQBUF:
        return m_owner == client ? buffer(message.request, argument) : EBUSY;
    case VIDIOC_STREAMON:
        if (m_owner != client) return EBUSY;
        if (!m_count) return EINVAL;
        if (!m_streaming) m_start = now(), m_sequence = m_dropped = 0;
        m_streaming = true;
        return 0;
    case VIDIOC_STREAMOFF:
        if (m_owner != client) return EBUSY;
        stop();
        return 0;
    case UVCIOC_CTRL_QUERY:
        return extension(message);
    default:
        return ENOTTY;
    }
}

int Camera::enumerate(unsigned long request, void* argument) const
{
    const auto& modes = m_modes;
    if (request == VIDIOC_ENUMINPUT) {
        auto& input = *static_cast<v4l2_input*>(argument);
        if (input.index) return EINVAL;
        input = {};
        copy(input.name, "Camera 1");
        input.type = V4L2_INPUT_TYPE_CAMERA;
        return 0;
    }
    if (request == VIDIOC_ENUM_FMT) {
        auto& format = *static_cast<v4l2_fmtdesc*>(argument);
        if (format.type != V4L2_BUF_TYPE_VIDEO_CAPTURE) return EINVAL;
        unsigned index = format.index;
        for (std::size_t i = 0; i < modes.size(); ++i) {
            if (i && modes[i].format == modes[i - 1].format) continue;
            if (index--) continue;
            format.flags = isCompressed(modes[i].format) ? V4L2_FMT_FLAG_COMPRESSED : 0;
            format.pixelformat = modes[i].format;
            copy(format.description, name(modes[i].format));
            return 0;
        }
        return EINVAL;
    }
    if (request == VIDIOC_ENUM_FRAMESIZES) {
        auto& size = *static_cast<v4l2_frmsizeenum*>(argument);
        unsigned index = size.index;
        if (!m_isWritten) { // as with newer versions of v4l2loopback
            size.type = V4L2_FRMSIZE_TYPE_CONTINUOUS;
            size.stepwise = {2, 8192, 1, 2, 8192, 1};
            return index ? EINVAL : 0;
        }
        for (const Mode& mode : modes) {
            if (mode.format != size.pixel_format || index--) continue;
            size.type = V4L2_FRMSIZE_TYPE_DISCRETE;
            size.discrete = {mode.width, mode.height};
            return 0;
        }
        return EINVAL;
    }
    auto& interval = *static_cast<v4l2_frmivalenum*>(argument);
    if (!m_isWritten) {
        interval.type = V4L2_FRMIVAL_TYPE_CONTINUOUS;
        interval.stepwise = {{1, 1000}, {1, 1}, {1, 1}};
        return interval.index ? EINVAL : 0;
    }
    for (const Mode& mode : modes) {
        if (mode.format != interval.pixel_format || mode.width != interval.width ||
            mode.height != interval.height)
            continue;
        if (interval.index >= mode.rates.size()) return EINVAL;
        interval.type = V4L2_FRMIVAL_TYPE_DISCRETE;
        interval.discrete = {mode.rates[interval.index].denominator, mode.rates[interval.index].numerator};
        return 0;
    }
    return EINVAL;
}

const Mode& Camera::nearest(std::uint32_t format, unsigned width, unsigned height) const
{
    const Mode* best = &m_modes.front();
    long bestDistance = -1;
    for (const Mode& mode : m_modes) {
        const long distance =
            std::labs(long(mode.width) - long(width)) + std::labs(long(mode.height) - long(height));
        if (mode.format == format && (bestDistance < 0 || distance < bestDistance))
            best = &mode, bestDistance = distance;
    }
    return *best;
}

int Camera::format(int client, unsigned long request, void* argument)
{
    auto& format = *static_cast<v4l2_format*>(argument);
    if (format.type != V4L2_BUF_TYPE_VIDEO_CAPTURE) return EINVAL;
    v4l2_pix_format& pix = format.fmt.pix;
    const Mode& mode = request == VIDIOC_G_FMT ? m_mode : nearest(pix.pixelformat, pix.width, pix.height);
    if (request == VIDIOC_S_FMT) {
        if (const int error = acquire(client)) return error;
        if (m_count) return EBUSY;
        m_mode = mode;
        m_rate = mode.rates.front();
    }
    pix = {};
    pix.width = mode.width;
    pix.height = mode.height;
    pix.pixelformat = mode.format;
    pix.field = V4L2_FIELD_NONE;
    const bool planar = mode.format == V4L2_PIX_FMT_NV12 || mode.format == V4L2_PIX_FMT_P010;
    const unsigned rowBytes = mode.width * (mode.format == V4L2_PIX_FMT_NV12 ? 1 : 2);
    pix.bytesperline = isCompressed(mode.format) ? 0 : rowBytes;
    pix.sizeimage = rowBytes * mode.height * (planar ? 3 : 2) / 2;
    pix.colorspace = V4L2_COLORSPACE_SRGB;
    pix.ycbcr_enc = V4L2_YCBCR_ENC_601;
    pix.quantization =
        mode.format == V4L2_PIX_FMT_MJPEG ? V4L2_QUANTIZATION_FULL_RANGE : V4L2_QUANTIZATION_LIM_RANGE;
    pix.xfer_func = V4L2_XFER_FUNC_SRGB;
    return 0;
}

int Camera::rate(int client, unsigned long request, void* argument)
{
    auto& parameters = *static_cast<v4l2_streamparm*>(argument);
    if (parameters.type != V4L2_BUF_TYPE_VIDEO_CAPTURE) return EINVAL;
    v4l2_captureparm& capture = parameters.parm.capture;
    if (request == VIDIOC_S_PARM) {
        if (const int error = acquire(client)) return error;
        if (m_streaming) return EBUSY;
        const auto wanted = capture.timeperframe;
        double best = -1;
        for (const Rate& rate : m_mode.rates) {
            if (!wanted.numerator || !wanted.denominator) break;
            const double distance = std::abs(double(rate.numerator) / rate.denominator -
                                             double(wanted.denominator) / wanted.numerator);
            if (best < 0 || distance < best) m_rate = rate, best = distance;
        }
    }
    capture = {};
    capture.capability = V4L2_CAP_TIMEPERFRAME;
    capture.timeperframe = {m_rate.denominator, m_rate.numerator};
    return 0;
}

int Camera::buffers(int client, void* argument)
{
    auto& wanted = *static_cast<v4l2_requestbuffers*>(argument);
    if (wanted.type != V4L2_BUF_TYPE_VIDEO_CAPTURE || wanted.memory != V4L2_MEMORY_MMAP) return EINVAL;
    if (const int error = acquire(client)) return error;
    if (m_streaming) return EBUSY;
    unmap();
    wanted.capabilities = V4L2_BUF_CAP_SUPPORTS_MMAP;
    if (!wanted.count) {
        m_owner = -1;
        return 0;
    }
    m_scene.setup(m_mode.format, m_mode.width, m_mode.height);
    m_stride = (m_scene.limit() + 4095) & ~std::size_t(4095);
    const unsigned count = std::min(std::max(wanted.count, 2u), 32u);
    const int file = ::open(m_file.c_str(), O_RDWR | O_CLOEXEC);
    void* memory = MAP_FAILED;
    if (file >= 0 && ftruncate(file, m_stride * count) == 0)
        memory = mmap(nullptr, m_stride * count, PROT_READ | PROT_WRITE, MAP_SHARED, file, 0);
    if (file >= 0) ::close(file);
    if (memory == MAP_FAILED) return ENOMEM;
    m_memory = static_cast<unsigned char*>(memory);
    wanted.count = m_count = count;
    return 0;
}

int Camera::buffer(unsigned long request, void* argument)
{
    auto& buffer = *static_cast<v4l2_buffer*>(argument);
    if (buffer.type != V4L2_BUF_TYPE_VIDEO_CAPTURE) return EINVAL;
    if (request != VIDIOC_DQBUF && buffer.index >= m_count) return EINVAL;
    const bool queued = std::find(m_queued.begin(), m_queued.end(), buffer.index) != m_queued.end();
    buffer.flags = V4L2_BUF_FLAG_TIMESTAMP_MONOTONIC;
    if (request == VIDIOC_QBUF) {
        if (queued) return EINVAL;
        m_queued.push_back(buffer.index);
        buffer.flags |= V4L2_BUF_FLAG_QUEUED;
    } else if (request == VIDIOC_DQBUF) {
        if (m_done.empty()) return EAGAIN;
        const Done done = m_done.front();
        m_done.pop_front();
        buffer.index = done.index;
        buffer.bytesused = done.bytes;
        buffer.sequence = done.sequence;
        buffer.timestamp = {done.time / 1000000, done.time % 1000000};
    } else if (queued) {
        buffer.flags |= V4L2_BUF_FLAG_QUEUED;
    }
    buffer.field = V4L2_FIELD_NONE;
    buffer.memory = V4L2_MEMORY_MMAP;
    buffer.length = m_stride;
    buffer.m.offset = buffer.index * m_stride;
    return 0;
}

int Camera::extension(Message& message)
{
    uvc_xu_control_query query;
    std::memcpy(&query, message.argument, sizeof query);
    unsigned char* data = message.argument + message.size;
    if (query.unit != 3) return ENOENT;
    std::vector<unsigned char>& value = m_controls[{query.unit, query.selector}];
    if (query.query == UVC_SET_CUR) {
        value.assign(data, data + message.extra);
        return 0;
    }
    if (query.query == UVC_GET_LEN || query.query == UVC_GET_INFO) {
        if (message.extra < (query.query == UVC_GET_LEN ? 2 : 1)) return ENOBUFS;
        const std::size_t answer = query.query == UVC_GET_INFO ? 3 : value.empty() ? 64 : value.size();
        data[0] = answer & 0xff;
        if (query.query == UVC_GET_LEN) data[1] = answer >> 8;
        return 0;
    }
    std::memset(data, 0, message.extra);
    if (query.query == UVC_GET_CUR)
        std::copy_n(value.begin(), std::min<std::size_t>(value.size(), message.extra), data);
    return 0;
}

void Camera::stop()
{
    m_streaming = false;
    m_queued.clear();
    m_done.clear();
}

void Camera::unmap()
{
    if (m_memory) munmap(m_memory, m_stride * m_count);
    m_memory = nullptr;
    m_count = 0;
}

void Camera::run()
{
    std::unique_lock lock(m_lock);
    while (!m_gone) {
        if (!m_streaming || m_frozen) {
            m_changed.wait(lock);
            continue;
        }
        const std::int64_t due =
            m_start + (m_sequence + 1) * 1000000ll * m_rate.denominator / m_rate.numerator;
        const std::int64_t wait = due - now();
        if (wait > 0) {
            m_changed.wait_for(lock, std::chrono::microseconds(wait));
            continue;
        }
        // If this thread ran late, the client had no chance yet to requeue its buffer.
        const std::int64_t grace = 500000ll * m_rate.denominator / m_rate.numerator;
        m_changed.wait_for(lock, std::chrono::microseconds(grace),
                           [this] { return !m_queued.empty() || !m_streaming || m_frozen || m_gone; });
        if (m_streaming && !m_frozen && !m_gone) capture();
    }
}

// A frame without a free buffer is dropped, as in a real camera; its number is skipped.
void Camera::capture()
{
    const unsigned number = m_sequence++;
    if (m_queued.empty()) {
        ++m_dropped;
        return;
    }
    const unsigned index = m_queued.front();
    m_queued.pop_front();
    const std::size_t bytes = m_scene.write(number, m_memory + index * m_stride);
    const std::int64_t time = m_start + number * 1000000ll * m_rate.denominator / m_rate.numerator;
    const std::int64_t midExposure = time + 500000ll * m_rate.denominator / m_rate.numerator;
    if (m_description.flash && midExposure % 1000000 < 200000) m_scene.whiten(m_memory + index * m_stride);
    m_done.push_back({index, number, bytes, time});
    send(m_clients[m_owner], "", 1, MSG_DONTWAIT | MSG_NOSIGNAL);
}

} // namespace fakecam
