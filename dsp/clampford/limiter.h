// CLimiterLib: keeps interleaved sound below a ceiling. A peak is caught on its own sample, there is no
// look-ahead; the gain then recovers with the release time, for all channels alike. Passes sound unchanged
// until it is set.
#pragma once
#include "dsp/common/glide.h"
#include "platform/api.h"
#include <span>

class VC_API CLimiterLib {
public:
    CLimiterLib(int sampleRate, int channels);

    void prepare(); // a new stream
    void process(std::span<float> samples);

    /// -60 to 0 dB and 1 to 1000 ms; false and no change for anything else.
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
/// `blockFrames` is no limit: every call may bring another number of frames. Null without a channel.
VC_API CLimiterLib* CreateLimiter(int sampleRate, int channels, int blockFrames);
VC_API void DisposeLimtier(CLimiterLib* handle);
VC_API bool SetLimiterSetting(CLimiterLib* handle, int thresholdDb, int releaseMs);
VC_API bool LimiterAudioProcess(CLimiterLib* handle, short* samples, int frames);
VC_API bool LimiterAudioProcessFloat(CLimiterLib* handle, float* samples, int frames);
}
