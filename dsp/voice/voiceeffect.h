// QvxVoiceEffect: echo, pitch and reverb, in this order, for each channel of a stream. An effect fades in
// within a second and out within 20 ms. Setters may be called from any thread and never block processing.
// Values outside their range are ignored.
#pragma once
#include "platform/api.h"
#include <memory>
#include <mutex>
#include <span>
#include <vector>

class VC_API QvxVoiceEffect {
public:
    QvxVoiceEffect(unsigned short sampleRate, int channels);
    ~QvxVoiceEffect();

    void prepare(); // a new stream; not concurrently with process()
    void process(std::span<float> samples, int channel);
    void process(float* samples, long frames, int channel);
    void process(short* samples, long frames, int channel);

    void setEchoEnable(bool on);
    void setDelay(int ms);             // 1 to 1000
    void setIntensity(float level);    // 0 to 1
    void setFeedback(float level);     // 0 to 1
    void setPitchEnable(bool on);      // delays the audio by 60 ms
    void setPitchSemiTones(int tones); // -12 to 12
    void setReverbEnable(bool on);
    void setRoomSize(float size); // these four 0.1 to 1
    void setDamp(float damp);
    void setWet(float level);
    void setDry(float level);

    int getLatency() const; // in samples, with the current settings
    int getChannels() const { return int(channels_.size()); }
    unsigned short getSampleRate() const { return sampleRate_; }
    bool getEchoEnable() const { return settings().echo; }
    int getDelay() const { return settings().delay; }
    float getIntensity() const { return settings().intensity; }
    float getFeedback() const { return settings().feedback; }
    bool getPitchEnable() const { return settings().pitch; }
    int getPitchSemiTones() const { return settings().semitones; }
    bool getReverbEnable() const { return settings().reverb; }
    float getRoomSize() const { return settings().roomSize; }
    float getDamp() const { return settings().damp; }
    float getWet() const { return settings().wet; }
    float getDry() const { return settings().dry; }

private:
    struct Settings {
        bool echo = false, pitch = false, reverb = false;
        int delay = 1, semitones = 0;
        float intensity = 0, feedback = 0, roomSize = 0.5f, damp = 0.2f, wet = 0.5f, dry = 0.5f;
    };
    class Voice; // one channel
    Settings settings() const;
    template <class T>
    void set(T Settings::*setting, T value, T min, T max);

    unsigned short sampleRate_;
    mutable std::mutex mutex_; // guards `settings_`; held only to copy it
    Settings settings_;
    std::vector<std::unique_ptr<Voice>> channels_;
};
