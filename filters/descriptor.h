#pragma once
#include "platform/descriptor.h"

namespace vc::virtualcamera {
using vc::Descriptor;
} // namespace vc::virtualcamera
