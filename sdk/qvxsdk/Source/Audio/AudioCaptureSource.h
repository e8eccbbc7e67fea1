// What microphones and desktop sound have in common:
//
//     capture ! 32-bit float at 48000 Hz ! qvxaudiorate ! effects ! level ! tee ! proxysink
//
// AudioSource.cpp and DesktopAudioSource.cpp say where the sound comes from.
#pragma once
#include "qvxsdk/Pipeline/GstHelper.h"
#include "qvxsdk/Source/Audio/AudioTaps.h"
#include "qvxsdk/Source/Processor/Audio/AudioProcessorChain.h"

namespace QVXSDK::Source {

// What the graph gets when a device has so many channels. The sound server mixes those that have no usual
// place in a room.
int getSourceChannels(int deviceChannels);

// From an endpoint of the sound server; 0 or a negative code.
int addCapture(Chain& chain, const std::string& endpoint, QvxAudioFormat format, int sampleRate,
               int channels);
// Ends a capture with an error when its device goes. The sound server would go on with another one: the room
// would be heard through a microphone that nobody chose.
class DeviceWatch {
public:
    ~DeviceWatch() { stop(); }
    void start(GstElement* capture, const Device::QvxDevice& device);
    void stop();

private:
    static void onChange(Device::QvxDeviceType type, Device::QvxDeviceEvent event, const char* id,
                         void* self);

    GstElement* mCapture = nullptr; // a reference
    Device::QvxDeviceType mType = Device::DEVICE_TYPE_UNKNOWN;
    std::string mId;
    int mRegistration = 0;
};

// To the format that graphs and effects work in. Answers the last element, or null.
GstElement* addInternalFormat(Chain& chain, int channels, const char* channelMask = "");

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

    int getAudioProcessorParam(Processor::QvxAudioProcessorParam& param) const override
    {
        param = mEffects.getParam();
        return SUCCESS;
    }
    int setAudioProcessorParam(const Processor::QvxAudioProcessorParam& param) override
    {
        this->mProperty.mProcessorParam = param;
        mEffects.update(param);
        return SUCCESS;
    }
    int setLevelParam(const QvxFeature<QvxSoundLevel>& level) override
    {
        this->mProperty.mLevel = level;
        return AudioTaps::setLevelParam(level);
    }
    int setMonitorState(bool on) override
    {
        this->mProperty.mMonitor = on;
        return AudioTaps::setMonitorState(on);
    }

protected:
    explicit AudioCaptureSource(const SourceArguments& arguments, bool waitForRunning = true)
        : SourceOf<Property, ProxiedSource>(arguments, waitForRunning),
          AudioTaps(*this, this->callbacks(), this->mSourceId, this->mProperty.mLevel,
                    this->mProperty.mMonitor),
          mEffects(this->mProperty.mProcessorParam)
    {
    }

    // Ends implementPipeline, behind addInternalFormat.
    int finishSound(Chain& chain)
    {
        chain.add("qvxaudiorate");
        mEffects.build(chain, getChannels());
        mOutputTee = addTaps(chain, getChannels());
        this->offerReferences(mOutputTee);
        return this->finishOutput(chain);
    }

    int postrunPipeline() override
    {
        startMonitor(); // the source sounds without it too
        return SUCCESS;
    }
    int predestroyPipeline() override
    {
        mDeviceWatch.stop();
        stopMonitor();
        return SUCCESS;
    }
    int postdestroyPipeline() override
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

    DeviceWatch mDeviceWatch;

private:
    Processor::Audio::AudioProcessorChain mEffects;
};

} // namespace QVXSDK::Source
