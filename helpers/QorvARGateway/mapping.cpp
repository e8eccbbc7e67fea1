#include "helpers/QorvARGateway/mapping.h"
#include <cstring>

namespace vc::argateway {

bool Mapping::open()
{
    if (channel_.hasOwner()) return true;
    channel_ = Channel::join(name_);
    if (channel_.bytes().size() < recordOffset + sizeof(RecordHeader)) channel_.leave();
    return channel_.hasOwner();
}

std::optional<Record> Mapping::read() const
{
    const std::span<const std::byte> memory = channel_.bytes().subspan(recordOffset);
    Record record;
    std::memcpy(&record.header, memory.data(), sizeof record.header);
    const std::size_t begin = record.header.headerSize, length = record.header.bodyLength;
    if (std::memcmp(record.header.magic, RecordHeader().magic, sizeof record.header.magic) != 0 ||
        begin < sizeof record.header || begin > memory.size() || length > memory.size() - begin)
        return std::nullopt;
    record.body = memory.subspan(begin, length);
    return record;
}

bool Mapping::write(std::initializer_list<std::span<const std::byte>> parts) const
{
    const std::span<std::byte> memory = channel_.bytes();
    std::size_t end = recordOffset;
    for (const auto part : parts) {
        if (part.size() > memory.size() - end) return false;
        if (!part.empty()) std::memcpy(&memory[end], part.data(), part.size());
        end += part.size();
    }
    const auto length = std::uint32_t(end - recordOffset);
    std::memcpy(&memory[lengthOffset], &length, sizeof length);
    return true;
}

} // namespace vc::argateway
