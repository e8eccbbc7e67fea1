// Two ways for a source to cost nothing while its graph has no demand for every frame. Both deliver the
// current frame as soon as the demand rises or a frame is requested.
#pragma once
#include "qvxsdk/DataFlow/Demand.h"
#include <qvxsdk/QvxFrameRate.h>

namespace QVXSDK::DataFlow {

// For a live stream: holds frames back at the input of a "queue" or "proxysrc", keeping only the newest, so
// that the thread behind it sleeps. The gate works until the returned connection is destroyed.
[[nodiscard]] Connection gateFrames(GstElement* queue, const Demand& demand);

// For a still that a non-live element repeats: blocks the element's output between frames, and for as long as
// there is no demand. Frames leave without timestamps. Destroy the connection before stopping the element.
[[nodiscard]] Connection paceFrames(GstElement* element, QvxFrameRate rate, const Demand& demand);

} // namespace QVXSDK::DataFlow
