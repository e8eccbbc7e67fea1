// The values of the noise suppression plug-in.
#pragma once
#include "plugins/frame/EffectValues.h"
#include "tools/RtxSupportProbe/RtxSupport.h"

namespace Noise {

enum Engine { Ai, Nvidia };

inline constexpr char Enable[] = "NoiseRemovalEnable";
inline constexpr char Echo[] = "EchoCancellationEnable";
inline constexpr char Type[] = "NoiseRemovalType";
inline constexpr char Level[] = "NvidiaSuppressLevel";

inline const EffectValue table[] = {
    {.key = Enable, .property = Enable, .initial = false, .preset = true},
    {.key = Echo, .property = Echo, .initial = false, .preset = false},
    {.key = Type, .property = Type, .initial = int(Ai), .preset = int(Ai), .unknown = int(Ai)},
    {Level, Level, 100, 0, 100, {.labelId = "LAB_NOISE_REDUCTION_LEVEL"}},
};

// The AI engine stands in while NVIDIA's is chosen but not known to be usable. The choice stays stored.
inline Engine engineInUse(const EffectValues& values, RtxSupport support)
{
    return support == RtxSupport::Usable ? Engine(values.integer(Type)) : Ai;
}

} // namespace Noise
