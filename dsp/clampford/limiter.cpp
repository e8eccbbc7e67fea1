#include "dsp/clampford/limiter.h"
#include "dsp/common/samples.h"

using namespace vc::dsp;

CLimiterLib::CLimiterLib(int sampleRate, int channels) : sampleRate_(sampleRate), channels_(size_t(channels))
{
}

void CLimiterLib::prepare()
{
    threshold_.settle();
    envelope_ = 0;
}

bool CLimiterLib::set(int thresholdDb, int releaseMs)
{
    if (thresholdDb < -60 || thresholdDb > 0 || releaseMs < 1 || releaseMs > 1000) return false;
    threshold_.to(float(thresholdDb));
    release_ = std::exp(-1000.0f / (float(releaseMs) * sampleRate_));
    set_ = true;
    return true;
}

void CLimiterLib::process(std::span<float> samples)
{
    if (!set_) return;
    for (; samples.size() >= channels_; samples = samples.subspan(channels_)) {
        const auto frame = samples.first(channels_);
        float peak = 0;
        for (const float sample : frame) peak = std::max(peak, std::abs(sample));
        envelope_ = std::max(peak, peak + (envelope_ - peak) * release_);
        const float reduction = threshold_.next() - dbFromGain(envelope_);
        if (reduction >= 0) continue;
        const float gain = gainFromDb(reduction);
        for (float& sample : frame) sample *= gain;
    }
}

CLimiterLib* CreateLimiter(int sampleRate, int channels, int blockFrames)
{
    return sampleRate > 0 && channels > 0 ? new CLimiterLib(sampleRate, channels) : nullptr;
}

void DisposeLimtier(CLimiterLib* handle)
{
    delete handle;
}

bool SetLimiterSetting(CLimiterLib* handle, int thresholdDb, int releaseMs)
{
    return handle && handle->set(thresholdDb, releaseMs);
}

bool LimiterAudioProcess(CLimiterLib* handle, short* samples, int frames)
{
    if (!handle || !samples) return false;
    processShorts({samples, size_t(std::max(frames, 0)) * handle->channels()},
                  [&](std::span<float> floats) { handle->process(floats); });
    return true;
}

bool LimiterAudioProcessFloat(CLimiterLib* handle, float* samples, int frames)
{
    if (!handle || !samples) return false;
    handle->process({samples, size_t(std::max(frames, 0)) * handle->channels()});
    return true;
}
