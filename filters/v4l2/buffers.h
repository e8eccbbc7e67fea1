// The memory-mapped buffers of an open camera, and their queues. Any thread may call. Results are 0 or an
// errno value.
#pragma once
#include "filters/QorvSource/image.h"
#include "filters/descriptor.h"
#include <deque>
#include <linux/videodev2.h>

namespace vc::virtualcamera {

class BufferQueue {
public:
    // `notifier` is the peer of the client's socket, which holds one byte for each filled buffer.
    explicit BufferQueue(int notifier) : notifier_(notifier) {}
    ~BufferQueue() { (void)allocate({}, 0); }

    // Not while streaming. A count of 0 frees the buffers; the client's mappings stay valid.
    [[nodiscard]] int allocate(const Format& format, unsigned count);
    unsigned count() const;
    int file() const;

    int query(v4l2_buffer& buffer) const;
    int enqueue(v4l2_buffer& buffer);
    // Waits for a frame unless the client's descriptor is non-blocking.
    int dequeue(int client, v4l2_buffer& buffer);

    void start();
    // Drops the frame when the client has queued no buffer.
    void fill(const texture::Picture& frame);
    // Returns all buffers to the client and ends waits. fill() must not be running.
    void stop(int client);

private:
    struct Buffer {
        uint32_t state = 0; // V4L2_BUF_FLAG_QUEUED or V4L2_BUF_FLAG_DONE while it is ours
        uint32_t sequence = 0;
        timeval time{};
    };
    bool isValid(const v4l2_buffer& buffer) const;
    void describe(unsigned index, v4l2_buffer& buffer) const;

    const int notifier_;
    mutable std::mutex mutex_;
    std::condition_variable changed_;
    Format format_;
    Descriptor file_;
    uint8_t* memory_ = nullptr;
    size_t spacing_ = 0;
    std::vector<Buffer> buffers_;
    std::deque<unsigned> empty_, filled_;
    uint32_t sequence_ = 0;
    bool streaming_ = false;
};

} // namespace vc::virtualcamera
