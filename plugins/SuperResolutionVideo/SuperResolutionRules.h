// Where super resolution can be used.
#pragma once
#include "helpers/RtxCapabilityChecker/RtxCapabilityChecker.h"
#include <QSize>

namespace SuperResolution {

enum class Support { Usable, NoDevice, NoCard, NoSdk };

// NVIDIA's engine needs an RTX card of the 30 series or newer, and the Video Effects SDK.
inline Support supportOf(const RtxCapabilityChecker::DetailedResult& machine)
{
    const auto& card = machine.gpuInfo;
    if (!card.isValid() || !card.hasRtx || !card.isRtx30OrNewer()) return Support::NoCard;
    return machine.sdkInfo.hasVideoSdk() ? Support::Usable : Support::NoSdk;
}

// Only frames that are smaller than the canvas in both directions gain from it.
inline bool isUpscaled(QSize source, QSize canvas)
{
    return !source.isEmpty() && source.width() < canvas.width() && source.height() < canvas.height();
}

} // namespace SuperResolution
