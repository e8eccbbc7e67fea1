// One shared-memory channel of Mirthwell: eight flags, the length of the record, and the record.
//
// Mirthwell creates the channels. open() also notices when it has died and started again; it is cheap and
// belongs before every use. All data is untrusted.
#pragma once
#include "platform/channel/channel.h"
#include <atomic>
#include <optional>

namespace vc::argateway {

enum class Flag { Posted, Taken, Present, Closed, Done, Failed, Heartbeat };

struct [[gnu::packed]] RecordHeader {
    char magic[4] = {'A', 'R', 'P', 'D'};
    std::uint8_t flags = 16;
    std::int32_t arguments[4] = {};
    std::uint32_t headerSize = 33; // where the body begins
    std::uint32_t bodyLength = 0;
    std::uint32_t type = 0; // or the command
};
static_assert(sizeof(RecordHeader) == 33);

struct Record {
    RecordHeader header;
    std::span<const std::byte> body; // in the mapping, where Mirthwell may still change it
};

class Mapping {
public:
    explicit Mapping(const char* name) : name_(name) {}

    bool open();
    bool isAlive() const { return channel_.hasOwner(); }
    bool has(Flag flag) const { return access(flag).load(std::memory_order_acquire); }
    bool take(Flag flag) const { return access(flag).exchange(0, std::memory_order_acq_rel); }
    void set(Flag flag, bool on) const { access(flag).store(on, std::memory_order_release); }

    std::optional<Record> read() const; // nothing if it does not fit
    // Writes the parts one after another. Returns false if they do not fit.
    bool write(std::initializer_list<std::span<const std::byte>> parts) const;

private:
    static constexpr std::size_t lengthOffset = 8, recordOffset = 12;

    std::atomic_ref<std::uint8_t> access(Flag flag) const
    {
        return std::atomic_ref(reinterpret_cast<std::uint8_t*>(channel_.bytes().data())[int(flag)]);
    }

    const char* const name_;
    Channel channel_;
};

} // namespace vc::argateway
