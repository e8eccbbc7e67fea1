#include "qvxsdk/Log/Logger.h"
#include "qvxsdk/Source/Processor/ProcessorSlots.h"
#include <qvxsdk/Source/Processor/Audio/QvxAudioProcessorParam.h>

namespace QVXSDK::Source::Processor {

using namespace Audio;

class AudioProcessorParamImpl
    : public ProcessorSlots<QvxAudioProcessor, QvxAudioVolumeProcessor, QvxAudioAINoiseSupprProcessor,
                            QvxAudioNVIDIAMaxineNoiseSupprProcessor, QvxAudioAmplifyProcessor,
                            QvxAudioReverbProcessor, QvxAudioDeEsserProcessor, QvxAudioEqualizerProcessor,
                            QvxDiracAudioProcessor, QvxNoiseGateAudioProcessor, QvxAudioPitchProcessor,
                            QvxAudioEffectProcessor, QvxAudioAECProcessor, QvxCompressorAudioProcessor> {};

namespace {

constexpr char logTag[] = "AudioProcessorParamImpl";

const char* nameOf(QvxAudioProcessorType type)
{
    switch (type) {
    case VOLUME:
        return "Audio volume";
    case AI_NOISE_SUPPRESSION:
        return "AI noise suppression";
    case NVIDIA_MAXINE_NOISE_SUPPRESSION:
        return "NVIDIA maxine noise suppression";
    case AMPLIFY:
        return "Amplify";
    case REVERB:
        return "Reverb";
    case DE_ESSER:
        return "DeEsser";
    case EQUALIZER:
        return "Equalizer";
    case DIRAC:
        return "Dirac";
    case NOISE_GATE:
        return "Noise gate";
    case PITCH:
        return "Pitch";
    case EFFECT:
        return "Effect";
    case AEC:
        return "Audio AEC";
    case COMPRESSOR:
        return "Compressor";
    }
    return "Unknown effect";
}

void logRefused(Change change, QvxAudioProcessorType type)
{
    static constexpr const char* functions[] = {"enableProcessor", "updateProcessor", "disableProcessor"};
    const bool capital = type == NVIDIA_MAXINE_NOISE_SUPPRESSION && change == Change::Update;
    QVX_LOG_AS(functions[static_cast<int>(change)], WARNING, "%s is %s enabled",
               capital ? "NVIDIA Maxine noise suppression" : nameOf(type),
               change == Change::Enable ? "already" : "not");
}

} // namespace

QvxAudioProcessorParam::QvxAudioProcessorParam() : mImpl(new AudioProcessorParamImpl) {}
QvxAudioProcessorParam::QvxAudioProcessorParam(const QvxAudioProcessorParam& other)
    : mImpl(new AudioProcessorParamImpl(*other.mImpl))
{
}
QvxAudioProcessorParam& QvxAudioProcessorParam::operator=(const QvxAudioProcessorParam& other)
{
    *mImpl = *other.mImpl;
    return *this;
}
QvxAudioProcessorParam::~QvxAudioProcessorParam()
{
    delete mImpl;
}

QvxResult QvxAudioProcessorParam::enableProcessor(const QvxAudioProcessor& processor)
{
    return mImpl->change(Change::Enable, processor, logRefused);
}
QvxResult QvxAudioProcessorParam::updateProcessor(const QvxAudioProcessor& processor)
{
    return mImpl->change(Change::Update, processor, logRefused);
}
QvxResult QvxAudioProcessorParam::disableProcessor(QvxAudioProcessorType type)
{
    return mImpl->disable(type, logRefused);
}
bool QvxAudioProcessorParam::isProcessorEnabled(QvxAudioProcessorType type) const
{
    const bool* enabled = mImpl->enabled(type);
    return enabled && *enabled;
}
const QvxAudioProcessor* QvxAudioProcessorParam::getProcessor(QvxAudioProcessorType type) const
{
    return mImpl->get(type);
}

} // namespace QVXSDK::Source::Processor
