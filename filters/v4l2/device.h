// One open file of the camera's V4L2 node. Unlike with a hardware camera, each has its own format and stream.
// Any thread may call.
#pragma once
#include "buffers.h"
#include "filters/QorvSource/capture.h"

namespace vc::virtualcamera {

class Device {
public:
    // `notifier` is the peer of the client's socket.
    explicit Device(Descriptor notifier) : notifier_(std::move(notifier)) {}

    // Runs an ioctl on the client's descriptor. Returns 0 or an errno value.
    int control(int client, unsigned request, void* argument);
    int bufferFile() const { return buffers_.file(); }

    bool isClosed() const; // the client has no descriptor left
    void stop(int client = -1);

private:
    int configure(unsigned request, void* argument);
    int format(unsigned request, v4l2_format& format);
    int parameters(unsigned request, v4l2_streamparm& parameters);
    int requestBuffers(v4l2_requestbuffers& request);
    int start();

    const Descriptor notifier_;
    BufferQueue buffers_{notifier_.get()};
    std::mutex mutex_; // guards what follows
    Format format_ = storedFormat();
    std::optional<Capture> capture_;
};

} // namespace vc::virtualcamera
