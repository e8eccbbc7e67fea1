#include "platform/nvidia/audiokit.h"
#include "platform/sysinfo/environment.h"
#include <cstdlib>

namespace vc::nvidia {

std::optional<std::string> AudioKit::installedFolder()
{
    if (const char* const folder = std::getenv(folderVariable)) return folder;
    return sysinfo::machineVariable(folderVariable);
}

AudioKit::AudioKit(const std::filesystem::path& folder, Library::Lifetime lifetime)
    : library_(folder / libraryFile, lifetime), model_(folder / modelFile)
{
    library_.resolve(createEffect, "NvAFX_CreateEffect");
    library_.resolve(setU32, "NvAFX_SetU32");
    library_.resolve(getU32, "NvAFX_GetU32");
    library_.resolve(setString, "NvAFX_SetString");
    library_.resolve(setFloat, "NvAFX_SetFloat");
    library_.resolve(load, "NvAFX_Load");
    library_.resolve(run, "NvAFX_Run");
    library_.resolve(destroyEffect, "NvAFX_DestroyEffect");
}

AudioKit::Denoiser AudioKit::startDenoiser(float intensity) const
{
    const auto failure = [](const char* step, int status) {
        return Denoiser{{nullptr, nullptr}, step, status};
    };
    void* handle = nullptr;
    if (const int status = createEffect("denoiser", &handle)) return failure("NvAFX_CreateEffect", status);
    Effect effect(handle, destroyEffect);
    if (const int status = setU32(handle, "sample_rate", 48000)) return failure("sample_rate", status);
    if (setFloat) setFloat(handle, "intensity_ratio", intensity);
    if (const int status = setString(handle, "model_path", model_.c_str()))
        return failure("model_path", status);
    if (const int status = load(handle)) return failure("NvAFX_Load", status);
    return {std::move(effect)};
}

} // namespace vc::nvidia
