// RtxEngine: the denoiser of the NVIDIA Audio Effects SDK, loaded from NVAFX_SDK_DIR. Without an RTX card or
// the SDK, every call fails.
#pragma once
#include "dsp/noiseremoval/engine.h"
#include "platform/nvidia/audiokit.h"
#include <string>

class RtxEngine : public FrameEngine {
public:
    /// `cards`: the machine's graphics cards by name.
    RtxEngine(int sampleRate, std::span<const std::string> cards);

    int type() const override { return 3; }
    bool setIntensity(float ratio); // 0 to 1
    bool series20() const { return series20_; }
    bool rtxCard() const { return rtxCard_; }
    bool sdkFound() const { return sdkFound_; }
    bool running() const { return running_; }

protected:
    bool ready() const override { return running_; }
    void processFrame(Frame frame, size_t channel) override;

private:
    using AudioKit = vc::nvidia::AudioKit;

    void findCard(std::span<const std::string> cards);
    bool loadSdk();
    bool start(size_t channel);

    bool series20_ = false, rtxCard_ = false, sdkFound_ = false, running_ = false;
    std::optional<AudioKit> kit_;
    AudioKit::Denoiser denoisers_[2];
    float intensity_ = 1;
};
