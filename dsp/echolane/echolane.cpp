#include "dsp/echolane/echolane.h"
#include "dsp/common/glide.h"
#include <algorithm>
#include <array>
#include <cmath>
#include <memory>
#include <utility>

// The library identifies its options by the addresses of statics in its headers, so those must be exported.
#pragma GCC visibility push(default)
#if __has_include(<webrtc/modules/audio_processing/include/audio_processing.h>)
#include <webrtc/modules/audio_processing/include/audio_processing.h>
#define VC_WEBRTC_0 // Debian 12
#else
#include <modules/audio_processing/include/audio_processing.h>
#endif
#pragma GCC visibility pop

#ifdef VC_WEBRTC_0
using Processing = std::unique_ptr<webrtc::AudioProcessing>;
constexpr size_t latency = 383; // of the library, in samples

static Processing createProcessing()
{
    webrtc::Config config;
    // Without these two a wrong delay leaves nearly all of the echo.
    config.Set(new webrtc::DelayAgnostic(true));
    config.Set(new webrtc::ExtendedFilter(true));
    Processing processing(webrtc::AudioProcessing::Create(config));
    // Stronger suppression would remove the near speaker during double talk.
    processing->echo_cancellation()->set_suppression_level(webrtc::EchoCancellation::kLowSuppression);
    processing->echo_cancellation()->Enable(true);
    return processing;
}
#else
using Processing = rtc::scoped_refptr<webrtc::AudioProcessing>;
constexpr size_t latency = 430;

static Processing createProcessing()
{
    Processing processing(webrtc::AudioProcessingBuilder().Create());
    webrtc::AudioProcessing::Config config;
    config.echo_canceller.enabled = true;
    processing->ApplyConfig(config);
    return processing;
}
#endif

/// One channel. While the reference is silent, the audio passes unchanged.
class Canceller {
public:
    static constexpr int rate = 48000, frames = rate / 100;

    bool process(float* microphone, const float* reference)
    {
        const webrtc::StreamConfig mono(rate, 1);
        std::array<float, frames> unused, cleaned;
        float *const nowhere = unused.data(), *const out = cleaned.data();
        // The delay is estimated, but the API requires an initial value.
        if (webrtc_->ProcessReverseStream(&reference, mono, mono, &nowhere) != 0 ||
            webrtc_->set_stream_delay_ms(0) != 0 ||
            webrtc_->ProcessStream(&microphone, mono, mono, &out) != 0)
            return false;
        const bool plays =
            std::any_of(reference, reference + frames, [](float s) { return std::abs(s) > 1e-4f; });
        quiet_ = plays ? 0 : quiet_ + 1;
        share_.to(quiet_ < 100 ? 1 : 0); // the last echo may come late
        for (int i = 0; i < frames; ++i) {
            const float before = std::exchange(late_[at_], microphone[i]);
            at_ = (at_ + 1) % late_.size();
            microphone[i] = std::lerp(before, cleaned[size_t(i)], share_.next());
        }
        return true;
    }

private:
    const Processing webrtc_ = createProcessing();
    std::array<float, latency> late_{}; // delayed to match the canceller's output
    size_t at_ = 0;
    int quiet_ = 100; // blocks since the reference was last active
    vc::dsp::Glide<> share_{0};
};

class Echolane {
public:
    std::array<Canceller, 2> channels;
};

Echolane* CreateEcholane(int, int frames, int microphoneRate, int referenceRate)
{
    const bool fits =
        frames == Canceller::frames && microphoneRate == Canceller::rate && referenceRate == Canceller::rate;
    return fits ? new Echolane : nullptr;
}

bool EcholaneProcessFloat(Echolane* handle, int, float* microphone, const float* reference, int channel)
{
    return handle && (channel == 0 || channel == 1) &&
           handle->channels[size_t(channel)].process(microphone, reference);
}

void DisposeEcholane(int, Echolane* handle)
{
    delete handle;
}
