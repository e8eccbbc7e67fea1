#include "dsp/gatewick/gate.h"
#include <algorithm>
#include <cmath>
#include <limits>

using namespace NoiseGateLib;

NG_ERROR_CODE CNoiseGateLib::SetAudioInfo(int sampleRate, int channels)
{
    if (sampleRate <= 0) return NG_SAMPLE_RATE;
    if (channels != 1 && channels != 2) return NG_CHANNELS;
    sampleRate_ = sampleRate;
    nextChannels_ = channels;
    return NG_SUCCESS;
}

NG_ERROR_CODE CNoiseGateLib::SetNoisetGateFilterData(NoiseGateFilterSetting setting)
{
    if (setting.attackMs < 0 || setting.holdMs < 0 || setting.releaseMs < 0) return NG_NEGATIVE_TIME;
    setting_ = setting;
    prepare();
    return NG_SUCCESS;
}

void CNoiseGateLib::UseNoiseGateFilter(bool enable)
{
    enabled_ = enable;
    if (enable) prepare();
}

NG_ERROR_CODE CNoiseGateLib::TransferAudioData(float* samples, int frames)
{
    if (!samples) return NG_NULL_BUFFER;
    process({samples, size_t(std::max(frames, 0)) * channels_});
    return NG_SUCCESS;
}

NG_ERROR_CODE CNoiseGateLib::TransferAudioDataShort(short* samples, int frames)
{
    if (!samples) return NG_NULL_BUFFER;
    // The round trip through float is not lossless, so a disabled gate skips it.
    if (enabled_)
        vc::dsp::processShorts({samples, size_t(std::max(frames, 0)) * channels_},
                               [this](std::span<float> floats) { process(floats); });
    return NG_SUCCESS;
}

void CNoiseGateLib::prepare()
{
    const auto step = [this](int ms) { return 1000.0f / (float(std::max(ms, 1)) * sampleRate_); };
    attackStep_ = step(setting_.attackMs);
    releaseStep_ = step(setting_.releaseMs);
    samplePeriod_ = 1.0f / sampleRate_;
    channels_ = size_t(nextChannels_);
    open_ = false;
    gain_ = held_ = meanDb_ = 0;
}

void CNoiseGateLib::remember(int levelDb)
{
    const auto counts = [](int db) { return db >= -97 && db <= 0; };
    int& place = history_[remembered_ % history_.size()];
    if (remembered_ >= history_.size() && counts(place)) {
        sum_ -= place;
        --counted_;
    }
    place = levelDb;
    ++remembered_;
    if (counts(levelDb)) {
        sum_ += levelDb;
        ++counted_;
    }
    // Digital silence has no mean level; NaN makes every comparison false.
    meanDb_ = counted_ ? float(sum_) / counted_ : std::numeric_limits<float>::quiet_NaN();
}

void CNoiseGateLib::process(std::span<float> samples)
{
    if (!enabled_) return;
    const int openDb = setting_.openThresholdDb, closeDb = setting_.closeThresholdDb;
    const double closeBelow = openDb == closeDb ? 0.9 * openDb : closeDb;
    for (; samples.size() >= channels_; samples = samples.subspan(channels_)) {
        const auto frame = samples.first(channels_);
        float peak = 0;
        for (const float sample : frame) peak = std::max(peak, std::abs(sample));
        const int level = peak > 0 ? int(20 * std::log10(peak)) : std::numeric_limits<int>::min();

        if (level > openDb) open_ = true;
        if (open_ && closeBelow > meanDb_) {
            open_ = false;
            held_ = 0;
        }
        remember(level);

        if (open_) {
            gain_ = std::min(gain_ + attackStep_, 1.0f);
        } else if ((held_ += samplePeriod_) > float(setting_.holdMs) / 1000) {
            gain_ = std::max(gain_ - releaseStep_, 0.0f);
        }
        for (float& sample : frame) sample *= gain_;
    }
}
