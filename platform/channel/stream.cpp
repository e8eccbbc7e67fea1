#include "platform/channel/stream.h"
#include <cerrno>
#include <cstring>
#include <unistd.h>

namespace vc {
namespace {

// Layout: the format header at 0, the ring at 64, the slots from 128.
struct Ring {
    std::atomic<uint64_t> newest; // number of the last complete payload; 0: none yet
    uint32_t slots;
};

struct alignas(64) Slot {
    std::atomic<uint64_t> number; // of the payload in it; 0 while one is written
    int64_t start;
    int64_t stop;
    uint64_t length;
};

constexpr size_t ringAt = 64, slotsAt = 128;

size_t slotSize(uint32_t capacity)
{
    return sizeof(Slot) + (size_t(capacity) + 63) / 64 * 64;
}

Ring& ring(const Channel& channel)
{
    return *reinterpret_cast<Ring*>(channel.bytes().data() + ringAt);
}

Slot& slot(const Channel& channel, uint64_t number, uint32_t slots, uint32_t capacity)
{
    return *reinterpret_cast<Slot*>(channel.bytes().data() + slotsAt + number % slots * slotSize(capacity));
}

std::byte* payload(Slot& slot)
{
    return reinterpret_cast<std::byte*>(&slot + 1);
}

} // namespace

template <class Header>
bool SharedMemoryWriter::open(std::string_view name, Header& header, uint32_t slots)
{
    close();
    channel_ = Channel::own(name, slotsAt + slots * slotSize(header.capacity));
    if (!channel_) return false;
    capacity_ = header.capacity;
    slots_ = slots;
    header.writerId = uint32_t(getpid());
    ring(channel_).slots = slots;
    // Write the kind last, so that an early reader sees no stream yet.
    std::byte* const to = channel_.bytes().data();
    std::memcpy(to + sizeof header.kind, reinterpret_cast<const std::byte*>(&header) + sizeof header.kind,
                sizeof header - sizeof header.kind);
    std::atomic_ref(*reinterpret_cast<uint32_t*>(to)).store(header.kind, std::memory_order_release);
    return true;
}

template bool SharedMemoryWriter::open(std::string_view, SharedMemoryVideoHeader&, uint32_t);
template bool SharedMemoryWriter::open(std::string_view, SharedMemoryAudioHeader&, uint32_t);

bool SharedMemoryWriter::publish(int64_t start, int64_t stop, size_t length,
                                 const std::function<void(std::byte*)>& fill)
{
    if (length > capacity_ || !channel_.hasOthers()) return false;
    Ring& all = ring(channel_);
    const uint64_t number = all.newest.load(std::memory_order_relaxed) + 1;
    Slot& into = slot(channel_, number, slots_, capacity_);
    into.number.store(0, std::memory_order_relaxed);
    std::atomic_thread_fence(
        std::memory_order_seq_cst); // large copies use non-temporal stores, which need a fence
    into.start = start;
    into.stop = stop;
    into.length = length;
    fill(payload(into));
    into.number.store(number, std::memory_order_release);
    all.newest.store(number, std::memory_order_release);
    channel_.signal();
    return true;
}

bool SharedMemoryWriter::publish(int64_t start, int64_t stop, std::span<const std::byte> bytes)
{
    return publish(start, stop, bytes.size(),
                   [bytes](std::byte* to) { std::memcpy(to, bytes.data(), bytes.size()); });
}

bool SharedMemoryReader::open(std::string_view name)
{
    close();
    header_ = {};
    Channel channel = Channel::join(name);
    const std::span<std::byte> bytes = channel.bytes();
    if (!channel.hasOwner() || bytes.size() < slotsAt) return false;

    const uint32_t kind =
        std::atomic_ref(*reinterpret_cast<uint32_t*>(bytes.data())).load(std::memory_order_acquire);
    const auto take = [&]<class Header>(Header header) {
        std::memcpy(&header, bytes.data(), sizeof header);
        header_ = header;
        capacity_ = header.capacity;
    };
    if (kind == SharedMemoryVideoHeader().kind)
        take(SharedMemoryVideoHeader());
    else if (kind == SharedMemoryAudioHeader().kind)
        take(SharedMemoryAudioHeader());
    else
        return false;

    // Only these validated copies are used from here on, whatever is written to the header later.
    slots_ = ring(channel).slots;
    if (slots_ == 0 || slots_ > (bytes.size() - slotsAt) / slotSize(capacity_)) {
        header_ = {};
        errno = EPROTO;
        return false;
    }
    channel_ = std::move(channel);
    seen_ = newest(); // what was published for earlier readers may be hours old
    return true;
}

uint64_t SharedMemoryReader::newest() const
{
    return ring(channel_).newest.load(std::memory_order_acquire);
}

// Returns false when the writer overwrote the slot meanwhile.
bool SharedMemoryReader::copy(uint64_t number, SharedMemoryPayload& into) const
{
    Slot& from = slot(channel_, number, slots_, capacity_);
    if (number == 0 || from.number.load(std::memory_order_acquire) != number) return false;
    const uint64_t length = static_cast<volatile uint64_t&>(from.length); // read once, then checked
    if (length > capacity_) return false;
    into.number = number;
    into.start = from.start;
    into.stop = from.stop;
    into.bytes.resize(length);
    std::memcpy(into.bytes.data(), payload(from), length);
    std::atomic_thread_fence(std::memory_order_acquire);
    return from.number.load(std::memory_order_relaxed) == number;
}

SharedMemoryReader::Result SharedMemoryReader::read(SharedMemoryPayload& into,
                                                    std::chrono::milliseconds limit)
{
    if (!channel_) return Result::Closed;
    const auto deadline = std::chrono::steady_clock::now() + limit;
    for (;;) {
        const bool lives =
            channel_.hasOwner(); // checked first, so that its last payloads are still delivered
        const uint32_t signals = channel_.signalCount();
        while (seen_ < newest()) {
            // The oldest slot is overwritten next, so audio that is that late is skipped.
            const uint64_t last = newest(), kept = last > slots_ - 1 ? last - (slots_ - 1) + 1 : 1;
            const uint64_t next = video() ? last : std::max(seen_ + 1, kept);
            const bool whole = copy(next, into);
            seen_ = next;
            if (whole) return Result::Payload;
        }
        if (!lives) return Result::Closed;
        const auto left =
            std::chrono::ceil<std::chrono::milliseconds>(deadline - std::chrono::steady_clock::now());
        if (left.count() <= 0) return Result::Nothing;
        channel_.wait(signals, left);
    }
}

bool SharedMemoryReader::last(SharedMemoryPayload& into) const
{
    for (int attempt = 0; channel_ && attempt < 10; ++attempt)
        if (copy(newest(), into)) return true;
    return false;
}

} // namespace vc
