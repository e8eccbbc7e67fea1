// Timbrewell: a voice changer driven by a configuration file. It is built from the suite's own effects and
// can be replaced by an external library with the same class. Its files are texts (dsp/presets/preset.h); the
// shipped ones are in voices/.
#pragma once
#include "platform/api.h"
#include <memory>
#include <string>

class VoicePreset;

struct AudioTrack {
    int channels, sampleRate, samples; // `samples` in each channel
    float** data;
};

class VC_API AudioEffect {
public:
    AudioEffect();
    ~AudioEffect();

    void setResourcePath(const char16_t* folder); // for relative file names; default voices/
    /// Returns false for an unusable file and keeps the previous voice.
    bool loadConfigFile(const char16_t* file);
    void process(AudioTrack* track); // in place; unchanged until a file is loaded
    int getLatency() const;          // in samples

private:
    static constexpr int sampleRate = 48000;
    std::string folder_;
    std::unique_ptr<VoicePreset> voice_;
};
