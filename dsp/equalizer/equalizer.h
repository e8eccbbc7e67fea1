// EqualizerNBand: a graphic and parametric equalizer for one channel. The bands run in series: a low shelf,
// peaks, a high shelf. New gains, frequencies and widths are reached within 50 ms.
#pragma once
#include "dsp/common/glide.h"
#include "platform/api.h"
#include <span>
#include <vector>

class VC_API EqualizerNBand {
public:
    /// By default the bands are spaced logarithmically from 20 Hz to 20 kHz.
    explicit EqualizerNBand(int sampleRate = 48000, int bands = 10);

    void prepare(); // a new stream: clears the filter state
    void process(std::span<float> samples);
    void process(float* samples, int count) { process({samples, size_t(count > 0 ? count : 0)}); }
    void process(short* samples, int count);

    // Return false for an unknown band. Changes below 1 Hz and 0.001 dB are ignored.
    bool setFrequency(int index, double hz);
    bool setWidth(int index, double hz);
    bool setGain(int index, double db);
    bool getFrequency(int index, double& hz) const;
    bool getWidth(int index, double& hz) const;
    bool getGain(int index, double& db) const;

private:
    enum Type { peak, lowShelf, highShelf };
    class Band {
    public:
        Band(int sampleRate, Type type) : sampleRate_(sampleRate), type_(type) {}
        void prepare();
        void process(std::span<float> samples);

        // Each step lasts 16 samples.
        vc::dsp::Glide<double> frequency{0, 16};
        vc::dsp::Glide<double> width{1, 16};
        vc::dsp::Glide<double> gain{0, 16};
        bool stale = true; // the coefficients are out of date

    private:
        void design();
        void filter(std::span<float> samples);

        int sampleRate_;
        Type type_;
        size_t untilStep_ = 0;
        double a0_ = 1, a1_ = 0, a2_ = 0, b1_ = 0, b2_ = 0; // feed-forward, feedback
        double x1_ = 0, x2_ = 0, y1_ = 0, y2_ = 0;
    };
    Band* band(int index);
    const Band* band(int index) const { return const_cast<EqualizerNBand*>(this)->band(index); }

    std::vector<Band> bands_;
};
