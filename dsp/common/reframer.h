// Adapts a frame-based effect to any number of samples. Whole frames pass without delay; the first call with
// another count delays the audio by one frame from then on.
#pragma once
#include <array>
#include <span>
#include <utility>

namespace vc::dsp {

template <size_t frameSize>
class Reframer {
public:
    /// `process` takes a span of frameSize floats.
    template <class Process>
    void process(std::span<float> samples, Process process)
    {
        if (!delayed_ && samples.size() % frameSize == 0) {
            for (size_t at = 0; at < samples.size(); at += frameSize)
                process(std::span<float, frameSize>(&samples[at], frameSize));
            return;
        }
        delayed_ = true;
        for (float& sample : samples) {
            std::swap(sample, frame_[filled_]);
            if (++filled_ < frameSize) continue;
            process(std::span<float, frameSize>(frame_));
            filled_ = 0;
        }
    }

private:
    std::array<float, frameSize> frame_{}; // input before `filled_`, pending output after it
    size_t filled_ = 0;
    bool delayed_ = false;
};

} // namespace vc::dsp
