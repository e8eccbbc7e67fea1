// Echolane: acoustic echo cancellation on blocks of 10 ms at 48000 Hz. The echo may trail the reference by up
// to half a second, but must not precede it. Convergence takes a second or two.
#pragma once
#include "platform/api.h"

class Echolane;

extern "C" {
/// Returns null for other block sizes and rates.
VC_API Echolane* CreateEcholane(int, int frames, int microphoneRate, int referenceRate);
/// Processes `microphone` in place. Channels 0 and 1 are independent and share one reference.
VC_API bool EcholaneProcessFloat(Echolane* handle, int, float* microphone, const float* reference,
                                 int channel);
VC_API void DisposeEcholane(int, Echolane* handle);
}
