// The common interface of the three noise suppressors.
#pragma once
#include "dsp/common/reframer.h"
#include <span>
#include <vector>

class NoiseEngine {
public:
    virtual ~NoiseEngine() = default;
    virtual int type() const = 0;
    virtual size_t channels() const = 0;

    /// Processes spans of equal length in place, starting at channel `first`. On false they are unchanged.
    virtual bool process(std::span<const std::span<float>> sound, size_t first) = 0;
};

/// Base for engines that process two independent channels in 10 ms frames at 48000 Hz. It reframes and
/// resamples any input for them.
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

/// Linear interpolation. A round trip from 48000 Hz through a lower rate only loses treble.
std::vector<float> stretched(std::span<const float> samples, size_t count);
