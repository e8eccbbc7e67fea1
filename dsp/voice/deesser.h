// Deesser: reduces sibilance in one channel, in one of two modes.
//   single band  a limiter on everything above a frequency
//   split band   a crossover; the high band is attenuated when it is too loud relative to the whole signal
// Settings of the other mode are ignored.
#pragma once
#include "platform/api.h"
#include <memory>
#include <span>

class HighBandLimiter;
namespace qvxafx {
class DeEsser;
}

namespace libqvxvoice {
enum DeesserType { SingleBand = 0, SplitBand = 1 };
}

class VC_API Deesser {
public:
    Deesser(int sampleRate, libqvxvoice::DeesserType type);
    ~Deesser();
    Deesser(Deesser&&) noexcept;

    void prepare(); // a new stream
    void process(std::span<float> samples);
    void process(float& sample) { process({&sample, 1}); }
    void process(float* samples, long count) { process({samples, size_t(count > 0 ? count : 0)}); }
    void process(short* samples, long count);
    void getDeesserType(libqvxvoice::DeesserType& type) const { type = type_; }

    // int: single band, -60 to 0 dB and 1000 to 12000 Hz. float: split band, -60 to 0 dB relative to the
    // whole signal and 2000 to 16000 Hz. Values outside are clamped.
    template <class T>
    void setThreshold(T db);
    template <class T>
    void getThreshold(T& db) const;
    template <class T>
    void setFrequency(T hz);
    template <class T>
    void getFrequency(T& hz) const;

    // Single band.
    void setEnhanceVocal(int db); // the level of the high band, -20 to 20 dB
    void getEnhanceVocal(int& db) const;
    void setAttackTime(int ms);
    void getAttackTime(int& ms) const;
    void setReleaseTime(int ms);
    void getReleaseTime(int& ms) const;

    // Split band.
    void setRange(float db); // the maximum attenuation of the high band
    void getRange(float& db) const;
    void setMonitor(bool on); // outputs only the removed signal
    void getMonitor(bool& on) const;

private:
    libqvxvoice::DeesserType type_;
    std::unique_ptr<HighBandLimiter> single_; // one of the two exists
    std::unique_ptr<qvxafx::DeEsser> split_;
};
