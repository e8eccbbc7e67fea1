#include "dsp/noiseremoval/noiseremoval.h"
#include "dsp/common/samples.h"
#include "dsp/noiseremoval/ladspahost.h"
#include "dsp/noiseremoval/rtxengine.h"
#include "dsp/rnnoise/rnnoise.h"
#include "platform/log/log.h"
#include "platform/sysinfo/graphics.h"
#include "platform/text/text.h"
#include <algorithm>

class RnNoiseEngine : public FrameEngine {
public:
    using FrameEngine::FrameEngine;
    int type() const override { return NOISE_SUPPRESSION_RNNOISE; }

protected:
    void processFrame(Frame frame, size_t channel) override { rnnoise_.process(frame, channel); }

private:
    RnNoise rnnoise_{2};
};

NoiseEngine* CreateNoiseRemoval(int type, int, int sampleRate, int channels)
{
    if (sampleRate <= 0) return nullptr;
    switch (type) {
    case NOISE_SUPPRESSION_RNNOISE:
        return new RnNoiseEngine(sampleRate);
    case NOISE_SUPPRESSION_NVIDIA:
        return new RtxEngine(sampleRate, vc::sysinfo::graphicsCards());
    case NOISE_SUPPRESSION_DFN:
        return new LadspaHost(sampleRate, channels == 2 ? 2 : 1);
    }
    return nullptr;
}

void DisposeNoiseRemoval(int, NoiseEngine* handle)
{
    delete handle;
}

// ---- sound

using Channels = std::span<const std::span<float>>;

static bool process(NoiseEngine* handle, int type, Channels sound, size_t first)
{
    return handle && handle->type() == type && handle->process(sound, first);
}

/// Runs 16-bit audio through an engine; on failure the samples are unchanged.
static bool processShorts(NoiseEngine* handle, int type, std::span<int16_t* const> channels, size_t count,
                          size_t first)
{
    std::vector<std::vector<float>> converted;
    std::vector<std::span<float>> sound;
    for (int16_t* const samples : channels) {
        converted.emplace_back(count);
        std::transform(samples, samples + count, converted.back().begin(), vc::dsp::floatFromShort);
    }
    for (std::vector<float>& samples : converted) sound.emplace_back(samples);
    if (!process(handle, type, sound, first)) return false;
    for (size_t i = 0; i < channels.size(); ++i)
        std::ranges::transform(converted[i], channels[i], vc::dsp::shortFromFloat);
    return true;
}

bool NoiseSuppressProcess(NoiseEngine* handle, int type, int16_t* samples, unsigned channel, int count)
{
    return samples && count >= 0 && processShorts(handle, type, {&samples, 1}, size_t(count), channel);
}

bool NoiseSuppressProcess2dArray(NoiseEngine* handle, int type, int16_t** channels, int count)
{
    return handle && channels && count >= 0 &&
           processShorts(handle, type, {channels, handle->channels()}, size_t(count), 0);
}

bool NoiseSuppressProcessFloat(NoiseEngine* handle, int type, float* samples, unsigned channel, int count)
{
    const std::span sound(samples, size_t(std::max(count, 0)));
    return samples && process(handle, type, {&sound, 1}, channel);
}

bool NoiseSuppressProcessFloat2dArray(NoiseEngine* handle, int type, float** channels, int count)
{
    if (!handle || !channels || count < 0) return false;
    std::span<float> sound[2];
    for (size_t i = 0; i < handle->channels(); ++i) sound[i] = {channels[i], size_t(count)};
    return process(handle, type, {sound, handle->channels()}, 0);
}

// ---- settings of one engine each

bool SetDfnPluginPath(NoiseEngine* handle, const wchar_t* path)
{
    auto* const host = dynamic_cast<LadspaHost*>(handle);
    if (!host || !path) return false;
    const std::string file = vc::text::toUtf8(std::wstring_view(path));
    const LadspaHost::Status status = host->load(file);
    if (status != LadspaHost::success) VC_LOG(Warning, "%s is not loaded: %d", file.c_str(), status);
    return status == LadspaHost::success && host->setActive(true) == LadspaHost::success;
}

bool SetNoiseSuppressIntensityRatio(NoiseEngine* handle, int type, float ratio)
{
    auto* const rtx = dynamic_cast<RtxEngine*>(handle);
    return rtx && type == NOISE_SUPPRESSION_NVIDIA && rtx->setIntensity(ratio);
}

bool SupportRtxSdk(NoiseEngine* handle)
{
    const auto* const rtx = dynamic_cast<RtxEngine*>(handle);
    return rtx && rtx->sdkFound();
}

bool SupportRtxDevice(NoiseEngine* handle)
{
    const auto* const rtx = dynamic_cast<RtxEngine*>(handle);
    return rtx && rtx->running();
}

void IsNvidiaRtx20Card(NoiseEngine* handle, bool* series20, bool* rtxCard)
{
    const auto* const rtx = dynamic_cast<RtxEngine*>(handle);
    if (!rtx) return;
    *series20 = rtx->series20();
    *rtxCard = rtx->rtxCard();
}

bool SetDtlnModelPath(...)
{
    return false;
}
bool SetNoiseSuppressLevel(...)
{
    return false;
}
bool SetNoiseSuppressVolume(...)
{
    return false;
}
