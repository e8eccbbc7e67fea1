// The video effects that this system computes itself, without a graphics card or a vendor's engine.
#pragma once
#include "platform/api.h"

namespace vc::sysinfo {

enum class Engine { BackgroundRemoval, SuperResolution };

VC_API bool hasBuiltIn(Engine engine);

} // namespace vc::sysinfo
