// The background function for RTX cards takes at most 1080p at 30 frames per second. A camera that delivers
// more is opened again when the function is switched on, and when it is switched off again.
#pragma once
#include "Doldraven/Manager/Camera/CaptureRules.h"

struct EffectTarget;

namespace RtxBackground {

// `captured` is the camera's mode now and `configured` the one that is stored for it. `rateNear30` is the
// camera's rate that is nearest to 30 frames per second.
bool needsReopening(bool on, const CaptureMode& captured, const CaptureMode& configured, QSize rateNear30);
bool needsReopening(const EffectTarget& camera, bool on);

} // namespace RtxBackground
