// The ranges of every audio effect's settings, once for the sliders and once for isValid.
#include "qvxsdk/Source/Processor/ProcessorSlots.h"
#include <qvxsdk/Source/Processor/Audio/QvxAudioProcessor.h>

namespace QVXSDK::Source::Processor {

QvxAudioProcessor::~QvxAudioProcessor() = default;

namespace Audio {
namespace {

using Ints = QvxSettingRange<int>;
using Floats = QvxSettingRange<float>;

constexpr Ints percent{0, 100, 100, 1};
constexpr Floats volumeDB{-100.0f, 0.0f, 0.0f, 0.1f};
constexpr Ints amplification{-120, 120, 0, 1};
constexpr Ints semitones{-12, 12, 0, 1};
constexpr Floats reverbShare{0.0f, 1.0f, 0.5f, 0.01f};
constexpr Floats reverbDamp{0.0f, 1.0f, 0.2f, 0.01f};
constexpr Floats deEsserThreshold{-60.0f, 0.0f, -20.0f, 0.01f};
constexpr Floats deEsserRange{-60.0f, 0.0f, -16.0f, 0.01f};
constexpr Floats deEsserFrequency{2000.0f, 16000.0f, 3500.0f, 0.01f};
constexpr Floats gateThreshold{-60.0f, 0.0f, -40.0f, 0.01f};
constexpr Floats gateRatio{1.0f, 100.0f, 4.0f, 0.01f};
constexpr Floats gateAttack{0.1f, 100.0f, 1.0f, 1.0f};
constexpr Floats gateRelease{10.0f, 2000.0f, 500.0f, 1.0f};
constexpr Floats gateRange{-60.0f, 0.0f, -30.0f, 0.01f};
constexpr Ints compressorRatio{1, 32, 10, 1};
constexpr Floats compressorThreshold{-60.0f, 0.0f, -18.0f, 0.01f};
constexpr Ints compressorAttack{1, 500, 6, 1};
constexpr Ints compressorRelease{30, 1000, 60, 1};
constexpr Floats compressorGain{-32.0f, 32.0f, 0.0f, 0.01f};

} // namespace

#define QVX_RANGE(Class, getter, Range, values)                                                              \
    void Class::getter(Range& range)                                                                         \
    {                                                                                                        \
        range = values;                                                                                      \
    }
QVX_RANGE(QvxAudioVolumeProcessor, getVolumeRange, Ints, percent)
QVX_RANGE(QvxAudioVolumeProcessor, getDBRange, Floats, volumeDB)
QVX_RANGE(QvxAudioNVIDIAMaxineNoiseSupprProcessor, getIntensityRange, Ints, percent)
QVX_RANGE(QvxAudioAmplifyProcessor, getAmplifyRange, Ints, amplification)
QVX_RANGE(QvxAudioPitchProcessor, getSemitoneRange, Ints, semitones)
QVX_RANGE(QvxAudioReverbProcessor, getRoomSizeRange, Floats, reverbShare)
QVX_RANGE(QvxAudioReverbProcessor, getWetRange, Floats, reverbShare)
QVX_RANGE(QvxAudioReverbProcessor, getDryRange, Floats, reverbShare)
QVX_RANGE(QvxAudioReverbProcessor, getDampRange, Floats, reverbDamp)
QVX_RANGE(QvxAudioDeEsserProcessor, getThresholdRange, Floats, deEsserThreshold)
QVX_RANGE(QvxAudioDeEsserProcessor, getRangeRange, Floats, deEsserRange)
QVX_RANGE(QvxAudioDeEsserProcessor, getFrequencyRange, Floats, deEsserFrequency)
QVX_RANGE(QvxNoiseGateAudioProcessor, getThresholdRange, Floats, gateThreshold)
QVX_RANGE(QvxNoiseGateAudioProcessor, getRatioRange, Floats, gateRatio)
QVX_RANGE(QvxNoiseGateAudioProcessor, getAttackTimeRange, Floats, gateAttack)
QVX_RANGE(QvxNoiseGateAudioProcessor, getReleaseTimeRange, Floats, gateRelease)
QVX_RANGE(QvxNoiseGateAudioProcessor, getRangeRange, Floats, gateRange)
QVX_RANGE(QvxCompressorAudioProcessor, getRatioRange, Ints, compressorRatio)
QVX_RANGE(QvxCompressorAudioProcessor, getThresholdRange, Floats, compressorThreshold)
QVX_RANGE(QvxCompressorAudioProcessor, getAttackTimeRange, Ints, compressorAttack)
QVX_RANGE(QvxCompressorAudioProcessor, getReleaseTimeRange, Ints, compressorRelease)
QVX_RANGE(QvxCompressorAudioProcessor, getOutputGainRange, Floats, compressorGain)
#undef QVX_RANGE

bool QvxAudioVolumeProcessor::isValid() const
{
    return isDBMode ? within(volumeDB, db) : within(percent, volume);
}
bool QvxAudioNVIDIAMaxineNoiseSupprProcessor::isValid() const
{
    return within(percent, intensity);
}
bool QvxAudioAmplifyProcessor::isValid() const
{
    return within(amplification, amplify);
}
bool QvxAudioPitchProcessor::isValid() const
{
    return within(semitones, semitone);
}

// Effects with several settings are valid while any of them is in range; the others are clamped when applied.
bool QvxAudioReverbProcessor::isValid() const
{
    return within(reverbShare, roomSize) || within(reverbDamp, damp) || within(reverbShare, wet) ||
           within(reverbShare, dry);
}
bool QvxAudioDeEsserProcessor::isValid() const
{
    return within(deEsserThreshold, threshold) || within(deEsserRange, range) ||
           within(deEsserFrequency, frequency);
}
bool QvxNoiseGateAudioProcessor::isValid() const
{
    return within(gateThreshold, threshold) || within(gateRatio, ratio) || within(gateAttack, attackTime) ||
           within(gateRelease, releaseTime) || within(gateRange, range);
}
bool QvxCompressorAudioProcessor::isValid() const
{
    return within(compressorRatio, ratio) || within(compressorThreshold, threshold) ||
           within(compressorAttack, attackTime) || within(compressorRelease, releaseTime) ||
           within(compressorGain, outputGain);
}

bool QvxAudioAECProcessor::isValid() const
{
    return true;
}
bool QvxAudioAINoiseSupprProcessor::isValid() const
{
    return true;
}
bool QvxDiracAudioProcessor::isValid() const
{
    return true;
}
bool QvxAudioEffectProcessor::isValid() const
{
    return true;
}
bool QvxAudioEqualizerProcessor::isValid() const
{
    return true;
}

} // namespace Audio
} // namespace QVXSDK::Source::Processor
