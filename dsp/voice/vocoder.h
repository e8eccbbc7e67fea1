// Vocoder: imposes a modulator's spectrum on a carrier. Both pass the same bank of resonators at half the
// sample rate, and each carrier band gets the modulator's level in that band.
#pragma once
#include "platform/api.h"
#include <array>
#include <span>

class VC_API Vocoder {
public:
    explicit Vocoder(unsigned short sampleRate);

    void prepare(); // a new stream
    /// The result replaces the modulator.
    void process(std::span<float> modulator, std::span<const float> carrier);
    void process(float* modulator, float* carrier, long count);

    // Levels and amounts from 0 to 1; the output's level in dB.
    void setOutputDB(float db);
    void setHighFrequencyLevel(float level); // the voice's own consonants
    void setHighBandLevel(float level);      // the carrier's
    void setTrackingSpeed(float speed);      // below 0.05 the bands stay as they are
    void setSharpness(float sharpness);
    void setMidFrequency(float shift);
    void setBandCount(int count); // 1 to 16; 8 has frequencies of its own

    void getOutputDB(float& db) const { db = 40 * output_ - 20; }
    void getHighFrequencyLevel(float& level) const { level = highFrequencyLevel_; }
    void getHighBandLevel(float& level) const { level = highBandLevel_; }
    void getTrackingSpeed(float& speed) const { speed = trackingSpeed_; }
    void getShaprness(float& sharpness) const { sharpness = sharpness_; }
    void getMidFrequency(float& shift) const { shift = midFrequency_; }
    void getBandCount(int& count) const { count = bandCount_; }

private:
    // Two resonators in series.
    struct Filter {
        float first[2] = {}, second[2] = {};
        float process(float input, float a0, float a1, float b);
    };
    struct Band {
        float a0 = 0, a1 = 0, b = 0, speed = 0; // coefficients
        Filter carrier, modulator;
        float envelope = 0;
    };
    void updateParameter();
    void clearBuffer();
    float bank(float carrier, float modulatorStep);

    unsigned short sampleRate_;
    float output_ = 0.5f, highFrequencyLevel_ = 0.4f, highBandLevel_ = 0.4f, trackingSpeed_ = 0.16f,
          sharpness_ = 0.55f, midFrequency_ = 0.6667f;
    int bandCount_ = 16;

    float bankGain_ = 0, through_ = 0, high_ = 0; // derived
    std::array<Band, 16> bands_;                  // the first is the high band and has no filters
    float lastModulator_ = 0, lastCarrier_ = 0;
    float modulatorHistory_[2] = {}, carrierHistory_[2] = {}; // at half the rate
    float bankOutput_ = 0;
    bool oddSample_ = false;
};
