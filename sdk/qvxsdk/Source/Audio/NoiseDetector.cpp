#include "qvxsdk/Source/Audio/NoiseDetector.h"
#include <algorithm>
#include <cmath>

namespace QVXSDK::Source {
namespace {

constexpr float shortestTime = .001f;
constexpr float silence = -100; // dB

} // namespace

void NoiseDetector::setSampleRate(int rate)
{
    mSampleRate = rate;
    resizeWindow();
}

void NoiseDetector::setParameters(const Parameters& parameters)
{
    mParameters = parameters;
    for (float* const value : {&mParameters.triggerTime, &mParameters.windowLength, &mParameters.margin})
        *value = std::max(*value, 0.f);
    const auto coefficient = [this](float time) {
        return std::exp(-mParameters.windowLength / std::max(time, shortestTime));
    };
    mFast.attack = coefficient(parameters.fastAttack);
    mFast.release = coefficient(parameters.fastRelease);
    mSlow.attack = coefficient(parameters.slowAttack);
    mSlow.release = coefficient(parameters.slowRelease);
    resizeWindow();
}

void NoiseDetector::resizeWindow()
{
    mWindowFrames = std::max(1, int(float(mSampleRate) * mParameters.windowLength));
    mFrames = 0;
    mEnergy = 0;
}

bool NoiseDetector::process(const float* samples, int channels, int frames, bool interleaved)
{
    if (mSampleRate == 0) return false;
    const int frameStep = interleaved ? channels : 1, channelStep = interleaved ? 1 : frames;
    for (int frame = 0; frame < frames; ++frame) {
        double energy = 0;
        for (int channel = 0; channel < channels; ++channel) {
            const double sample = samples[std::ptrdiff_t(frame) * frameStep + channel * channelStep];
            energy += sample * sample;
        }
        mEnergy += energy / channels;
        if (++mFrames == mWindowFrames) endWindow();
    }
    return true;
}

void NoiseDetector::endWindow()
{
    const double mean = mEnergy / mFrames;
    const float level = mean > 1e-10 ? float(10 * std::log10(mean)) : silence;
    mFast.follow(level);
    mSlow.follow(level);
    if (mFast.level < mSlow.level + mParameters.margin && mSlow.level > mParameters.threshold)
        mCountedTime += mParameters.windowLength;
    mFrames = 0;
    mEnergy = 0;
}

void NoiseDetector::reset()
{
    mFast.level = mSlow.level = mCountedTime = 0;
}

} // namespace QVXSDK::Source
