// DiracBridge: a Dirac engine with its preset archive. Presets may change while another thread processes: the
// new engine is built first and swapped in between two blocks. A failed change leaves the old state. All
// functions return 0 on success; unprocessed audio is left unchanged.
#pragma once
#include "platform/api.h"
#include <filesystem>
#include <memory>
#include <mutex>
#include <string>

namespace DiracBridge {

class VC_API DiracBridge {
public:
    DiracBridge(int blockFrames, unsigned channels, unsigned sampleRate, const char* config); // no engine yet
    /// Throws std::runtime_error when the archive cannot be opened.
    DiracBridge(const wchar_t* darPath, int blockFrames, unsigned channels, unsigned sampleRate,
                const char* config);
    ~DiracBridge();

    /// Loads another archive. A name without a folder is looked up in the program folder.
    int loadDarInSystem32AndInit(const wchar_t* fileName, const char* config);
    int reconfigureAndLaunch(const char* config); // another preset of the same archive
    const char* showConfiguration() const;        // the current preset

    // Accepts only blocks of `blockFrames` frames, one array per channel.
    int process(int frames, short* output, short* input, int = 0);
    int process(int frames, float* output, float* input, int = 0);
    int process(int frames, short** output, short** input);
    int process(int frames, float** output, float** input);

private:
    struct Engine;
    int open(const std::filesystem::path& path, const char* config);
    int launch(std::shared_ptr<const std::string> archive, const char* config);

    const int blockFrames_;
    const unsigned channels_, sampleRate_;
    std::string config_; // of the first engine
    std::unique_ptr<Engine> engine_;
    mutable std::mutex engineMutex_; // guards `engine_`; held for a block, never while one is built
};

} // namespace DiracBridge
