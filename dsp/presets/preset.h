// VoicePreset: a chain of effects described by a text:
//
//     # a remark
//     [Podcast]
//     equalizer 100:80:3 400:300:-4 6000:4000:2            bands from low to high, centre:width:dB
//     compressor threshold=-24 ratio=4 attack=5 release=150 gain=6
//     deesser threshold=-20 range=-12 frequency=5000
//     pitch semitones=-4
//     reverb room=0.4 damp=0.5 wet=0.2 dry=0.9
//     vocoder tone=110                                     a synthesizer speaks instead
//     gain db=-3
//
// All numbers may be left out. Frequencies are in Hz, levels in dB, times in ms.
#pragma once
#include <functional>
#include <span>
#include <string_view>
#include <vector>

class VoicePreset {
public:
    /// Loads the preset `name`, or the first one if the name is empty. Throws std::runtime_error with the
    /// line number on a syntax error.
    VoicePreset(std::string_view text, std::string_view name, int sampleRate, size_t channels);
    void process(std::span<float> samples, size_t channel);
    int latency() const { return latency_; } // in samples

    using Effect = std::function<void(std::span<float>)>; // of one channel

private:
    std::vector<std::vector<Effect>> channels_;
    int latency_ = 0;
};
