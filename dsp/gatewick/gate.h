// CNoiseGateLib: opens when a frame exceeds one threshold and closes when the mean of the last 100 frames
// falls below the other, with linear ramps. Takes interleaved audio of one or two channels. It starts
// disabled and then passes audio through.
#pragma once
#include "dsp/common/samples.h"
#include "platform/api.h"
#include <array>
#include <span>

namespace NoiseGateLib {

enum NG_ERROR_CODE {
    NG_SUCCESS = 0,
    NG_FAILURE = 1,
    NG_NULL_HANDLE = 2,
    NG_NULL_BUFFER = 3,
    NG_SAMPLE_RATE = 4,
    NG_CHANNELS = 5,
    NG_NEGATIVE_TIME = 6,
    NG_NO_VOICE_DETECTION = 11,
    NG_NO_SUCH_PARAMETER = 12,
    NG_CLAMPED = 13,
    NG_NOT_SUPPORTED = 17
};

struct NoiseGateFilterSetting {
    int openThresholdDb = -20, closeThresholdDb = -40, attackMs = 10, holdMs = 200, releaseMs = 500;
    float expanderThresholdDb = 0, expanderRatio = 0, expanderAttackMs = 0, expanderReleaseMs = 0,
          expanderRangeDb = 0;
};

} // namespace NoiseGateLib

class VC_API CNoiseGateLib {
public:
    virtual ~CNoiseGateLib() = default;

    /// Takes effect with the next setting.
    virtual NoiseGateLib::NG_ERROR_CODE SetAudioInfo(int sampleRate, int channels);
    virtual NoiseGateLib::NG_ERROR_CODE TransferAudioData(float* samples, int frames);
    virtual NoiseGateLib::NG_ERROR_CODE TransferAudioDataShort(short* samples, int frames);
    virtual NoiseGateLib::NG_ERROR_CODE SetNoisetGateFilterData(NoiseGateLib::NoiseGateFilterSetting setting);
    virtual void UseNoiseGateFilter(bool enable);
    /// Voice-activity mode is not available.
    virtual NoiseGateLib::NG_ERROR_CODE UseVADFunction(bool) { return NoiseGateLib::NG_NO_VOICE_DETECTION; }
    virtual NoiseGateLib::NG_ERROR_CODE SetVADMode(int) { return NoiseGateLib::NG_NO_VOICE_DETECTION; }

    static short FloatToS16_C(float sample) { return vc::dsp::shortFromFloat(sample); }
    static float S16_CToFloat(short sample) { return vc::dsp::floatFromShort(sample); }

    void prepare(); // restarts closed, with the current settings
    void process(std::span<float> samples);
    size_t channels() const { return channels_; }

private:
    void remember(int levelDb);

    NoiseGateLib::NoiseGateFilterSetting setting_;
    int sampleRate_ = 48000, nextChannels_ = 2;
    size_t channels_ = 2;
    float attackStep_ = 0, releaseStep_ = 0, samplePeriod_ = 0;
    bool enabled_ = false;

    bool open_ = false;
    float gain_ = 0, held_ = 0, meanDb_ = 0;
    std::array<int, 100> history_{}; // levels of the last frames, in a ring
    size_t remembered_ = 0;
    int sum_ = 0, counted_ = 0; // of those between -97 and 0 dB
};
