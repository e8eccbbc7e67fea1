#include "dsp/noiseremoval/rtxengine.h"
#include "platform/log/log.h"
#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <dlfcn.h>

RtxEngine::RtxEngine(int sampleRate, std::span<const std::string> cards) : FrameEngine(sampleRate)
{
    findCard(cards);
    sdkFound_ = rtxCard_ && loadSdk();
    running_ = sdkFound_ && start(0) && start(1);
}

RtxEngine::~RtxEngine()
{
    stop(0);
    stop(1);
}

void RtxEngine::findCard(std::span<const std::string> cards)
{
    constexpr std::string_view family = "NVIDIA GeForce RTX ";
    for (const std::string& card : cards) {
        const size_t at = card.find(family);
        if (at == card.npos) continue;
        const int number = atoi(card.substr(at + family.size(), 4).c_str());
        rtxCard_ = true;
        series20_ = number > 2000 && number < 3000;
        return;
    }
}

bool RtxEngine::loadSdk()
{
    const char* const folder = getenv("NVAFX_SDK_DIR");
    if (!folder || !*folder) return false;
    model_ = std::string(folder) + "/models/denoiser_48k.trtpkg";
    void* const library = dlopen((std::string(folder) + "/libNVAudioEffects.so").c_str(),
                                 RTLD_NOW | RTLD_LOCAL | RTLD_NODELETE);
    if (!library) {
        VC_LOG(Warning, "%s", dlerror());
        return false;
    }
    bool complete = true;
    const auto find = [&](auto& call, const char* name, bool needed = true) {
        call = reinterpret_cast<std::remove_reference_t<decltype(call)>>(dlsym(library, name));
        complete &= call || !needed;
    };
    find(calls_.create, "NvAFX_CreateEffect");
    find(calls_.setNumber, "NvAFX_SetU32");
    find(calls_.setText, "NvAFX_SetString");
    find(calls_.setReal, "NvAFX_SetFloat", false);
    find(calls_.load, "NvAFX_Load");
    find(calls_.run, "NvAFX_Run");
    find(calls_.destroy, "NvAFX_DestroyEffect");
    dlclose(library); // drops the reference; the library stays mapped
    return complete;
}

bool RtxEngine::start(size_t channel)
{
    Effect& effect = effects_[channel];
    const char* step = "NvAFX_CreateEffect";
    int status = calls_.create("denoiser", &effect);
    const auto then = [&](const char* name, auto call) {
        if (status != 0) return;
        step = name;
        status = call();
    };
    then("sample_rate", [&] { return calls_.setNumber(effect, "sample_rate", 48000); });
    if (status == 0 && calls_.setReal) calls_.setReal(effect, "intensity_ratio", intensity_);
    then("model_path", [&] { return calls_.setText(effect, "model_path", model_.c_str()); });
    then("NvAFX_Load", [&] { return calls_.load(effect); });
    if (status != 0) VC_LOG(Warning, "NVIDIA's noise removal does not start: %s gives %d", step, status);
    return status == 0;
}

void RtxEngine::stop(size_t channel)
{
    if (effects_[channel]) calls_.destroy(effects_[channel]);
    effects_[channel] = nullptr;
}

void RtxEngine::processFrame(Frame frame, size_t channel)
{
    float result[frameSize] = {};
    const float* in = frame.data();
    float* out = result;
    if (!running_ || calls_.run(effects_[channel], &in, &out, frameSize, 1) != 0) return;
    const bool broken = std::any_of(result, result + frameSize, [](float s) { return std::isnan(s); });
    std::ranges::transform(result, frame.begin(), [](float s) { return std::isnan(s) ? 0 : s; });
    if (!broken) return;
    VC_LOG(Warning, "NVIDIA's noise removal is started anew: channel %zu was not a number", channel);
    stop(channel);
    running_ = start(channel);
}

bool RtxEngine::setIntensity(float ratio)
{
    if (!calls_.setReal || !(ratio >= 0 && ratio <= 1)) return false;
    if (ratio == intensity_) return true;
    intensity_ = ratio;
    return running_ && std::ranges::all_of(effects_, [&](Effect effect) {
               return calls_.setReal(effect, "intensity_ratio", ratio) == 0;
           });
}
