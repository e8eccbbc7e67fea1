// The C interface of the two noise gates. Every call passes the type that the handle was created with.
#pragma once
#include "dsp/gatewick/gate.h"

enum NoiseGateType { GATE = 0, GATE_WITH_VOICE_DETECTION = 1, EXPANDER = 2 };
struct NoiseGate;

extern "C" {
/// Null for an expander of more than one channel.
VC_API NoiseGate* CreateNoiseGate(int type, int sampleRate, int channels);
VC_API void DisposeNoiseGate(NoiseGate* handle);
VC_API NoiseGateLib::NG_ERROR_CODE SetAudioInfo(int type, NoiseGate* handle, int sampleRate, int channels);
VC_API NoiseGateLib::NG_ERROR_CODE
SetNoisetGateFilterData(int type, NoiseGate* handle, const NoiseGateLib::NoiseGateFilterSetting* setting);
VC_API NoiseGateLib::NG_ERROR_CODE SetVADMode(int type, NoiseGate* handle, int mode);
VC_API NoiseGateLib::NG_ERROR_CODE UseNoiseGateFilter(int type, NoiseGate* handle, bool enable);
VC_API NoiseGateLib::NG_ERROR_CODE TransferAudioData(int type, NoiseGate* handle, float* samples, int frames);
VC_API NoiseGateLib::NG_ERROR_CODE TransferAudioDataShort(int type, NoiseGate* handle, short* samples,
                                                          int frames);
}
