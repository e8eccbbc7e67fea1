// DiracBridge: a Dirac engine with its preset archive. Presets may change while another thread processes: the
// new engine is built beside the old one, which it replaces between two blocks. A change that fails leaves
// everything as it was. All answers are 0 for success; sound that is not processed stays as it is.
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

    /// Another archive; a name without a folder is sought in the program's own.
    int loadDarInSystem32AndInit(const wchar_t* fileName, const char* config);
    int reconfigureAndLaunch(const char* config); // another preset of the same archive
    const char* showConfiguration() const;        // the present preset

    // Blocks of `blockFrames` frames, no others. One array is one channel.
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
