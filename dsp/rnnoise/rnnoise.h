// RnNoise: takes the noise out of speech with a small trained network, in frames of 10 ms at 48000 Hz. What
// comes out is one frame old. Each channel has its own memory of what it has heard.
#pragma once
#include <memory>
#include <span>

class RnNoise {
public:
    static constexpr size_t frameSize = 480;
    using Frame = std::span<float, frameSize>;

    explicit RnNoise(size_t channels);
    ~RnNoise();
    void process(Frame samples, size_t channel);

private:
    struct Machine;
    std::unique_ptr<Machine> machine_;
};
