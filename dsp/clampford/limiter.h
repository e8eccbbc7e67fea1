// CLimiterLib: keeps interleaved audio below a ceiling. There is no look-ahead: a peak is limited on its own
// sample, and the gain of all channels then recovers with the release time. Passes audio through until it is
// configured.
#pragma once
#include "dsp/common/glide.h"
#include "platform/api.h"
#include <span>

class VC_API CLimiterLib {
public:
    CLimiterLib(int sampleRate, int channels);

    void prepare(); // a new stream
    void process(std::span<float> samples);

    /// Accepts -60 to 0 dB and 1 to 1000 ms; otherwise returns false and changes nothing.
    bool set(int thresholdDb, int releaseMs);
    size_t channels() const { return channels_; }

private:
    int sampleRate_;
    size_t channels_;
    bool set_ = false;
    vc::dsp::Glide<> threshold_;
    float release_ = 0; // coefficient
    float envelope_ = 0;
};

extern "C" {
/// Calls may pass any number of frames, regardless of `blockFrames`. Returns null for zero channels.
VC_API CLimiterLib* CreateLimiter(int sampleRate, int channels, int blockFrames);
VC_API void DisposeLimtier(CLimiterLib* handle);
VC_API bool SetLimiterSetting(CLimiterLib* handle, int thresholdDb, int releaseMs);
VC_API bool LimiterAudioProcess(CLimiterLib* handle, short* samples, int frames);
VC_API bool LimiterAudioProcessFloat(CLimiterLib* handle, float* samples, int frames);
}
