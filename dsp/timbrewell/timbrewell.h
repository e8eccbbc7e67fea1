// Timbrewell: gives a speaker another voice, which a configuration file describes. This is a library of our
// own, built from the suite's effects; it stands where an outside one can be linked that has this class. Its
// files are texts (dsp/presets/preset.h); those that come with the suite lie in voices/.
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

    void
    setResourcePath(const char16_t* folder); // where files without a folder are sought: at first in voices/
    /// False for a file that cannot be used; the voice then stays as it was.
    bool loadConfigFile(const char16_t* file);
    void process(AudioTrack* track); // in place; unchanged until a file is loaded
    int getLatency() const;          // in samples

private:
    static constexpr int sampleRate = 48000;
    std::string folder_;
    std::unique_ptr<VoicePreset> voice_;
};
