#include "dsp/common/tests/measure.h"
#include "dsp/equalizer/equalizer.h"
#include <complex>
#include <gtest/gtest.h>

struct Setting {
    double hz, width, gain;
};

/// The response in dB at `at` of the analogue prototypes of the bands.
static double analogue(const Setting& band, char type, double at)
{
    using std::numbers::pi;
    const double w0 = 2 * pi * band.hz / measure::rate;
    const std::complex<double> s(0, std::tan(pi * at / measure::rate) / std::tan(w0 / 2));
    const double a = std::pow(10, band.gain / 40);
    const double damping = 2 * std::tan(pi * band.width / measure::rate) / std::sin(w0); // 1 / Q
    const double root = std::sqrt(a) * damping;
    const std::complex<double> response =
        type == 'p'   ? (s * s + s * damping * a + 1.0) / (s * s + s * damping / a + 1.0)
        : type == 'l' ? a * (s * s + s * root + a) / (a * s * s + s * root + 1.0)
                      : a * (a * s * s + s * root + 1.0) / (s * s + s * root + a);
    return 20 * std::log10(std::abs(response));
}

TEST(Equalizer, FollowsTheAnalogueFilters)
{
    const std::vector<std::vector<Setting>> tables = {
        {{100, 100, 12}, {1000, 500, -24}, {8000, 8000, 6}},
        {{60, 80, -12}, {400, 100, 9}, {3000, 4000, 3}, {12000, 9000, -18}},
    };
    for (const auto& bands : tables) {
        EqualizerNBand equalizer(measure::rate, int(bands.size()));
        for (size_t i = 0; i < bands.size(); ++i) {
            equalizer.setFrequency(int(i), bands[i].hz);
            equalizer.setWidth(int(i), bands[i].width);
            equalizer.setGain(int(i), bands[i].gain);
        }
        for (const double at :
             {30., 60., 100., 250., 400., 700., 1000., 1500., 3000., 5000., 8000., 12000., 19000.}) {
            double expected = 0;
            for (size_t i = 0; i < bands.size(); ++i)
                expected += analogue(bands[i], i == 0 ? 'l' : i + 1 == bands.size() ? 'h' : 'p', at);
            measure::Sound sound = measure::tone(at, -30, 1);
            equalizer.prepare();
            equalizer.process(sound);
            EXPECT_NEAR(measure::levelAt(std::span(sound).last(24000), at) + 30, expected, 0.1)
                << at << " Hz";
        }
    }
}

TEST(Equalizer, DefaultsToLogarithmicBands)
{
    EqualizerNBand equalizer;
    const Setting expected[] = {{29.953, 19.905},   {}, {}, {}, {},
                                {947.185, 629.459}, {}, {}, {}, {15011.872, 9976.255}};
    for (const int i : {0, 5, 9}) {
        double hz, width;
        ASSERT_TRUE(equalizer.getFrequency(i, hz) && equalizer.getWidth(i, width));
        EXPECT_NEAR(hz, expected[i].hz, 0.001);
        EXPECT_NEAR(width, expected[i].width, 0.001);
    }
    EXPECT_FALSE(equalizer.setGain(10, 3));
    const measure::Sound sound = measure::programme(1);
    measure::Sound flat = sound;
    equalizer.process(flat);
    EXPECT_EQ(flat, sound);
}
