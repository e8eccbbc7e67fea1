// The byte exchange with a device: a UVC extension unit, a HID interface or a driver's private channel.
//
//     const auto unit = vc::link::openExtensionUnit("/dev/video0", guid);
//     vc::link::Bytes value(unit->size(11));
//     unit->read(11, {}, value);
//
// A link does not serialise its users; hold the device's Lock (lock.h) over each sequence of exchanges. After
// the device is unplugged, every exchange fails.
#pragma once
#include "platform/api.h"
#include <array>
#include <chrono>
#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <vector>

namespace vc::link {

using Bytes = std::vector<std::uint8_t>;
using View = std::span<const std::uint8_t>;
using Buffer = std::span<std::uint8_t>;

inline std::uint32_t littleEndian(View bytes, std::size_t at, std::size_t count)
{
    std::uint32_t value = 0;
    while (count--) value = value << 8 | bytes[at + count];
    return value;
}

inline Bytes toLittleEndian(std::uint32_t value, std::size_t count = 4)
{
    Bytes bytes;
    for (; count--; value >>= 8) bytes.push_back(static_cast<std::uint8_t>(value));
    return bytes;
}

// What `code` addresses depends on the kind of link. Every result is a count of bytes, or a negative errno.
class Link {
public:
    virtual ~Link() = default;
    virtual int size(unsigned code) = 0;
    virtual int read(unsigned code, View question, Buffer answer) = 0;
    virtual int write(unsigned code, View data) = 0;
    // After a failed exchange: whether the device is gone, so that trying again is pointless.
    virtual bool isUnplugged() const = 0;
};

// The code is a control selector, served by the first unit with this GUID that knows it. Returns null when
// the node cannot be opened or has no such unit.
VC_API std::unique_ptr<Link> openExtensionUnit(const std::string& node,
                                               const std::array<std::uint8_t, 16>& guid);

// The codes of a HID link. Byte 0 of every report, also of one about to be read, is the report id.
enum HidReport : unsigned { FeatureReport, InputReport, OutputReport };

struct HidAddress {
    int vendor = 0, product = 0;
    std::vector<int> usagePages; // empty accepts any
    // The sysfs folder of the USB device that the interface belongs with. Of several boxes of one kind, this
    // selects the interface that is nearest to it on the bus.
    std::string beside;
    bool sameDevice = false; // accept only an interface of that very USB device
    std::string unique;      // if set, accept only the USB device that devices::Hardware names so
};

struct HidInterface {
    std::unique_ptr<Link> link; // null when nothing matches or it cannot be opened
    std::string unique;         // identifies its USB device
    bool denied = false;        // it exists, but this user may not open it: see packages/70-vireocast.rules
};
VC_API HidInterface openHid(const HidAddress& address);

// The private channels of a capture driver (request.h). Returns null when the driver does not offer it.
enum class Channel : std::uint32_t { Properties = 1, Chip = 2 };
VC_API std::unique_ptr<Link> openChannel(const std::string& node, Channel channel);

// The pauses that devices need between exchanges. The default is the steady clock.
class Clock {
public:
    virtual ~Clock() = default;
    virtual std::chrono::milliseconds now() = 0;
    virtual void wait(std::chrono::milliseconds time) = 0;
};
VC_API Clock& clock();
VC_API void setClock(Clock* replacement); // not owned; null restores the default
inline void wait(int milliseconds)
{
    clock().wait(std::chrono::milliseconds(milliseconds));
}

} // namespace vc::link
