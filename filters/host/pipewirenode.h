// The camera as a PipeWire Video/Source node. It captures only while a consumer is linked and active;
// consumers that are linked at the same time share one format. Use it on the loop's thread.
#pragma once
#include "filters/QorvSource/capture.h"
#include <pipewire/pipewire.h>

namespace vc::virtualcamera {

class PipeWireNode {
public:
    // Returns null when PipeWire does not run.
    static std::unique_ptr<PipeWireNode> create(pw_loop* loop, const std::string& name);
    ~PipeWireNode();

    // Lists the sizes for the application's video as it is now. Call this from time to time.
    void updateSizes();
    bool isConnected() const;
    bool isCapturing() const { return capture_.has_value(); }
    const std::string& name() const { return name_; }

private:
    PipeWireNode(pw_loop* loop, std::string name) : loop_(loop), name_(std::move(name)) {}
    bool connect();
    void setFormat(const spa_pod* format);
    void updateCapture();
    void receive(const texture::Picture& frame, const Format& format);
    pw_buffer* takeBuffer();
    void process();

    struct Frame {
        std::vector<uint8_t> bytes;
        int64_t time = 0;
    };

    pw_loop* const loop_;
    const std::string name_;
    pw_stream* stream_ = nullptr;
    spa_source* frameEvent_ = nullptr;
    std::vector<Size> listed_;
    std::optional<Format> format_;
    bool streaming_ = false;
    uint64_t sequence_ = 0;
    std::map<pw_buffer*, uint64_t> buffers_; // with the sequence number of their last use

    Frame converting_; // the capture's thread only
    std::mutex mutex_;
    Frame ready_;
    bool isReady_ = false;
    std::optional<Capture> capture_;
};

} // namespace vc::virtualcamera
