// A setting that changes while sound flows must not click: it glides to its new value, in a fixed number
// of samples, whatever the buffer sizes. Before the first sample it jumps.
#pragma once

namespace vc::dsp {

class Glide {
public:
    explicit Glide(float value = 0, int samples = 960) : value_(value), target_(value), samples_(samples) {}

    void to(float target)
    {
        if (target == target_) return;
        target_ = target;
        left_ = flowing_ ? samples_ : 0;
        if (left_) {
            step_ = (target - value_) / samples_;
        } else {
            value_ = target;
        }
    }

    float next()
    {
        flowing_ = true;
        if (left_) value_ = --left_ ? value_ + step_ : target_;
        return value_;
    }

    float target() const { return target_; }
    bool gliding() const { return left_ > 0; }
    void settle() // the next change jumps again
    {
        value_ = target_;
        left_ = 0;
        flowing_ = false;
    }

private:
    float value_, target_, step_ = 0;
    int samples_, left_ = 0;
    bool flowing_ = false;
};

} // namespace vc::dsp
