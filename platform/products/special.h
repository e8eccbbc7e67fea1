// Products that one function of the application treats specially. Most have no row in the table of
// products.h, because the SDK cannot control them.
#pragma once
#include "platform/api.h"
#include <cstdint>
#include <string>
#include <string_view>

namespace vc::products {

enum class Special {
    autoNoiseSuppression, // microphones and cameras whose noise suppression may be switched on for the user
    voicePresets,
    diracScenarios,
    hidMicrophone,      // the UQ195, with its pickup pattern and clipping shield
    framesItself,       // the camera whose own framing excludes the electronic zoom
    hasFixedFocusMode,  // focuses once on request; that mode is switched in a register of its chip
    resetsWhiteBalance, // takes a manual white balance only after it was automatic
};

struct UsbId {
    std::uint32_t vendor = 0, product = 0;
};

VC_API bool is(Special what, UsbId id);
// By the ids that a device path or product key holds, in any letter case.
VC_API bool is(Special what, std::string_view path);
// The first product of that kind.
VC_API UsbId usbIdOf(Special what);

// Product::key() of one function of a multi-function box; empty if the table has none.
VC_API std::string keyOf(int model, std::string_view part);

} // namespace vc::products
