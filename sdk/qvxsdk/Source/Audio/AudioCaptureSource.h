// The common base of microphone and desktop audio sources:
//
//     capture ! 32-bit float at 48000 Hz ! qvxaudiorate ! effects ! level ! tee ! proxysink
//
// AudioSource.cpp and DesktopAudioSource.cpp select the endpoint.
#pragma once
#include "qvxsdk/Pipeline/GstHelper.h"
#include "qvxsdk/Source/Audio/AudioTaps.h"
#include "qvxsdk/Source/Processor/Audio/AudioProcessorChain.h"
#include <qvxsdk/QvxResult.h>

namespace QVXSDK::Source {

// The channel count that the graph gets for a device's count. The sound server downmixes non-standard
// layouts.
int getSourceChannels(int deviceChannels);

// Captures this endpoint of the sound server and never another one.
QvxResult addCapture(Chain& chain, const std::string& endpoint, QvxAudioFormat format, int sampleRate,
                     int channels);

// Converts to the internal format of graphs and effects. Returns the last element, or null.
GstElement* addInternalFormat(Chain& chain, int channels);

template <class Property>
class AudioCaptureSource : public SourceOf<Property, ProxiedSource>,
                           public AudioTaps,
                           public AudioEffectOperations {
public:
    bool hasVideo() const override { return false; }
    bool hasAudio() const override { return true; }
    int getChannels() const override { return getSourceChannels(this->mProperty.mChannels); }
    GstCaps* getReferenceCaps() const override
    {
        return GstHelper::createCaps(GstHelper::getInternalAudioFormat(), this->getSampleRate(),
                                     unsigned(getChannels()));
    }

    QvxResult getAudioProcessorParam(Processor::QvxAudioProcessorParam& param) const override
    {
        param = this->mProperty.mProcessorParam;
        return SUCCESS;
    }
    QvxResult setAudioProcessorParam(const Processor::QvxAudioProcessorParam& param) override
    {
        this->mProperty.mProcessorParam = param;
        mEffects.update(suitableEffects());
        return SUCCESS;
    }
    QvxResult setLevelParam(const QvxFeature<QvxSoundLevel>& level) override
    {
        this->mProperty.mLevel = level;
        return AudioTaps::setLevelParam(level);
    }
    QvxResult setMonitorState(bool on) override
    {
        this->mProperty.mMonitor = on;
        const QvxResult result = AudioTaps::setMonitorState(on);
        mEffects.update(suitableEffects());
        return result;
    }

protected:
    explicit AudioCaptureSource(const SourceArguments& arguments, bool waitForRunning = true)
        : SourceOf<Property, ProxiedSource>(arguments, waitForRunning),
          AudioTaps(*this, this->callbacks(), this->mSourceId, this->mProperty.mLevel,
                    this->mProperty.mMonitor),
          mEffects(suitableEffects())
    {
    }

    // Ends implementPipeline, after addInternalFormat.
    QvxResult finishAudio(Chain& chain)
    {
        chain.add("qvxaudiorate");
        mEffects.build(chain, getChannels());
        mOutputTee = addTaps(chain, getChannels());
        this->offerReferences(mOutputTee);
        return this->finishOutput(chain);
    }

    QvxResult postrunPipeline() override
    {
        std::ignore = startMonitor(); // the source also works without it
        return SUCCESS;
    }
    QvxResult predestroyPipeline() override
    {
        stopMonitor();
        return SUCCESS;
    }
    QvxResult postdestroyPipeline() override
    {
        mEffects.forget();
        mOutputTee = nullptr;
        return SUCCESS;
    }
    void onBusMessage(GstMessage* message) override
    {
        onLevelMessage(message);
        this->postFirstError(message);
    }

    GstElement* mOutputTee = nullptr; // null until the pipeline is built

private:
    // The speaker plays a monitored voice, which the echo canceller would then remove from itself.
    Processor::QvxAudioProcessorParam suitableEffects() const
    {
        Processor::QvxAudioProcessorParam param = this->mProperty.mProcessorParam;
        if (getMonitorState()) std::ignore = param.disableProcessor(Processor::AEC); // fails if it is off
        return param;
    }

    Processor::Audio::AudioProcessorChain mEffects;
};

} // namespace QVXSDK::Source
