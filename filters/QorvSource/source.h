// Reads the frames of a video channel at a client's size and rate. Use it from one thread at a time.
//
// The video always fills the width: one that is wider than the client's frame gets black bands, and a taller
// one loses its top and bottom. Of a faster video every nth frame is kept.
#pragma once
#include "image.h"
#include "platform/channel/stream.h"

namespace vc::virtualcamera {

class VC_API Source {
public:
    Source(std::string channel, const Format& format) : channel_(std::move(channel)), format_(format) {}

    // Returns true when a new frame is due. Waits briefly for one, also while there is no writer.
    bool poll();
    bool hasWriter() const { return reader_.isOpen(); }

    // The frame for which poll() last returned true; valid until the next call of either.
    texture::Picture frame();

private:
    bool open();
    texture::Picture decode();

    const std::string channel_;
    const Format format_;
    SharedMemoryReader reader_;
    uint64_t divisor_ = 1;
    std::optional<uint64_t> lastNumber_;
    SharedMemoryPayload incoming_, current_;
    SharedMemoryVideoHeader header_; // of current_
    Image decoded_, scaled_;
    texture::Mixer mixer_;
};

} // namespace vc::virtualcamera
