#include "buffers.h"
#include <fcntl.h>
#include <sys/mman.h>
#include <sys/socket.h>

namespace vc::virtualcamera {

int BufferQueue::allocate(const Format& format, unsigned count)
{
    // Files are opened and closed outside the lock, because those calls pass through the preloaded library.
    const size_t page = getpagesize(), spacing = (format.frameBytes() + page - 1) / page * page;
    Descriptor file;
    void* memory = nullptr;
    if (count > 0) {
        file = Descriptor(memfd_create("vireocast-camera", MFD_CLOEXEC));
        if (!file || ftruncate(file.get(), off_t(spacing * count)) != 0) return ENOMEM;
        memory = mmap(nullptr, spacing * count, PROT_READ | PROT_WRITE, MAP_SHARED, file.get(), 0);
        if (memory == MAP_FAILED) return ENOMEM;
    }
    const std::lock_guard lock(mutex_);
    if (memory_) munmap(memory_, spacing_ * buffers_.size());
    std::swap(file_, file);
    memory_ = static_cast<uint8_t*>(memory);
    format_ = format;
    spacing_ = spacing;
    buffers_.assign(count, {});
    empty_.clear();
    return 0;
}

unsigned BufferQueue::count() const
{
    const std::lock_guard lock(mutex_);
    return unsigned(buffers_.size());
}

int BufferQueue::file() const
{
    const std::lock_guard lock(mutex_);
    return file_.get();
}

bool BufferQueue::isValid(const v4l2_buffer& buffer) const
{
    return buffer.type == V4L2_BUF_TYPE_VIDEO_CAPTURE && buffer.index < buffers_.size();
}

void BufferQueue::describe(unsigned index, v4l2_buffer& buffer) const
{
    const Buffer& ours = buffers_[index];
    buffer = {.index = index,
              .type = V4L2_BUF_TYPE_VIDEO_CAPTURE,
              .bytesused = uint32_t(format_.frameBytes()),
              .flags = ours.state | V4L2_BUF_FLAG_TIMESTAMP_MONOTONIC,
              .field = V4L2_FIELD_NONE,
              .timestamp = ours.time,
              .sequence = ours.sequence,
              .memory = V4L2_MEMORY_MMAP,
              .m = {.offset = uint32_t(index * spacing_)},
              .length = uint32_t(format_.frameBytes())};
}

int BufferQueue::query(v4l2_buffer& buffer) const
{
    const std::lock_guard lock(mutex_);
    if (!isValid(buffer)) return EINVAL;
    describe(buffer.index, buffer);
    return 0;
}

int BufferQueue::enqueue(v4l2_buffer& buffer)
{
    const std::lock_guard lock(mutex_);
    if (!isValid(buffer) || buffer.memory != V4L2_MEMORY_MMAP || buffers_[buffer.index].state) return EINVAL;
    buffers_[buffer.index].state = V4L2_BUF_FLAG_QUEUED;
    empty_.push_back(buffer.index);
    describe(buffer.index, buffer);
    return 0;
}

int BufferQueue::dequeue(int client, v4l2_buffer& buffer)
{
    if (buffer.type != V4L2_BUF_TYPE_VIDEO_CAPTURE) return EINVAL;
    const bool blocking = !(fcntl(client, F_GETFL) & O_NONBLOCK);
    std::unique_lock lock(mutex_);
    if (blocking) changed_.wait(lock, [&] { return !streaming_ || !filled_.empty(); });
    if (!streaming_) return EINVAL;
    if (filled_.empty()) return EAGAIN;

    char token;
    recv(client, &token, 1, MSG_DONTWAIT);
    const unsigned index = filled_.front();
    filled_.pop_front();
    buffers_[index].state = 0;
    describe(index, buffer);
    return 0;
}

void BufferQueue::start()
{
    const std::lock_guard lock(mutex_);
    streaming_ = true;
    sequence_ = 0;
}

void BufferQueue::fill(const texture::Picture& frame)
{
    timespec now;
    clock_gettime(CLOCK_MONOTONIC, &now);
    std::unique_lock lock(mutex_);
    const uint32_t sequence = sequence_++;
    if (empty_.empty()) return;
    const unsigned index = empty_.front();
    empty_.pop_front();
    lock.unlock();

    convert(frame, format_, memory_ + index * spacing_);

    lock.lock();
    buffers_[index] = {V4L2_BUF_FLAG_DONE, sequence, {now.tv_sec, now.tv_nsec / 1000}};
    filled_.push_back(index);
    send(notifier_, "", 1, MSG_DONTWAIT | MSG_NOSIGNAL);
    changed_.notify_all();
}

void BufferQueue::stop(int client)
{
    const std::lock_guard lock(mutex_);
    char tokens[VIDEO_MAX_FRAME];
    if (client >= 0) recv(client, tokens, sizeof tokens, MSG_DONTWAIT);
    streaming_ = false;
    empty_.clear();
    filled_.clear();
    std::ranges::fill(buffers_, Buffer{});
    changed_.notify_all();
}

} // namespace vc::virtualcamera
