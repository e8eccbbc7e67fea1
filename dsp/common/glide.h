// Parameter smoothing. A value that changes during processing must not click, so it reaches its target within
// 50 ms on a smooth curve, independent of buffer sizes. Before the first sample it jumps.
#pragma once
#include <cmath>

namespace vc::dsp {

template <class T = float>
class Glide {
public:
    /// `stride`: samples between two calls of next().
    explicit Glide(T value = 0, int stride = 1)
        : value_(value), middle_(value), target_(value), share_(T(1 - std::exp(-stride / 384.0)))
    {
    }

    void to(T target)
    {
        target_ = target;
        if (!flowing_) value_ = middle_ = target;
    }

    T next()
    {
        flowing_ = true;
        if (value_ == target_) return value_;
        middle_ += share_ * (target_ - middle_);
        value_ += share_ * (middle_ - value_);
        // Snap to the target: the asymptote would never reach it.
        const T close = T(2e-5) * (1 + std::abs(target_));
        if (std::abs(target_ - value_) < close && std::abs(target_ - middle_) < close)
            value_ = middle_ = target_;
        return value_;
    }

    T target() const { return target_; }
    bool gliding() const { return value_ != target_; }
    void settle() // a new stream: the next change jumps
    {
        value_ = middle_ = target_;
        flowing_ = false;
    }

private:
    T value_, middle_, target_, share_;
    bool flowing_ = false;
};

} // namespace vc::dsp
