// The NVIDIA Audio Effects SDK, as the noise suppressor, its probe and the capability checker load it.
//
//   const AudioKit kit(*AudioKit::installedFolder());
//   if (kit.canDenoise())
//       if (const auto denoiser = kit.startDenoiser(1); denoiser.effect) kit.run(denoiser.effect.get(), …);
//
// An effect must not outlive its kit.
#pragma once
#include "platform/nvidia/library.h"
#include <optional>

namespace vc::nvidia {

class VC_API AudioKit {
public:
    static constexpr const char* folderVariable = "NVAFX_SDK_DIR";
    /// Part of the name of every card that the denoiser is used on.
    static constexpr std::string_view cardFamily = "NVIDIA GeForce RTX ";

    using Effect = std::unique_ptr<void, int (*)(void*)>;
    struct Denoiser {
        Effect effect{nullptr, nullptr}; // null after a failure
        const char* failedStep = "";
        int status = 0;
    };

    /// `folderVariable` from the environment of this process or else of the machine. It may be empty.
    static std::optional<std::string> installedFolder();
    /// The library of an installed kit. NVIDIA's guides for Linux and for Windows name different places.
    static std::filesystem::path libraryIn(const std::filesystem::path& folder);

    explicit AudioKit(const std::filesystem::path& folder, Library::Lifetime = Library::Lifetime::object);

    const Library& library() const { return library_; }
    /// Whether the entry points that startDenoiser() and `run` need are there. Old versions lack others.
    bool canDenoise() const { return createEffect && setU32 && setString && load && run && destroyEffect; }
    /// The model of the denoiser, or one for each kind of card. Never empty, but the file may be missing.
    const std::vector<std::filesystem::path>& models() const { return models_; }
    /// Creates and loads a denoiser for one channel at 48 kHz; `intensity` is 0 to 1.
    [[nodiscard]] Denoiser startDenoiser(float intensity) const;

    // The entry points; null where missing. Each returns 0 on success.
    int (*createEffect)(const char* selector, void** effect);
    int (*setU32)(void* effect, const char* name, unsigned value);
    int (*getU32)(void* effect, const char* name, unsigned* value);
    int (*setString)(void* effect, const char* name, const char* value);
    int (*setFloat)(void* effect, const char* name, float value);
    int (*load)(void* effect);
    int (*run)(void* effect, const float** in, float** out, unsigned samples, unsigned channels);
    int (*destroyEffect)(void* effect);

private:
    Denoiser startDenoiser(float intensity, const std::filesystem::path& model) const;

    Library library_;
    std::vector<std::filesystem::path> models_;
};

} // namespace vc::nvidia
