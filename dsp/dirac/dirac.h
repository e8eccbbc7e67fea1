// dirac: processes a voice or an instrument with a preset from an archive. This engine is built from the
// suite's own effects and can be replaced by an external library with the same four functions. Its archive is
// a text file (dsp/presets/preset.h). Every function returns 0 on success.
#pragma once
#include "platform/api.h"
#include <cstdint>

struct DiracSettings {
    uint32_t blockFrames; // per channel in each call of dirac_process
    const char* darData;  // the archive; valid while the engine lives, as is the name
    uint64_t darSize;
    const char* configuration; // the preset's name; empty: the first one
    int32_t channels;
    uint32_t sampleRate;
};

struct DiracEngine;

extern "C" {
VC_API int dirac_create(DiracEngine** engine, const DiracSettings* settings);
VC_API int dirac_set_parameter(DiracEngine* engine, int parameter, double value); // 6: output level in dB
/// Each argument is an array of channels; they may be the same.
VC_API int dirac_process(DiracEngine* engine, float** output, float** input);
VC_API void dirac_destroy(DiracEngine** engine);
}
