// Echolane: takes out of a microphone what the loudspeakers play. Blocks of 10 ms at 48000 Hz; the echo may
// come up to half a second after the reference, and not before it. It takes a second or two to learn the
// room.
#pragma once
#include "platform/api.h"

class Echolane;

extern "C" {
/// Null for other blocks and rates.
VC_API Echolane* CreateEcholane(int, int frames, int microphoneRate, int referenceRate);
/// `microphone` is cleaned in place. Channels 0 and 1 are cleaned each for itself, against one reference.
VC_API bool EcholaneProcessFloat(Echolane* handle, int, float* microphone, const float* reference,
                                 int channel);
VC_API void DisposeEcholane(int, Echolane* handle);
}
