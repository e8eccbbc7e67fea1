// dirac: treats a voice or an instrument by a preset of an archive. This is an engine of our own, built from
// the suite's effects; it stands where an outside one can be linked that has these four calls. Its archive is
// a text (dsp/presets/preset.h). Every call answers 0 for success.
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
/// An array of channels each; both may be the same.
VC_API int dirac_process(DiracEngine* engine, float** output, float** input);
VC_API void dirac_destroy(DiracEngine** engine);
}
