// What the three noise suppressors have in common.
#pragma once
#include "dsp/common/reframer.h"
#include <span>
#include <vector>

class NoiseEngine {
public:
    virtual ~NoiseEngine() = default;
    virtual int type() const = 0;
    virtual size_t channels() const = 0;

    /// In place, spans of one length; the first belongs to the channel `first`. False: refused, unchanged.
    virtual bool process(std::span<const std::span<float>> sound, size_t first) = 0;
};

/// An engine that treats two channels, each for itself, in frames of 10 ms at 48000 Hz. Here it gets them out
/// of any number of samples at any rate.
class FrameEngine : public NoiseEngine {
public:
    static constexpr size_t frameSize = 480;
    using Frame = std::span<float, frameSize>;

    explicit FrameEngine(int sampleRate) : sampleRate_(sampleRate) {}
    size_t channels() const override { return 2; }
    bool process(std::span<const std::span<float>> sound, size_t first) override;

protected:
    virtual bool ready() const { return true; }
    virtual void processFrame(Frame frame, size_t channel) = 0;

private:
    int sampleRate_;
    vc::dsp::Reframer<frameSize> reframers_[2];
};

/// Linear interpolation. From 48000 Hz to a lower rate and back it loses treble, no more.
std::vector<float> stretched(std::span<const float> samples, size_t count);
