// The ioctl behind openChannel(). The property sets of the PCI cards and the capture chip's commands have no
// Linux interface, so this one is our own. Only the simulated devices implement it; kernel drivers return
// ENOTTY. A node receives nothing but Open, which carries no data, until it has returned the signature: a
// driver that accepts unknown requests would otherwise appear to carry out every command.
#pragma once
#include "platform/link/link.h"
#include <linux/ioctl.h>

namespace vc::link {

struct ChannelRequest {
    enum Verb : std::uint32_t { Open, Size, Read, Write };

    Channel channel;
    Verb verb;
    std::uint32_t code;
    std::uint32_t sent; // bytes of `data` for the driver
    std::uint32_t
        expected; // bytes that it returns in their place; it stores the result of Open and Size here
    std::uint8_t data[1024];
};

inline constexpr std::uint32_t channelSignature = 0x31585651; // "QVX1"
inline constexpr unsigned long channelIoctl = _IOWR('Q', 1, ChannelRequest);

} // namespace vc::link
