#include "dsp/compressor/compressor.h"
#include "dsp/common/samples.h"

using namespace vc::dsp;

CCompressorAudioLib::CCompressorAudioLib(int sampleRate, int frameSize)
    : sampleRate_(sampleRate), frameSize_(std::max(frameSize, 0))
{
    SetCompressorAudioSetting(10, -18, 6, 60, 0);
}

void CCompressorAudioLib::prepare()
{
    for (Channel& channel : channels_) {
        channel.envelope = 0;
        for (Glide<>* setting : {&channel.threshold, &channel.slope, &channel.makeup}) setting->settle();
    }
}

bool CCompressorAudioLib::SetCompressorAudioSetting(int ratio, float threshold, int attack, int release,
                                                    float gain)
{
    const auto coefficient = [this](int ms) {
        return std::exp(-1000.0f / (float(std::max(ms, 1)) * sampleRate_));
    };
    attack_ = coefficient(attack);
    release_ = coefficient(release);
    for (Channel& channel : channels_) {
        channel.threshold.to(threshold);
        channel.slope.to(float(1 - 1.0 / std::max(ratio, 1)));
        channel.makeup.to(std::isfinite(gain) ? gainFromDb(gain) : 0);
    }
    return true;
}

void CCompressorAudioLib::process(std::span<float> samples, AUDIO_CHANNEL which)
{
    if (which != FIRST_CHANNEL && which != SECOND_CHANNEL) return;
    Channel& channel = channels_[which];
    float envelope = channel.envelope;
    for (float& sample : samples) {
        const float level = std::abs(sample);
        envelope = level + (envelope - level) * (level > envelope ? attack_ : release_);
        const float reduction = (channel.threshold.next() - dbFromGain(envelope)) * channel.slope.next();
        sample *= channel.makeup.next() * (reduction < 0 ? gainFromDb(reduction) : 1);
    }
    channel.envelope = envelope;
}

bool CCompressorAudioLib::CompressorAudioAudioProcessFloat(float* samples, AUDIO_CHANNEL channel)
{
    if (samples) process({samples, size_t(frameSize_)}, channel);
    return samples;
}

bool CCompressorAudioLib::CompressorAudioAudioProcess(short* samples, AUDIO_CHANNEL channel)
{
    if (samples)
        processShorts({samples, size_t(frameSize_)},
                      [&](std::span<float> floats) { process(floats, channel); });
    return samples;
}

bool CCompressorAudioLib::UpdateCompressorAudioFrameSize(int frameSize)
{
    if (frameSize > 0) frameSize_ = frameSize;
    return true;
}

CCompressorAudioLib* CreateCompressorAudio(int sampleRate, int frameSize)
{
    return new CCompressorAudioLib(sampleRate, frameSize);
}

void DisposeCompressorAudio(CCompressorAudioLib* handle)
{
    delete handle;
}

bool SetCompressorAudioSetting(CCompressorAudioLib* handle, int ratio, float threshold, int attack,
                               int release, float gain)
{
    return handle && handle->SetCompressorAudioSetting(ratio, threshold, attack, release, gain);
}

bool CompressorAudioAudioProcessFloat(CCompressorAudioLib* handle, float* samples, AUDIO_CHANNEL channel)
{
    return handle && handle->CompressorAudioAudioProcessFloat(samples, channel);
}

bool CompressorAudioAudioProcess(CCompressorAudioLib* handle, short* samples, AUDIO_CHANNEL channel)
{
    return handle && handle->CompressorAudioAudioProcess(samples, channel);
}

bool UpdateCompressorAudioFrameSize(CCompressorAudioLib* handle, int frameSize)
{
    return handle && handle->UpdateCompressorAudioFrameSize(frameSize);
}
