// A command for Mirthwell, put together in the order of its body:
//
//   Command(16).u8(id).be32(value)
#pragma once
#include "helpers/QorvARGateway/mapping.h"
#include "platform/text/text.h"
#include <cstring>
#include <type_traits>
#include <vector>

namespace vc::argateway {

// The numbers that Mirthwell reports in a status record, by their index there, and those that only we know.
enum Value {
    None = -1,
    VideoSource = 18,
    ArModel = 19,
    PoseSource = 20,
    PoseBody = 21,
    Vmc = 24,
    EyeLook = 29,
    EyeTarget = 30,
    EyeBrows = 33,
    PoseControl = 36,
    AvatarLoaded = 37,
    MotionLoaded = 38,
    SyncStatus = 39,
    SyncOn = 40,
    Position = 41,
    SyncBlocks = 44,
    SyncLast = 56,
    ReportedValues = 57,
    MotionRange = ReportedValues, // five of them
    ValueCount = MotionRange + 5
};

class Command {
public:
    explicit Command(std::uint32_t code) { header.type = code; }

    Command& arguments(int a = 0, int b = 0, int c = 0, int d = 0)
    {
        const int values[] = {a, b, c, d};
        std::memcpy(header.arguments, values, sizeof values);
        return *this;
    }
    Command& wide(std::int64_t value) { return arguments(int(value), int(value >> 32)); }
    Command& flag(bool on)
    {
        header.flags = on ? 17 : 16;
        return *this;
    }

    Command& copy(const void* data, std::size_t size)
    {
        const auto* const bytes = static_cast<const std::byte*>(data);
        body.insert(body.end(), bytes, bytes + size);
        return *this;
    }
    template <class T>
    Command& copy(const T& value)
    {
        static_assert(std::is_trivially_copyable_v<T> && !std::is_pointer_v<T>);
        return copy(&value, sizeof value);
    }
    Command& u8(int value) { return copy(std::uint8_t(value)); }
    Command& be32(std::uint32_t value) { return copy(__builtin_bswap32(value)); }
    template <class... Numbers>
    Command& le32(Numbers... values)
    {
        return (copy(std::int32_t(values)), ...);
    }
    // UTF-16 without a terminating zero.
    Command& utf16(std::wstring_view text) { return utf16(text::toUtf16(text)); }
    Command& utf16(std::string_view text) { return utf16(text::toUtf16(text)); }
    Command& utf16(const std::u16string& text) { return copy(text.data(), text.size() * sizeof(char16_t)); }

    Command& remember(int value, int number)
    {
        rememberedValue = Value(value);
        rememberedNumber = number;
        return *this;
    }
    // Sends it even before Mirthwell has announced itself.
    Command& unready()
    {
        needsReady = false;
        return *this;
    }

    RecordHeader header;
    std::vector<std::byte> body;
    std::span<const std::byte> frame; // follows the body, without being copied before
    Value rememberedValue = None;
    int rememberedNumber = 0;
    bool needsReady = true;
};

} // namespace vc::argateway
