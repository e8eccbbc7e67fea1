#include "dsp/noiseremoval/rtxengine.h"
#include "platform/log/log.h"
#include <algorithm>
#include <cmath>
#include <cstdlib>

RtxEngine::RtxEngine(int sampleRate, std::span<const std::string> cards) : FrameEngine(sampleRate)
{
    findCard(cards);
    sdkFound_ = rtxCard_ && loadSdk();
    running_ = sdkFound_ && start(0) && start(1);
}

void RtxEngine::findCard(std::span<const std::string> cards)
{
    constexpr std::string_view family = AudioKit::cardFamily;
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
    const std::string folder = AudioKit::installedFolder().value_or("");
    if (folder.empty()) return false;
    kit_.emplace(folder, vc::nvidia::Library::Lifetime::process);
    if (!kit_->library().isLoaded()) VC_LOG(Warning, "%s", kit_->library().error().c_str());
    return kit_->canDenoise();
}

bool RtxEngine::start(size_t channel)
{
    AudioKit::Denoiser& denoiser = denoisers_[channel];
    denoiser.effect.reset();
    denoiser = kit_->startDenoiser(intensity_);
    if (!denoiser.effect)
        VC_LOG(Warning, "NVIDIA's noise removal does not start: %s gives %d", denoiser.failedStep,
               denoiser.status);
    return denoiser.effect != nullptr;
}

void RtxEngine::processFrame(Frame frame, size_t channel)
{
    float result[frameSize] = {};
    const float* in = frame.data();
    float* out = result;
    if (!running_ || kit_->run(denoisers_[channel].effect.get(), &in, &out, frameSize, 1) != 0) return;
    const bool broken = std::any_of(result, result + frameSize, [](float s) { return std::isnan(s); });
    std::ranges::transform(result, frame.begin(), [](float s) { return std::isnan(s) ? 0 : s; });
    if (!broken) return;
    VC_LOG(Warning, "NVIDIA's noise removal is started anew: channel %zu was not a number", channel);
    running_ = start(channel);
}

bool RtxEngine::setIntensity(float ratio)
{
    if (!kit_ || !kit_->setFloat || !(ratio >= 0 && ratio <= 1)) return false;
    if (ratio == intensity_) return true;
    intensity_ = ratio;
    return running_ && std::ranges::all_of(denoisers_, [&](const AudioKit::Denoiser& denoiser) {
               return kit_->setFloat(denoiser.effect.get(), "intensity_ratio", ratio) == 0;
           });
}
