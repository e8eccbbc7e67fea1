// RnNoise: removes noise from speech with a small recurrent network, in 10 ms frames at 48000 Hz. The output
// is delayed by one frame. Each channel has its own state.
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
