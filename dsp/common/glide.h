// A setting that changes while sound flows must not click: it glides to its new value, in a fixed number
// of steps, whatever the buffer sizes. Before the first step it jumps.
#pragma once

namespace vc::dsp {

constexpr int glideSamples = 960; // 20 ms at 48000 Hz

template <class T = float>
class Glide {
public:
    explicit Glide(T value = 0, int steps = glideSamples) : value_(value), target_(value), steps_(steps) {}

    void to(T target)
    {
        if (target == target_) return;
        target_ = target;
        left_ = flowing_ ? steps_ : 0;
        if (left_) {
            step_ = (target - value_) / steps_;
        } else {
            value_ = target;
        }
    }

    T next()
    {
        flowing_ = true;
        if (left_) value_ = --left_ ? value_ + step_ : target_;
        return value_;
    }

    T target() const { return target_; }
    bool gliding() const { return left_ > 0; }
    void settle() // a new stream: the next change jumps
    {
        value_ = target_;
        left_ = 0;
        flowing_ = false;
    }

private:
    T value_, target_, step_ = 0;
    int steps_, left_ = 0;
    bool flowing_ = false;
};

} // namespace vc::dsp
