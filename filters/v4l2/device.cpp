#include "device.h"
#include "filters/QorvSource/name.h"
#include "pixformat.h"
#include "platform/text/text.h"
#include <linux/version.h>
#include <poll.h>

namespace vc::virtualcamera {
namespace {

constexpr uint32_t captureType = V4L2_BUF_TYPE_VIDEO_CAPTURE;
// The only control: a button that stands in for a settings page.
constexpr uint32_t showApplicationControl = V4L2_CID_USER_BASE | 0xf000;

template <class T>
T& as(void* argument)
{
    return *static_cast<T*>(argument);
}

template <size_t Length>
void setText(uint8_t (&field)[Length], std::string_view text)
{
    text = text::truncated(text, Length - 1);
    std::memset(field, 0, Length);
    std::memcpy(field, text.data(), text.size());
}

std::optional<PixelFormat> pixelFormatOf(uint32_t fourcc)
{
    const auto found = std::ranges::find(v4l2PixelFormats, fourcc, &V4l2PixelFormat::fourcc);
    if (found == std::end(v4l2PixelFormats)) return {};
    return PixelFormat(found - v4l2PixelFormats);
}

int queryCapabilities(v4l2_capability& capability)
{
    constexpr uint32_t flags = V4L2_CAP_VIDEO_CAPTURE | V4L2_CAP_STREAMING | V4L2_CAP_EXT_PIX_FORMAT;
    capability = {
        .version = LINUX_VERSION_CODE, .capabilities = flags | V4L2_CAP_DEVICE_CAPS, .device_caps = flags};
    setText(capability.driver, "QorvSource");
    setText(capability.card, displayName());
    setText(capability.bus_info, "platform:vireocast");
    return 0;
}

int enumerateInputs(v4l2_input& input)
{
    if (input.index != 0) return EINVAL;
    input = {.type = V4L2_INPUT_TYPE_CAMERA};
    setText(input.name, "Capture");
    return 0;
}

int enumerateFormats(v4l2_fmtdesc& format)
{
    if (format.type != captureType || format.index >= std::size(v4l2PixelFormats)) return EINVAL;
    const V4l2PixelFormat& offered = v4l2PixelFormats[format.index];
    format = {.index = format.index, .type = captureType, .pixelformat = offered.fourcc};
    setText(format.description, offered.description);
    return 0;
}

int enumerateSizes(v4l2_frmsizeenum& size)
{
    const std::vector<Size> listed = listedSizes();
    if (!pixelFormatOf(size.pixel_format) || size.index >= listed.size()) return EINVAL;
    size = {size.index, size.pixel_format};
    size.type = V4L2_FRMSIZE_TYPE_DISCRETE;
    size.discrete = {uint32_t(listed[size.index].width), uint32_t(listed[size.index].height)};
    return 0;
}

int enumerateIntervals(v4l2_frmivalenum& interval)
{
    if (!pixelFormatOf(interval.pixel_format) || interval.index >= std::size(offeredIntervals) ||
        !std::ranges::count(offeredSizes, Size{int(interval.width), int(interval.height)}))
        return EINVAL;
    interval = {interval.index, interval.pixel_format, interval.width, interval.height};
    interval.type = V4L2_FRMIVAL_TYPE_DISCRETE;
    interval.discrete = {1, framesPerSecond(offeredIntervals[interval.index])};
    return 0;
}

int queryControl(v4l2_queryctrl& control)
{
    const uint32_t id = control.id & V4L2_CTRL_ID_MASK;
    if (control.id & V4L2_CTRL_FLAG_NEXT_CTRL ? id >= showApplicationControl : id != showApplicationControl)
        return EINVAL;
    control = {.id = showApplicationControl,
               .type = V4L2_CTRL_TYPE_BUTTON,
               .flags = V4L2_CTRL_FLAG_WRITE_ONLY | V4L2_CTRL_FLAG_EXECUTE_ON_WRITE};
    setText(control.name, "Show Vireocast");
    return 0;
}

int pressControl(uint32_t id)
{
    if (id != showApplicationControl) return EINVAL;
    return showApplication() ? 0 : EIO;
}

int pressControls(v4l2_ext_controls& list)
{
    for (list.error_idx = 0; list.error_idx < list.count; ++list.error_idx)
        if (const int error = pressControl(list.controls[list.error_idx].id)) return error;
    return 0;
}

} // namespace

int Device::control(int client, unsigned request, void* argument)
{
    if (!argument) return _IOC_SIZE(request) ? EFAULT : ENOTTY;
    switch (request) {
    case VIDIOC_QUERYCAP:
        return queryCapabilities(as<v4l2_capability>(argument));
    case VIDIOC_ENUMINPUT:
        return enumerateInputs(as<v4l2_input>(argument));
    case VIDIOC_G_INPUT:
        as<int>(argument) = 0;
        return 0;
    case VIDIOC_S_INPUT:
        return as<int>(argument) == 0 ? 0 : EINVAL;
    case VIDIOC_ENUM_FMT:
        return enumerateFormats(as<v4l2_fmtdesc>(argument));
    case VIDIOC_ENUM_FRAMESIZES:
        return enumerateSizes(as<v4l2_frmsizeenum>(argument));
    case VIDIOC_ENUM_FRAMEINTERVALS:
        return enumerateIntervals(as<v4l2_frmivalenum>(argument));
    case VIDIOC_QUERYCTRL:
        return queryControl(as<v4l2_queryctrl>(argument));
    case VIDIOC_G_CTRL:
        return as<v4l2_control>(argument).id == showApplicationControl ? EACCES : EINVAL;
    case VIDIOC_S_CTRL:
        return pressControl(as<v4l2_control>(argument).id);
    case VIDIOC_S_EXT_CTRLS:
        return pressControls(as<v4l2_ext_controls>(argument));
    case VIDIOC_QUERYBUF:
        return buffers_.query(as<v4l2_buffer>(argument));
    case VIDIOC_QBUF:
        return buffers_.enqueue(as<v4l2_buffer>(argument));
    case VIDIOC_DQBUF:
        return buffers_.dequeue(client, as<v4l2_buffer>(argument));
    case VIDIOC_STREAMOFF:
        if (as<uint32_t>(argument) != captureType) return EINVAL;
        stop(client);
        return 0;
    default:
        return configure(request, argument);
    }
}

int Device::configure(unsigned request, void* argument)
{
    const std::lock_guard lock(mutex_);
    switch (request) {
    case VIDIOC_G_FMT:
    case VIDIOC_TRY_FMT:
    case VIDIOC_S_FMT:
        return format(request, as<v4l2_format>(argument));
    case VIDIOC_G_PARM:
    case VIDIOC_S_PARM:
        return parameters(request, as<v4l2_streamparm>(argument));
    case VIDIOC_REQBUFS:
        return requestBuffers(as<v4l2_requestbuffers>(argument));
    case VIDIOC_STREAMON:
        return as<uint32_t>(argument) == captureType ? start() : EINVAL;
    default:
        return ENOTTY;
    }
}

int Device::format(unsigned request, v4l2_format& format)
{
    if (format.type != captureType) return EINVAL;
    Format used = format_;
    if (request != VIDIOC_G_FMT) {
        used.size = nearestSize(format.fmt.pix.width, format.fmt.pix.height);
        used.pixels = pixelFormatOf(format.fmt.pix.pixelformat).value_or(PixelFormat::Yuy2);
    }
    if (request == VIDIOC_S_FMT) {
        if (buffers_.count() > 0) return EBUSY;
        storeFormat(format_ = used);
    }
    format.fmt.pix = toV4l2(used);
    return 0;
}

int Device::parameters(unsigned request, v4l2_streamparm& parameters)
{
    if (parameters.type != captureType) return EINVAL;
    if (request == VIDIOC_S_PARM) {
        if (capture_) return EBUSY;
        const v4l2_fract time = parameters.parm.capture.timeperframe;
        format_.interval =
            offeredInterval(time.denominator ? int64_t(10'000'000) * time.numerator / time.denominator : 0);
        storeFormat(format_);
    }
    parameters.parm.capture = {.capability = V4L2_CAP_TIMEPERFRAME,
                               .timeperframe = {1, framesPerSecond(format_.interval)}};
    return 0;
}

int Device::requestBuffers(v4l2_requestbuffers& request)
{
    if (request.type != captureType || request.memory != V4L2_MEMORY_MMAP) return EINVAL;
    if (capture_) return EBUSY;
    // More buffers would only add delay for a client that falls behind.
    if (request.count > 0) request.count = std::clamp(request.count, 4u, 8u);
    request.capabilities = V4L2_BUF_CAP_SUPPORTS_MMAP | V4L2_BUF_CAP_SUPPORTS_ORPHANED_BUFS;
    return buffers_.allocate(format_, request.count);
}

int Device::start()
{
    if (buffers_.count() == 0) return EINVAL;
    if (capture_) return 0;
    buffers_.start();
    capture_.emplace(format_, [this](const texture::Picture& frame) { buffers_.fill(frame); });
    return 0;
}

void Device::stop(int client)
{
    const std::lock_guard lock(mutex_);
    capture_.reset();
    buffers_.stop(client);
}

bool Device::isClosed() const
{
    pollfd peer{.fd = notifier_.get()};
    return poll(&peer, 1, 0) > 0 && (peer.revents & POLLHUP);
}

} // namespace vc::virtualcamera
