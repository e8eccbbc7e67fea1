#include "dsp/voice/voiceeffect.h"
#include "dsp/common/samples.h"
#include "dsp/voice/echo.h"
#include "dsp/voice/pitch.h"
#include "dsp/voice/reverb.h"

namespace {

// The wet share of an effect while it fades in or out.
class Fade {
public:
    explicit Fade(int sampleRate) : step_(1.0f / float(sampleRate)) {}

    void turn(bool on)
    {
        if (on == on_) return;
        on_ = on;
        leaving_ = on ? 0 : share_;
        position_ = 0;
    }
    bool silent() const { return !on_ && leaving_ <= 0; }
    float next()
    {
        if (on_ && position_ >= 1) return share_ = 1;
        if (!on_) return share_ = leaving_ = std::max(leaving_ - 50 * step_, 0.0f);
        share_ = 1 / (1 + std::exp(10 - 20 * position_));
        position_ += step_;
        return share_;
    }

private:
    float step_, position_ = 0, share_ = 0, leaving_ = 0;
    bool on_ = false;
};

} // namespace

class QvxVoiceEffect::Voice {
public:
    explicit Voice(int sampleRate)
        : rate_(sampleRate), echo_(sampleRate), pitch_(sampleRate), reverb_(sampleRate)
    {
    }

    void prepare()
    {
        echoFade_ = pitchFade_ = reverbFade_ = Fade(rate_);
        echo_.prepare();
        reverb_.prepare();
        take(settings_);
    }

    void take(const Settings& settings)
    {
        settings_ = settings;
        // An effect that was fully off restarts with cleared state.
        if (settings.echo && echoFade_.silent()) echo_.prepare();
        if (settings.pitch && pitchFade_.silent()) pitch_.prepare(settings.semitones);
        if (settings.reverb && reverbFade_.silent()) reverb_.prepare();
        echoFade_.turn(settings.echo);
        pitchFade_.turn(settings.pitch);
        reverbFade_.turn(settings.reverb);

        echo_.setDelay(settings.delay);
        echo_.intensity = settings.intensity;
        echo_.feedback = settings.feedback;
        reverb_.roomSize.to(settings.roomSize);
        reverb_.damp.to(settings.damp);
        reverb_.wet.to(settings.wet);
        reverb_.dry.to(settings.dry);
    }

    void process(std::span<float> samples)
    {
        if (!echoFade_.silent())
            for (float& sample : samples) mix(sample, echo_.process(sample), echoFade_);
        if (!pitchFade_.silent()) {
            shifted_.assign(samples.begin(), samples.end());
            pitch_.process(shifted_, settings_.semitones);
            for (size_t i = 0; i < samples.size(); ++i) mix(samples[i], shifted_[i], pitchFade_);
        }
        if (!reverbFade_.silent())
            for (float& sample : samples) mix(sample, reverb_.process(sample), reverbFade_);
    }

private:
    static void mix(float& sample, float processed, Fade& fade)
    {
        sample += fade.next() * (processed - sample);
    }

    int rate_;
    Settings settings_;
    VoiceEcho echo_;
    VoicePitch pitch_;
    VoiceReverb reverb_;
    Fade echoFade_{rate_}, pitchFade_{rate_}, reverbFade_{rate_};
    std::vector<float> shifted_;
};

QvxVoiceEffect::QvxVoiceEffect(unsigned short sampleRate, int channels) : sampleRate_(sampleRate)
{
    for (int i = 0; i < channels; ++i) channels_.push_back(std::make_unique<Voice>(sampleRate));
}

QvxVoiceEffect::~QvxVoiceEffect() = default;

void QvxVoiceEffect::prepare()
{
    for (auto& channel : channels_) channel->prepare();
}

void QvxVoiceEffect::process(std::span<float> samples, int channel)
{
    if (channel < 0 || channel >= getChannels()) return;
    Voice& voice = *channels_[size_t(channel)];
    // If a setter holds the lock, its change applies one block later.
    if (std::unique_lock lock(mutex_, std::try_to_lock); lock) voice.take(settings_);
    voice.process(samples);
}

void QvxVoiceEffect::process(float* samples, long frames, int channel)
{
    process({samples, size_t(std::max(frames, 0L))}, channel);
}

void QvxVoiceEffect::process(short* samples, long frames, int channel)
{
    vc::dsp::processShorts({samples, size_t(std::max(frames, 0L))},
                           [&](std::span<float> floats) { process(floats, channel); });
}

QvxVoiceEffect::Settings QvxVoiceEffect::settings() const
{
    std::lock_guard lock(mutex_);
    return settings_;
}

template <class T>
void QvxVoiceEffect::set(T Settings::*setting, T value, T min, T max)
{
    if (!(value >= min && value <= max)) return;
    std::lock_guard lock(mutex_);
    settings_.*setting = value;
}

void QvxVoiceEffect::setEchoEnable(bool on)
{
    set(&Settings::echo, on, false, true);
}
void QvxVoiceEffect::setDelay(int ms)
{
    set(&Settings::delay, ms, 1, 1000);
}
void QvxVoiceEffect::setIntensity(float level)
{
    set(&Settings::intensity, level, 0.0f, 1.0f);
}
void QvxVoiceEffect::setFeedback(float level)
{
    set(&Settings::feedback, level, 0.0f, 1.0f);
}
void QvxVoiceEffect::setPitchEnable(bool on)
{
    set(&Settings::pitch, on, false, true);
}
void QvxVoiceEffect::setPitchSemiTones(int tones)
{
    set(&Settings::semitones, tones, -12, 12);
}
void QvxVoiceEffect::setReverbEnable(bool on)
{
    set(&Settings::reverb, on, false, true);
}
void QvxVoiceEffect::setRoomSize(float size)
{
    set(&Settings::roomSize, size, 0.1f, 1.0f);
}
void QvxVoiceEffect::setDamp(float damp)
{
    set(&Settings::damp, damp, 0.1f, 1.0f);
}
void QvxVoiceEffect::setWet(float level)
{
    set(&Settings::wet, level, 0.1f, 1.0f);
}
void QvxVoiceEffect::setDry(float level)
{
    set(&Settings::dry, level, 0.1f, 1.0f);
}

int QvxVoiceEffect::getLatency() const
{
    return getPitchEnable() ? VoicePitch::lag : 0;
}
