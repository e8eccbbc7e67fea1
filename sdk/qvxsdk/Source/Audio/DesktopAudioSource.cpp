// Captures the computer's playback through a speaker's monitor source.
#include "platform/devices/sound.h"
#include "qvxsdk/Device/DeviceId.h"
#include "qvxsdk/Log/Logger.h"
#include "qvxsdk/Pipeline/GstHelper.h"
#include "qvxsdk/Source/Audio/AudioCaptureSource.h"
#include <qvxsdk/Device/Manager/QvxDeviceManager.h>

namespace QVXSDK::Source {
namespace {

const char logTag[] = "DesktopAudioSource";

class DesktopAudioSource final : public AudioCaptureSource<QvxDesktopAudioSourceProperty> {
public:
    explicit DesktopAudioSource(const SourceArguments& arguments) : AudioCaptureSource(arguments) {}
    ~DesktopAudioSource() override { endPipeline(); }

private:
    QvxResult implementPipeline() override
    {
        Device::QvxAudioSinkDevice known;
        const Device::QvxDevice& device = mProperty.mDevice;
        const bool isKnown =
            Device::Manager::QvxDeviceManager::getAudioSinkDevice(device.mId.getString(), known) == SUCCESS;
        Chain chain(getPipeline());
        QvxResult result = Device::findElementDevice(isKnown ? known : device, mSpeaker);
        if (result == SUCCESS)
            result = addCapture(chain, mSpeaker + ".monitor", mProperty.mFormat, mProperty.mSampleRate,
                                mProperty.mChannels);
        if (result != SUCCESS) {
            QVX_LOG(WARNING, "Failed to create audio source.");
            return result;
        }
        addInternalFormat(chain, getChannels());
        return finishAudio(chain);
    }

    bool wouldFeedBack() const override
    {
        const auto output = vc::devices::SoundServer::instance().defaultOutput();
        return output && output->name == mSpeaker;
    }

    std::string mSpeaker; // as the sound server calls it
};

} // namespace

BaseSource* makeDesktopAudioSource(const SourceArguments& arguments)
{
    return new DesktopAudioSource(arguments);
}

} // namespace QVXSDK::Source
