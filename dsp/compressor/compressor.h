// A compressor with a hard knee: above `threshold` the level rises by 1/`ratio`. Each of two channels has
// its own envelope. New settings are reached within 50 ms.
#pragma once
#include "dsp/common/glide.h"
#include "platform/api.h"
#include <array>
#include <span>

enum AUDIO_CHANNEL { FIRST_CHANNEL = 0, SECOND_CHANNEL = 1 };

class VC_API CCompressorAudioLib {
public:
    /// `frameSize`: samples per call of the two functions that take a pointer.
    CCompressorAudioLib(int sampleRate, int frameSize);

    void prepare(); // for a new stream
    void process(std::span<float> samples, AUDIO_CHANNEL channel);

    /// Decibels and milliseconds.
    bool SetCompressorAudioSetting(int ratio, float threshold, int attack, int release, float gain);
    bool CompressorAudioAudioProcessFloat(float* samples, AUDIO_CHANNEL channel);
    bool CompressorAudioAudioProcess(short* samples, AUDIO_CHANNEL channel);
    bool UpdateCompressorAudioFrameSize(int frameSize); // keeps the size when it is not positive

private:
    struct Channel {
        float envelope = 0;
        vc::dsp::Glide<> threshold, slope, makeup;
    };
    int sampleRate_, frameSize_;
    float attack_ = 0, release_ = 0; // coefficients
    std::array<Channel, 2> channels_;
};

extern "C" {
VC_API CCompressorAudioLib* CreateCompressorAudio(int sampleRate, int frameSize);
VC_API void DisposeCompressorAudio(CCompressorAudioLib* handle);
VC_API bool SetCompressorAudioSetting(CCompressorAudioLib* handle, int ratio, float threshold, int attack,
                                      int release, float gain);
VC_API bool CompressorAudioAudioProcessFloat(CCompressorAudioLib* handle, float* samples,
                                             AUDIO_CHANNEL channel);
VC_API bool CompressorAudioAudioProcess(CCompressorAudioLib* handle, short* samples, AUDIO_CHANNEL channel);
VC_API bool UpdateCompressorAudioFrameSize(CCompressorAudioLib* handle, int frameSize);
}
