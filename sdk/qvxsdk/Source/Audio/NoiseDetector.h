// Detects loud stationary noise, such as a fan or hum. It tracks the level of short windows with a fast and a
// slow follower. Speech keeps the fast one well above the slow one; with noise they agree, and that time
// accumulates until it triggers.
#pragma once

namespace QVXSDK::Source {

class NoiseDetector {
public:
    struct Parameters {
        float threshold = -50;    // dB, for the slow level
        float triggerTime = 3;    // s
        float windowLength = .3f; // s
        float margin = 3;         // dB between the two levels
        // Time constants in seconds: attack while the level rises, release while it falls.
        float fastAttack = .005f, fastRelease = .5f, slowAttack = 10, slowRelease = .1f;
    };

    NoiseDetector() { setParameters({}); }
    void setSampleRate(int rate);
    void setParameters(const Parameters& parameters); // out-of-range values are clamped

    // Full scale is 1. One channel after the other, unless they are interleaved. False without a sample rate.
    bool process(const float* samples, int channels, int frames, bool interleaved);
    bool isTriggered() const { return mCountedTime >= mParameters.triggerTime; }
    void reset();

private:
    struct Follower {
        float attack = 0, release = 0, level = 0;
        void follow(float to) { level = (level - to) * (to > level ? attack : release) + to; }
    };
    void resizeWindow();
    void endWindow();

    Parameters mParameters;
    int mSampleRate = 0;
    int mWindowFrames = 1;
    int mFrames = 0; // in the window so far
    double mEnergy = 0;
    Follower mFast, mSlow;
    float mCountedTime = 0; // s
};

} // namespace QVXSDK::Source
