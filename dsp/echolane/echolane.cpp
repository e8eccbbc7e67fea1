#include "dsp/echolane/echolane.h"
#include <memory>

// Its options are told apart by the addresses of statics in its headers: they must be those of the library.
#pragma GCC visibility push(default)
#include <webrtc/modules/audio_processing/include/audio_processing.h>
#pragma GCC visibility pop

class Echolane {
public:
    static constexpr int rate = 48000, frames = rate / 100;

    bool process(float* microphone, const float* reference, size_t channel)
    {
        webrtc::AudioProcessing& canceller = *cancellers_[channel];
        const webrtc::StreamConfig mono(rate, 1);
        float unused[frames];
        float* const nowhere = unused;
        // It finds the delay out, but wants to be told one.
        return canceller.ProcessReverseStream(&reference, mono, mono, &nowhere) == 0 &&
               canceller.set_stream_delay_ms(0) == 0 &&
               canceller.ProcessStream(&microphone, mono, mono, &microphone) == 0;
    }

private:
    static std::unique_ptr<webrtc::AudioProcessing> create()
    {
        webrtc::Config config;
        // Without these two a wrong delay leaves nearly all of the echo.
        config.Set(new webrtc::DelayAgnostic(true));
        config.Set(new webrtc::ExtendedFilter(true));
        std::unique_ptr<webrtc::AudioProcessing> made(webrtc::AudioProcessing::Create(config));
        // More would take the speaker away while both speak.
        made->echo_cancellation()->set_suppression_level(webrtc::EchoCancellation::kLowSuppression);
        made->echo_cancellation()->Enable(true);
        return made;
    }
    std::unique_ptr<webrtc::AudioProcessing> cancellers_[2] = {create(), create()};
};

Echolane* CreateEcholane(int, int frames, int microphoneRate, int referenceRate)
{
    const bool fits =
        frames == Echolane::frames && microphoneRate == Echolane::rate && referenceRate == Echolane::rate;
    return fits ? new Echolane : nullptr;
}

bool EcholaneProcessFloat(Echolane* handle, int, float* microphone, const float* reference, int channel)
{
    return handle && (channel == 0 || channel == 1) &&
           handle->process(microphone, reference, size_t(channel));
}

void DisposeEcholane(int, Echolane* handle)
{
    delete handle;
}
