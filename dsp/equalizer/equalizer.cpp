#include "dsp/equalizer/equalizer.h"
#include "dsp/common/samples.h"
#include <numbers>

using std::numbers::pi;

EqualizerNBand::EqualizerNBand(int sampleRate, int bands)
{
    const double ratio = std::pow(1000, 1.0 / bands);
    double lower = 20;
    for (int i = 0; i < bands; ++i) {
        const double upper = lower * ratio;
        bands_.emplace_back(sampleRate, i == 0 ? lowShelf : i == bands - 1 ? highShelf : peak);
        setFrequency(i, (lower + upper) / 2);
        setWidth(i, upper - lower);
        lower = upper;
    }
}

void EqualizerNBand::prepare()
{
    for (Band& band : bands_) band.prepare();
}

void EqualizerNBand::process(std::span<float> samples)
{
    for (Band& band : bands_) band.process(samples);
}

void EqualizerNBand::process(short* samples, int count)
{
    vc::dsp::processShorts({samples, size_t(count > 0 ? count : 0)},
                           [this](auto floats) { process(floats); });
}

EqualizerNBand::Band* EqualizerNBand::band(int index)
{
    return index >= 0 && size_t(index) < bands_.size() ? &bands_[size_t(index)] : nullptr;
}

static void setWhole(vc::dsp::Glide<double>& setting, double hz, bool& stale)
{
    if (!std::isfinite(hz) || std::trunc(hz) == std::trunc(setting.target())) return;
    setting.to(hz);
    stale = true;
}

bool EqualizerNBand::setFrequency(int index, double hz)
{
    Band* const b = band(index);
    if (b) setWhole(b->frequency, hz, b->stale);
    return b;
}

bool EqualizerNBand::setWidth(int index, double hz)
{
    Band* const b = band(index);
    if (b) setWhole(b->width, hz, b->stale);
    return b;
}

bool EqualizerNBand::setGain(int index, double db)
{
    Band* const b = band(index);
    if (b && std::isfinite(db) && std::abs(db - b->gain.target()) >= 0.001) {
        b->gain.to(db);
        b->stale = true;
    }
    return b;
}

bool EqualizerNBand::getFrequency(int index, double& hz) const
{
    if (band(index)) hz = band(index)->frequency.target();
    return band(index);
}

bool EqualizerNBand::getWidth(int index, double& hz) const
{
    if (band(index)) hz = band(index)->width.target();
    return band(index);
}

bool EqualizerNBand::getGain(int index, double& db) const
{
    if (band(index)) db = band(index)->gain.target();
    return band(index);
}

void EqualizerNBand::Band::prepare()
{
    for (auto* setting : {&frequency, &width, &gain}) setting->settle();
    stale = true;
    untilStep_ = 0;
    x1_ = x2_ = y1_ = y2_ = 0;
}

// Robert Bristow-Johnson's biquads, with the bandwidth in hertz.
void EqualizerNBand::Band::design()
{
    const double hz = frequency.next(), wide = width.next(), db = gain.next();
    stale = frequency.gliding() || width.gliding() || gain.gliding();
    if (wide <= 0) {
        a0_ = 1;
        a1_ = a2_ = b1_ = b2_ = 0;
        return;
    }
    const double cosine = std::cos(2 * pi * std::clamp(hz / sampleRate_, 0.0, 0.5));
    const double alpha = std::tan(std::min(2 * pi * wide / sampleRate_, pi - 1e-8) / 2);
    const double a = std::pow(10, db / 40), up = a + 1, down = a - 1, root = 2 * std::sqrt(a) * alpha;
    if (type_ == peak) {
        const double d = 1 + alpha / a;
        a0_ = (1 + alpha * a) / d;
        a1_ = -2 * cosine / d;
        a2_ = (1 - alpha * a) / d;
        b1_ = 2 * cosine / d;
        b2_ = -(1 - alpha / a) / d;
        return;
    }
    // The high shelf is the low shelf mirrored in frequency.
    const double c = type_ == lowShelf ? cosine : -cosine, sign = type_ == lowShelf ? 1 : -1;
    const double d = up + down * c + root;
    a0_ = (up - down * c + root) * a / d;
    a1_ = sign * 2 * (down - up * c) * a / d;
    a2_ = (up - down * c - root) * a / d;
    b1_ = sign * 2 * (down + up * c) / d;
    b2_ = -(up + down * c - root) / d;
}

void EqualizerNBand::Band::filter(std::span<float> samples)
{
    // Skip a band at 0 dB once its state has decayed; most bands are at 0 dB.
    if (!stale && gain.target() == 0 && std::abs(x1_ - y1_) + std::abs(x2_ - y2_) < 1e-9) {
        x2_ = y2_ = samples.size() > 1 ? samples[samples.size() - 2] : x1_;
        x1_ = y1_ = samples.back();
        return;
    }
    for (float& sample : samples) {
        const double x = sample;
        const double y = a0_ * x + a1_ * x1_ + a2_ * x2_ + b1_ * y1_ + b2_ * y2_;
        x2_ = x1_;
        x1_ = x;
        y2_ = y1_;
        y1_ = y;
        sample = float(y);
    }
}

void EqualizerNBand::Band::process(std::span<float> samples)
{
    constexpr size_t step = 16;
    while (!samples.empty()) {
        if (!untilStep_ && stale) design();
        if (!untilStep_) untilStep_ = step;
        // While nothing is changing, only the step counter has to advance.
        const size_t count = stale ? std::min(untilStep_, samples.size()) : samples.size();
        filter(samples.first(count));
        untilStep_ = (untilStep_ + step - count % step) % step;
        samples = samples.subspan(count);
    }
}
