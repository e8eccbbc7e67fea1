// A machine with an NVIDIA card and stand-ins for the effects SDKs, for this process and those it starts.
//
//   const NvidiaMachine machine("NVIDIA GeForce RTX 4070");      both SDKs work
//   machine.dropExport("libNVAudioEffects.so");                  now the audio SDK does not
//
// Declare the test `WITH camera`, which lets it add files to /proc and /sys, and make it depend on
// `nvidia_stubs`.
#pragma once
#include "tests/harness/process.h"
#include <cstdlib>
#include <fstream>

namespace vc::harness {

class NvidiaMachine {
public:
    static constexpr const char* audioModel = "models/denoiser_48k.trtpkg";

    // An empty name is a machine without a card.
    explicit NvidiaMachine(const std::string& card)
    {
        if (!card.empty()) {
            put(m_root / "proc/driver/nvidia/gpus/0000:01:00.0/information",
                "Model: \t\t " + card + "\nIRQ: 16");
            put(m_root / "sys/module/nvidia/version", "535.54.03");
        }
        for (const char* file :
             {"libNVAudioEffects.so", "libNVVideoEffects.so", "libNVCVImage.so", "libNVRuntimeStub.so"})
            std::filesystem::copy_file(m_stubs / file, m_sdk / file);
        write(audioModel, "model");
        write("models/SuperRes.model", "model");
        for (const char* name : {"NVAFX_SDK_DIR", "NVVFX_SDK_DIR"}) setenv(name, sdk().c_str(), 1);
    }
    ~NvidiaMachine()
    {
        for (const char* name : {"NVAFX_SDK_DIR", "NVVFX_SDK_DIR", "NVVFX_MODEL_DIR"}) unsetenv(name);
        for (const char* folder : {"proc/driver", "sys/module/nvidia"})
            std::filesystem::remove_all(m_root / folder);
    }

    // The folder of both SDKs; the files below are relative to it.
    const std::filesystem::path& sdk() const { return m_sdk.path(); }
    void write(const std::string& file, const std::string& text) const { put(m_sdk / file, text); }
    void remove(const std::string& file) const { std::filesystem::remove_all(m_sdk / file); }
    // Replaces the audio library by one without NvAFX_GetU32, or the video library by one without NvVFX_Load.
    void dropExport(const std::string& library) const
    {
        remove(library);
        std::filesystem::copy_file(m_stubs / "incomplete" / library, m_sdk / library);
    }

private:
    // Replaces the file in one step, since another process may be reading it.
    static void put(const std::filesystem::path& file, const std::string& text)
    {
        std::filesystem::create_directories(file.parent_path());
        std::ofstream(file.string() + ".new") << text << '\n';
        std::filesystem::rename(file.string() + ".new", file);
    }

    const std::filesystem::path m_root = std::getenv("UMOCKDEV_DIR");
    const std::filesystem::path m_stubs = std::filesystem::path(std::getenv("VC_TESTS")) / "nvidia";
    Folder m_sdk;
};

} // namespace vc::harness
