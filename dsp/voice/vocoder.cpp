#include "dsp/voice/vocoder.h"
#include <algorithm>
#include <cmath>
#include <numbers>

Vocoder::Vocoder(unsigned short sampleRate) : sampleRate_(sampleRate)
{
    updateParameter();
}

void Vocoder::prepare()
{
    clearBuffer();
}

void Vocoder::setOutputDB(float db)
{
    output_ = (db + 20) / 40;
    updateParameter();
}

void Vocoder::setHighFrequencyLevel(float level)
{
    highFrequencyLevel_ = level;
    updateParameter();
}

void Vocoder::setHighBandLevel(float level)
{
    highBandLevel_ = level;
    updateParameter();
}

void Vocoder::setTrackingSpeed(float speed)
{
    trackingSpeed_ = speed;
    updateParameter();
}

void Vocoder::setSharpness(float sharpness)
{
    sharpness_ = sharpness;
    updateParameter();
}

void Vocoder::setMidFrequency(float shift)
{
    midFrequency_ = shift;
    updateParameter();
}

void Vocoder::setBandCount(int count)
{
    if (count < 1 || count > int(bands_.size())) return;
    bandCount_ = count;
    updateParameter();
}

void Vocoder::updateParameter()
{
    static constexpr float eight[] = {3000, 2200, 1500, 1080, 700, 390, 190};
    static constexpr float sixteen[] = {5000, 4000, 3250, 2750, 2300, 2000, 1750, 1500,
                                        1250, 1000, 750,  540,  350,  195,  95};
    const float* const centres = bandCount_ == 8 ? eight : sixteen;

    bankGain_ = std::pow(10.0f, 2 * output_ - 3 * sharpness_ - 2);
    const float base = std::pow(10.0f, 2 * output_ + 0.5f);
    high_ = std::pow(highBandLevel_, 3.0f) * base;
    through_ = std::pow(highFrequencyLevel_, 3.0f) * base;

    const bool frozen = trackingSpeed_ < 0.05f;
    const float speed = frozen ? 0 : std::pow(10.0f, -1.7f - 2.7f * trackingSpeed_);
    bands_[0].speed = speed / 2;

    const double r = 1 - std::pow(10.0, -1 - 1.2 * sharpness_);
    const double shift = std::pow(2.0, 3 * midFrequency_ - 1) * 2 * std::numbers::pi / sampleRate_;
    const auto tuned = [r](double w) { // the pole whose resonance lies at w
        return float(2 * r * std::clamp(2 * r * std::cos(w) / (1 + r * r), -1.0, 1.0));
    };
    for (int i = 1; i < bandCount_; ++i) {
        Band& band = bands_[size_t(i)];
        band.speed = std::min(0.025f - float(i) * 0.022f / float(bandCount_), speed);
        const double w = shift * centres[i - 1];
        band.a0 = tuned(w);
        band.a1 = float(-r * r);
        band.b = tuned(0.96 * w);
    }
}

void Vocoder::clearBuffer()
{
    for (Band& band : bands_) {
        band.carrier = band.modulator = {};
        band.envelope = 0;
    }
    lastModulator_ = lastCarrier_ = bankOutput_ = 0;
    std::fill_n(modulatorHistory_, 2, 0.0f);
    std::fill_n(carrierHistory_, 2, 0.0f);
    oddSample_ = false;
}

float Vocoder::Filter::process(float input, float a0, float a1, float b)
{
    const float one = a0 * first[0] + a1 * first[1] + input;
    first[1] = first[0];
    first[0] = one;
    const float two = one + b * second[0] + a1 * second[1];
    second[1] = second[0];
    second[0] = two;
    return two;
}

float Vocoder::bank(float carrier, float modulatorStep)
{
    // Zeros at both ends of the spectrum.
    const float voice = modulatorStep + modulatorHistory_[1] - 2 * modulatorHistory_[0];
    modulatorHistory_[1] = modulatorHistory_[0];
    modulatorHistory_[0] = modulatorStep;
    const float tone = carrier + carrierHistory_[1] - 2 * carrierHistory_[0];
    carrierHistory_[1] = carrierHistory_[0];
    carrierHistory_[0] = carrier;

    float sum = 0;
    for (int i = 1; i < bandCount_; ++i) {
        Band& band = bands_[size_t(i)];
        const float played = band.carrier.process(tone, band.a0, band.a1, band.b);
        const float spoken = std::abs(band.modulator.process(voice, band.a0, band.a1, band.b));
        band.envelope += (spoken - band.envelope) * band.speed;
        sum += played * band.envelope;
    }
    return sum;
}

void Vocoder::process(std::span<float> modulator, std::span<const float> carrier)
{
    const size_t count = std::min(modulator.size(), carrier.size());
    for (size_t i = 0; i < count; ++i) {
        const float voice = modulator[i] - lastModulator_, tone = carrier[i] - lastCarrier_;
        lastModulator_ = modulator[i];
        lastCarrier_ = carrier[i];
        Band& highBand = bands_[0];
        highBand.envelope += (std::abs(voice) - highBand.envelope) * highBand.speed;
        if (!oddSample_) bankOutput_ = bank(carrier[i], voice);
        oddSample_ = !oddSample_;
        modulator[i] = (tone * high_ + voice * through_) * highBand.envelope + bankGain_ * bankOutput_;
        // Sharp resonators can become unstable; a short silence is preferable.
        if (!(std::abs(modulator[i]) <= 10)) {
            modulator[i] = 0;
            clearBuffer();
        }
    }
}

void Vocoder::process(float* modulator, float* carrier, long count)
{
    const size_t length = size_t(std::max(count, 0L));
    process(std::span(modulator, length), std::span<const float>(carrier, length));
}
