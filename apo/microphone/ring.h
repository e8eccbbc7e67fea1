// Carries the program's audio to the virtual microphone's host process, in blocks of 10 ms.
//
//     qvxvirtualaudiosink -> Relaybrook -> RingWriter | RingReader -> qrnvirtualmicapo -> sound server
//
// The ring is lock-free, and the writer never waits. The reader owns the memory, so there is a ring only
// while the host runs. No size or position is taken from the shared header unchecked. Use each object from
// one thread at a time.
#pragma once
#include "platform/channel/channel.h"
#include <array>
#include <atomic>

namespace vc::microphone {

inline constexpr int sampleRate = 48000, channels = 2, blockFrames = 480;
using Block = std::array<std::int16_t, blockFrames * channels>; // interleaved

struct ApoAudioRingHeader {
    static constexpr int maxReaders = 5;

    std::atomic<std::uint32_t> writeCounter; // wraps around
    std::atomic<std::int32_t> writerId;      // the only writer that may write; 0 for none
    std::atomic<std::int32_t> consumerFlag;  // somebody records
    std::atomic<std::int32_t> readerActive[maxReaders];
    std::atomic<std::uint32_t> readerCounter[maxReaders];
    std::atomic<std::int32_t> slotCount, slotSize;
};
static_assert(sizeof(ApoAudioRingHeader) == 60);

struct Ring {
    // The mixer delivers up to 120 ms at once after a stall. A power of two, so that counters can wrap.
    static constexpr std::uint32_t slotCount = 16;

    ApoAudioRingHeader header;
    Block slots[slotCount];
};

VC_API std::string ringName(std::string_view device);
// Whether some program records, so that blocks are wanted.
VC_API bool hasConsumer(std::string_view device);

class VC_API RingWriter {
public:
    RingWriter(std::string_view device, std::int32_t id) : name_(ringName(device)), id_(id) {}
    ~RingWriter();

    // Joins the ring unless already joined, and displaces its current writer. Returns false while there is
    // no host.
    bool open();
    // Returns false when the block is dropped: nobody records, the ring is full, or a later writer has it.
    bool write(const Block& block);

private:
    const std::string name_;
    const std::int32_t id_;
    Channel channel_;
};

class VC_API RingReader {
public:
    explicit RingReader(std::string_view device) : channel_(Channel::own(ringName(device), sizeof(Ring))) {}
    explicit operator bool() const { return bool(channel_); } // false when the ring has a reader already

    // Writers drop their blocks until start() and after stop().
    void start();
    void stop();
    bool read(Block& block); // false when there is none
    int waitingFrames() const;

private:
    Channel channel_;
    std::uint32_t next_ = 0;
};

} // namespace vc::microphone
