// A stand-in for NVIDIA's library, which runs only on its cards. It attenuates by the intensity, and after a
// sample of 42 an effect outputs NaN for ever.
#include "platform/api.h"
#include <cmath>
#include <cstring>

struct Effect {
    unsigned rate = 0;
    float intensity = 0;
    bool model = false, loaded = false, broken = false;
};

extern "C" {
VC_API int liveEffects = 0;

VC_API int NvAFX_CreateEffect(const char* name, Effect** effect)
{
    if (strcmp(name, "denoiser") != 0) return 1;
    *effect = new Effect;
    ++liveEffects;
    return 0;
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
VC_API int NvAFX_SetFloat(Effect* effect, const char* name, float value)
{
    effect->intensity = value;
    return strcmp(name, "intensity_ratio") != 0;
}
VC_API int NvAFX_SetString(Effect* effect, const char* name, const char* value)
{
    effect->model = strcmp(name, "model_path") == 0 && strstr(value, "/models/denoiser_48k.trtpkg");
    return !effect->model;
}
VC_API int NvAFX_Load(Effect* effect)
{
    effect->loaded = effect->model && effect->rate == 48000;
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
