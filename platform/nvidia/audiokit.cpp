#include "platform/nvidia/audiokit.h"
#include "platform/sysinfo/environment.h"
#include <algorithm>
#include <cstdlib>

namespace vc::nvidia {

std::optional<std::string> AudioKit::installedFolder()
{
    if (const char* const folder = std::getenv(folderVariable)) return folder;
    return sysinfo::machineVariable(folderVariable);
}

static std::vector<std::filesystem::path> modelsIn(const std::filesystem::path& folder)
{
    constexpr char name[] = "denoiser_48k.trtpkg";
    constexpr int deepest = 5; // a wrong setting may name a folder with all files of the user
    using Walk = std::filesystem::recursive_directory_iterator;
    std::vector<std::filesystem::path> models;
    std::error_code error;
    for (Walk entry(folder, std::filesystem::directory_options::skip_permission_denied, error);
         !error && entry != Walk(); entry.increment(error)) {
        if (entry->path().filename() == name) models.push_back(entry->path());
        if (entry.depth() >= deepest) entry.disable_recursion_pending();
    }
    std::ranges::sort(models);
    if (models.empty()) models.push_back(folder / "models" / name);
    return models;
}

std::filesystem::path AudioKit::libraryIn(const std::filesystem::path& folder)
{
    const std::filesystem::path onLinux = folder / "lib/libnv_audiofx.so";
    std::error_code error;
    return std::filesystem::exists(onLinux, error) ? onLinux : folder / "libNVAudioEffects.so";
}

AudioKit::AudioKit(const std::filesystem::path& folder, Library::Lifetime lifetime)
    : library_(libraryIn(folder), lifetime), models_(modelsIn(folder))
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

// Only the card itself tells which model is for its kind.
AudioKit::Denoiser AudioKit::startDenoiser(float intensity) const
{
    Denoiser denoiser;
    for (const std::filesystem::path& model : models_)
        if (denoiser = startDenoiser(intensity, model); denoiser.effect) break;
    return denoiser;
}

AudioKit::Denoiser AudioKit::startDenoiser(float intensity, const std::filesystem::path& model) const
{
    const auto failure = [](const char* step, int status) {
        return Denoiser{{nullptr, nullptr}, step, status};
    };
    void* handle = nullptr;
    if (const int status = createEffect("denoiser", &handle)) return failure("NvAFX_CreateEffect", status);
    Effect effect(handle, destroyEffect);
    if (const int status = setU32(handle, "sample_rate", 48000)) return failure("sample_rate", status);
    if (setFloat) setFloat(handle, "intensity_ratio", intensity);
    if (const int status = setString(handle, "model_path", model.c_str()))
        return failure("model_path", status);
    if (const int status = load(handle)) return failure("NvAFX_Load", status);
    return {std::move(effect)};
}

} // namespace vc::nvidia
