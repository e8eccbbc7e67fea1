// The controls of super resolution, or the reason why it cannot be used.
#pragma once
#include "plugins/SuperResolutionVideo/SuperResolutionRules.h"
#include "plugins/frame/EffectValues.h"
#include <functional>

class EffectPanel;

namespace SuperResolution {

inline constexpr char OnOff[] = "SuperResOnOff", Level[] = "SuperResLevel";
inline const EffectValue table[] = {
    {OnOff, OnOff, false},
    {Level, Level, 4, 1, 4, {"LAB_RTX_QUALITY"}},
};

struct State {
    Support support;
    bool isUpscaled; // whether the source gains from it
};

// `state` is asked with every EffectPanel::showValues(). The page about a missing SDK has a button that makes
// `checker` look again; it is null unless NVIDIA's engine is used.
void fillPanel(EffectPanel& panel, RtxCapabilityChecker* checker, const std::function<State()>& state);

} // namespace SuperResolution
