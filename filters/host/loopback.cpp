#include "loopback.h"
#include "filters/v4l2/pixformat.h"
#include "filters/virtualcamera.h"
#include "platform/files/files.h"
#include "platform/log/log.h"
#include <fcntl.h>
#include <sys/inotify.h>
#include <sys/ioctl.h>

namespace vc::virtualcamera {

namespace fs = std::filesystem;

std::unique_ptr<LoopbackWriter> LoopbackWriter::create(const std::string& name)
{
    std::error_code missing;
    for (const auto& entry : fs::directory_iterator("/sys/devices/virtual/video4linux", missing)) {
        const std::string label = files::firstLine(entry.path() / "name");
        if (label != cameraId && label != loopbackLabel(name)) continue;
        std::unique_ptr<LoopbackWriter> writer(new LoopbackWriter("/dev" / entry.path().filename()));
        if (writer->open()) return writer;
    }
    return nullptr;
}

bool LoopbackWriter::open()
{
    device_ = Descriptor(::open(node_.c_str(), O_RDWR | O_CLOEXEC));
    format_.pixels = PixelFormat::Yuy2;
    const v4l2_pix_format wanted = toV4l2(format_);
    v4l2_format format{.type = V4L2_BUF_TYPE_VIDEO_OUTPUT, .fmt = {.pix = wanted}};
    if (!device_ || ioctl(device_.get(), VIDIOC_S_FMT, &format) != 0 ||
        format.fmt.pix.width != wanted.width || format.fmt.pix.height != wanted.height ||
        format.fmt.pix.pixelformat != wanted.pixelformat)
        return false;
    v4l2_streamparm rate{.type = V4L2_BUF_TYPE_VIDEO_OUTPUT,
                         .parm = {.output = {.timeperframe = {1, framesPerSecond(format_.interval)}}}};
    ioctl(device_.get(), VIDIOC_S_PARM, &rate); // only informs the readers

    openings_ = Descriptor(inotify_init1(IN_NONBLOCK | IN_CLOEXEC));
    if (inotify_add_watch(openings_.get(), node_.c_str(), IN_OPEN | IN_CLOSE) < 0) return false;
    frame_.resize(format_.frameBytes());
    write(placeholder(format_.size).view()); // the device offers capture only after its first frame
    return !failed_;
}

void LoopbackWriter::write(const texture::Picture& frame)
{
    convert(frame, format_, frame_.data());
    if (::write(device_.get(), frame_.data(), frame_.size()) == ssize_t(frame_.size())) return;
    if (errno == EINTR || errno == EAGAIN) return;
    if (!failed_.exchange(true)) VC_LOG(Warning, "Cannot write to %s: %m", node_.c_str());
}

bool LoopbackWriter::update()
{
    // Searching all processes is slow, so do it only after the node was opened or closed. Programs that list
    // cameras open it for a moment; a reader is one that is found twice in a row.
    char events[4096];
    while (read(openings_.get(), events, sizeof events) > 0) pendingChecks_ = 2;
    if (pendingChecks_ > 0) {
        --pendingChecks_;
        const bool hasReader =
            std::ranges::any_of(process::holders(node_), [](int id) { return id != getpid(); });
        if (hasReader && !hadReader_) pendingChecks_ = 1;
        if (hasReader && hadReader_ && !capture_) {
            capture_.emplace(format_, [this](const texture::Picture& frame) { write(frame); });
        } else if (!hasReader && capture_) {
            capture_.reset();
            write(placeholder(format_.size).view()); // the next reader must not see this one's last frame
        }
        hadReader_ = hasReader;
    }
    return !failed_;
}

bool LoopbackWriter::isOutdated() const
{
    return !hadReader_ && !std::ranges::count(listedSizes(), format_.size);
}

} // namespace vc::virtualcamera
