// NoiseRemoval: each handle holds one engine of one of three types. Audio is processed in place, in any
// number of samples; a failed call returns false and leaves it unchanged. Use a handle from one thread at a
// time.
//
// The frame size of CreateNoiseRemoval is not a limit. Multiples of 10 ms pass without delay; other sizes
// make the two frame-based engines delay the audio by 10 ms.
#pragma once
#include "platform/api.h"
#include <cstdint>

enum NOISE_SUPPRESSION_TYPE {
    NOISE_SUPPRESSION_RNNOISE = 2,
    NOISE_SUPPRESSION_NVIDIA = 3, // needs an RTX card and NVIDIA's SDK, see SupportRtxSdk
    NOISE_SUPPRESSION_DFN = 5,    // a LADSPA plug-in, see SetDfnPluginPath
};

class NoiseEngine;

extern "C" {
/// Returns null for an unknown type. The first two types always have two channels.
VC_API NoiseEngine* CreateNoiseRemoval(int type, int frameSize, int sampleRate, int channels);
VC_API void DisposeNoiseRemoval(int type, NoiseEngine* handle);

/// Processes one channel. A stereo plug-in only accepts both channels at once.
VC_API bool NoiseSuppressProcess(NoiseEngine* handle, int type, int16_t* samples, unsigned channel,
                                 int count);
VC_API bool NoiseSuppressProcessFloat(NoiseEngine* handle, int type, float* samples, unsigned channel,
                                      int count);
/// All channels.
VC_API bool NoiseSuppressProcess2dArray(NoiseEngine* handle, int type, int16_t** channels, int count);
VC_API bool NoiseSuppressProcessFloat2dArray(NoiseEngine* handle, int type, float** channels, int count);

/// Loads the plug-in; until then nothing is processed. A handle can load only one plug-in.
VC_API bool SetDfnPluginPath(NoiseEngine* handle, const wchar_t* path);

/// The suppression strength, 0 to 1. NVIDIA's engine only.
VC_API bool SetNoiseSuppressIntensityRatio(NoiseEngine* handle, int type, float ratio);
VC_API bool SupportRtxSdk(NoiseEngine* handle);    // the SDK is installed
VC_API bool SupportRtxDevice(NoiseEngine* handle); // and runs on this machine
VC_API void IsNvidiaRtx20Card(NoiseEngine* handle, bool* series20, bool* rtx);

// Kept for old callers: they do nothing and return false.
VC_API bool SetDtlnModelPath(...);
VC_API bool SetNoiseSuppressLevel(...);
VC_API bool SetNoiseSuppressVolume(...);
}
