// A stand-in for NVIDIA's video library. An effect loads if its parameters and images are set and its model
// folder holds a file "<effect>.model". It lacks the optional NvVFX_SetFloat.
#include "platform/api.h"
#include <filesystem>
#include <map>
#include <string>

namespace {

struct Effect {
    std::string name;
    std::filesystem::path models;
    std::map<std::string, float> numbers;
    std::map<std::string, unsigned> imageWidths;
};

} // namespace

extern "C" {
VC_API int liveEffects = 0;

VC_API int NvVFX_GetString(Effect*, const char* name, const char** text)
{
    *text = "Transfer\nSuperRes\nDenoising";
    return std::string(name) != "Info";
}
VC_API int NvVFX_CreateEffect(const char* name, Effect** effect)
{
    *effect = new Effect{name};
    ++liveEffects;
    return 0;
}
VC_API void NvVFX_DestroyEffect(Effect* effect)
{
    delete effect;
    --liveEffects;
}
VC_API int NvVFX_SetString(Effect* effect, const char* name, const char* value)
{
    effect->models = value;
    return std::string(name) != "ModelDir";
}
VC_API int NvVFX_SetU32(Effect* effect, const char* name, unsigned value)
{
    effect->numbers[name] = float(value);
    return 0;
}
VC_API int NvVFX_SetF32(Effect* effect, const char* name, float value)
{
    effect->numbers[name] = value;
    return 0;
}
VC_API int NvVFX_SetImage(Effect* effect, const char* name, const unsigned* width)
{
    effect->imageWidths[name] = *width;
    return 0;
}
VC_API int NvVFX_SetObject(Effect*, const char*, void*)
{
    return 0;
}
VC_API int NvVFX_Run(Effect*, int)
{
    return 0;
}
#ifndef INCOMPLETE
VC_API int NvVFX_Load(Effect* effect)
{
    const bool tuned =
        effect->name == "SuperRes" ? effect->numbers["Mode"] == 1 : effect->numbers["Strength"] == 0.3f;
    const bool sized = effect->imageWidths.empty() ||
                       (effect->imageWidths["SrcImage0"] == 640 && effect->imageWidths["DstImage0"] == 1280);
    return tuned && sized && exists(effect->models / (effect->name + ".model")) ? 0 : -13;
}
#endif
}
