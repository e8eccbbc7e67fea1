#include "dsp/diracbridge/diracbridge.h"
#include "dsp/common/samples.h"
#include "dsp/dirac/dirac.h"
#include "platform/paths/paths.h"
#include "platform/text/text.h"
#include <fstream>
#include <iterator>
#include <stdexcept>
#include <vector>

namespace DiracBridge {

struct DiracBridge::Engine {
    ~Engine() { dirac_destroy(&handle); }
    std::shared_ptr<const std::string> archive; // the engine points to these two
    std::string config;
    DiracEngine* handle = nullptr;
};

DiracBridge::DiracBridge(int blockFrames, unsigned channels, unsigned sampleRate, const char* config)
    : blockFrames_(blockFrames), channels_(channels), sampleRate_(sampleRate), config_(config)
{
}

DiracBridge::DiracBridge(const wchar_t* darPath, int blockFrames, unsigned channels, unsigned sampleRate,
                         const char* config)
    : DiracBridge(blockFrames, channels, sampleRate, config)
{
    if (open(vc::text::toUtf8(std::wstring_view(darPath)), config) < 0)
        throw std::runtime_error("Can't open DAR file");
}

DiracBridge::~DiracBridge() = default;

int DiracBridge::loadDarInSystem32AndInit(const wchar_t* fileName, const char* config)
{
    return open(vc::paths::program() / vc::text::toUtf8(std::wstring_view(fileName)), config);
}

int DiracBridge::open(const std::filesystem::path& path, const char* config)
{
    std::ifstream file(path, std::ios::binary);
    // A directory can be opened but not read.
    if (!file || file.peek() == std::ifstream::traits_type::eof()) return -1;
    return launch(
        std::make_shared<std::string>(std::istreambuf_iterator<char>(file), std::istreambuf_iterator<char>()),
        config);
}

int DiracBridge::launch(std::shared_ptr<const std::string> archive, const char* config)
{
    auto next = std::make_unique<Engine>();
    next->archive = std::move(archive);
    next->config = config;
    const DiracSettings settings = {.blockFrames = unsigned(blockFrames_),
                                    .darData = next->archive->data(),
                                    .darSize = next->archive->size(),
                                    .configuration = next->config.c_str(),
                                    .channels = int(channels_),
                                    .sampleRate = sampleRate_};
    int result = dirac_create(&next->handle, &settings);
    if (result == 0) result = dirac_set_parameter(next->handle, 6, -1.0);
    if (result != 0) return result;
    std::lock_guard lock(engineMutex_);
    engine_.swap(next);
    return 0;
}

int DiracBridge::reconfigureAndLaunch(const char* config)
{
    std::shared_ptr<const std::string> archive;
    {
        std::lock_guard lock(engineMutex_);
        if (!engine_) return 1;
        if (engine_->config == config) return 0;
        archive = engine_->archive;
    }
    return launch(archive, config);
}

const char* DiracBridge::showConfiguration() const
{
    std::lock_guard lock(engineMutex_);
    return (engine_ ? engine_->config : config_).c_str();
}

int DiracBridge::process(int frames, float** output, float** input)
{
    std::lock_guard lock(engineMutex_);
    return engine_ && frames == blockFrames_ ? dirac_process(engine_->handle, output, input) : 1;
}

int DiracBridge::process(int frames, float* output, float* input, int)
{
    return channels_ == 1 ? process(frames, &output, &input) : 1;
}

int DiracBridge::process(int frames, short** output, short** input)
{
    if (frames != blockFrames_) return 1;
    std::vector<std::vector<float>> converted;
    std::vector<float*> blocks;
    for (unsigned i = 0; i < channels_; ++i) {
        converted.emplace_back(size_t(frames));
        std::transform(input[i], input[i] + frames, converted[i].begin(), vc::dsp::floatFromShort);
    }
    for (std::vector<float>& block : converted) blocks.push_back(block.data());
    if (const int result = process(frames, blocks.data(), blocks.data()); result != 0) return result;
    for (unsigned i = 0; i < channels_; ++i)
        std::transform(blocks[i], blocks[i] + frames, output[i], vc::dsp::shortFromFloat);
    return 0;
}

int DiracBridge::process(int frames, short* output, short* input, int)
{
    return channels_ == 1 ? process(frames, &output, &input) : 1;
}

} // namespace DiracBridge
