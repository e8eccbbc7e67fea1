// Video or audio from one writer to any number of readers in other processes, such as clients of the virtual
// camera.
//
// Payloads rotate through a few slots. The writer never blocks: a slow reader skips, a dead one costs
// nothing, and without readers nothing is copied. On a format change the writer reopens the channel; readers
// then get Closed and reopen it too. Times are in units of 100 ns.
#pragma once
#include "platform/channel/channel.h"
#include <atomic>
#include <variant>
#include <vector>

namespace vc {

inline constexpr std::string_view defaultVideoChannel = "Local\\QVXVideoSink";
inline constexpr std::string_view defaultAudioChannel = "Local\\QVXAudioSink";

enum class SharedVideoFormat : uint32_t { Other, YUY2, BGRA, NV12 };

struct SharedMemoryVideoHeader {
    static constexpr uint32_t slots = 3; // one is shown, one is copied by readers, one is written

    uint32_t kind = 1;
    uint32_t writerId = 0; // the writer's process
    int32_t width = 0;
    int32_t height = 0;
    int64_t frameInterval = 0;
    SharedVideoFormat format = SharedVideoFormat::BGRA;
    uint32_t capacity = 0; // of one payload, in bytes
};

struct SharedMemoryAudioHeader {
    static constexpr uint32_t slots = 16; // readers need every block, so there are more slots

    uint32_t kind = 2;
    uint32_t writerId = 0;
    struct WaveFormat { // the format block of a WAVE file, extensible when the tag is 0xFFFE
        uint16_t tag = 1;
        uint16_t channels = 0;
        uint32_t sampleRate = 0;
        uint32_t bytesPerSecond = 0;
        uint16_t blockAlign = 0;
        uint16_t bitsPerSample = 0;
        uint16_t extraSize = 0;
        uint16_t validBitsPerSample = 0;
        uint32_t channelMask = 0;
        uint8_t subFormat[16] = {};
    } format;
    uint32_t capacity = 0;
};

static_assert(sizeof(SharedMemoryVideoHeader) == 32 && sizeof(SharedMemoryAudioHeader) == 52);

struct SharedMemoryPayload {
    uint64_t number = 0; // counts what the writer published; a gap is what this reader missed
    int64_t start = 0;
    int64_t stop = 0;
    std::vector<std::byte> bytes; // reused from one read to the next
};

class VC_API SharedMemoryWriter {
public:
    // `header` needs its format fields and the capacity. Returns false when another writer holds the name
    // (errno EBUSY) or memory is short.
    bool open(std::string_view name, SharedMemoryVideoHeader header)
    {
        return open(name, header, header.slots);
    }
    bool open(std::string_view name, SharedMemoryAudioHeader header)
    {
        return open(name, header, header.slots);
    }
    void close() { channel_.leave(); }
    bool isOpen() const { return bool(channel_); }

    // `fill` writes `length` bytes. Returns false when there is no reader or the length exceeds the capacity.
    bool publish(int64_t start, int64_t stop, size_t length, const std::function<void(std::byte*)>& fill);
    bool publish(int64_t start, int64_t stop, std::span<const std::byte> payload);

private:
    template <class Header>
    bool open(std::string_view name, Header& header, uint32_t slots);

    Channel channel_;
    uint32_t capacity_ = 0;
    uint32_t slots_ = 0;
};

class VC_API SharedMemoryReader {
public:
    enum class Result { Payload, Nothing, Closed };

    // Returns false while there is no writer; try again later.
    bool open(std::string_view name);
    void close() { channel_.leave(); }
    bool isOpen() const { return bool(channel_); }

    // The writer's format, or null when the stream is of the other kind.
    const SharedMemoryVideoHeader* video() const { return std::get_if<SharedMemoryVideoHeader>(&header_); }
    const SharedMemoryAudioHeader* audio() const { return std::get_if<SharedMemoryAudioHeader>(&header_); }

    // Reads the newest frame, or the next audio block, published since open() and not yet read. Returns
    // Closed when the writer is gone and everything was read.
    Result read(SharedMemoryPayload& into, std::chrono::milliseconds limit);

    // Reads the newest payload, even if it was read before or the writer is gone.
    bool last(SharedMemoryPayload& into) const;

private:
    bool copy(uint64_t number, SharedMemoryPayload& into) const;
    uint64_t newest() const;

    Channel channel_;
    std::variant<std::monostate, SharedMemoryVideoHeader, SharedMemoryAudioHeader> header_;
    uint32_t capacity_ = 0;
    uint32_t slots_ = 0;
    uint64_t seen_ = 0;
};

} // namespace vc
