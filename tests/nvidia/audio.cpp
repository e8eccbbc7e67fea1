// A stand-in for NVIDIA's audio library, which runs only on its cards. It attenuates by the intensity, and
// after a sample of 42 an effect outputs NaN for ever. Loading an effect waits while the model file says
// "hang", and ends the process if it says "crash".
#include "platform/api.h"
#include <cmath>
#include <csignal>
#include <cstring>
#include <fstream>
#include <unistd.h>

extern "C" int nvidiaRuntimeStatus();

struct Effect {
    unsigned rate = 48000;
    float intensity = 0;
    std::string model;
    bool loaded = false, broken = false;
};

static std::string firstWord(const std::string& file)
{
    std::string word;
    std::ifstream(file) >> word;
    return word;
}

extern "C" {
VC_API int liveEffects = 0;

VC_API int NvAFX_CreateEffect(const char* name, Effect** effect)
{
    if (strcmp(name, "denoiser") != 0) return 1;
    *effect = new Effect;
    ++liveEffects;
    return nvidiaRuntimeStatus();
}
VC_API int NvAFX_DestroyEffect(Effect* effect)
{
    delete effect;
    --liveEffects;
    return 0;
}
VC_API int NvAFX_SetU32(Effect* effect, const char* name, unsigned value)
{
    effect->rate = value;
    return strcmp(name, "sample_rate") != 0;
}
#ifndef INCOMPLETE
VC_API int NvAFX_GetU32(Effect* effect, const char* name, unsigned* value)
{
    *value = effect->rate;
    return strcmp(name, "sample_rate") != 0;
}
#endif
VC_API int NvAFX_SetFloat(Effect* effect, const char* name, float value)
{
    effect->intensity = value;
    return strcmp(name, "intensity_ratio") != 0;
}
VC_API int NvAFX_SetString(Effect* effect, const char* name, const char* value)
{
    effect->model = value;
    return strcmp(name, "model_path") != 0;
}
VC_API int NvAFX_Load(Effect* effect)
{
    while (firstWord(effect->model) == "hang") usleep(10000);
    if (firstWord(effect->model) == "crash") raise(SIGKILL);
    effect->loaded = firstWord(effect->model) == "model" && effect->rate == 48000;
    return !effect->loaded;
}
VC_API int NvAFX_Run(Effect* effect, const float** in, float** out, unsigned samples, unsigned channels)
{
    if (!effect->loaded || samples != 480 || channels != 1) return 1;
    for (unsigned i = 0; i < samples; ++i) {
        effect->broken |= in[0][i] == 42;
        out[0][i] = effect->broken ? NAN : in[0][i] * (1 - effect->intensity);
    }
    return 0;
}
}
