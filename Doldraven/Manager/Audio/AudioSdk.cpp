#include "Doldraven/Manager/Audio/AudioSdk.h"
#include "Doldraven/Manager/Device/DeviceController.h"
#include "Doldraven/Manager/Graph/SdkGraph.h"
#include "Doldraven/Manager/Graph/SourceCallbacks.h"
#include "Doldraven/Manager/SdkText.h"
#include "platform/devices/sound.h"
#include "ui/AutoLogger.h"
#include <qvxsdk/Device/Manager/QvxDeviceManager.h>
#include <qvxsdk/Source/Controller/QvxSourceController.h>

using namespace QVXSDK;
using namespace QVXSDK::Source;
using AudioRules::CaptureFormat;
using Controller::QvxAudioSourceController;
using Controller::QvxDesktopAudioSourceController;
using Device::Manager::QvxDeviceManager;
using Processor::Audio::QvxAudioVolumeProcessor;

namespace AudioSdk {
namespace {

QvxAudioVolumeProcessor processorOf(Volume volume)
{
    const int db = AudioRules::appliedDb(volume.percent);
    QvxAudioVolumeProcessor processor;
    processor.isDBMode = db > AudioRules::SilenceDb;
    if (processor.isDBMode)
        processor.db = float(db);
    else
        processor.volume = 0;
    processor.mute = volume.mute;
    return processor;
}

// Nothing unless the device is a card whose PCM format depends on its input.
std::optional<AudioRules::InputSignal> inputSignalOf(const QString& deviceId)
{
    const DeviceManager* const devices = DeviceManager::singleton();
    const auto device = devices->findAudioDevice(deviceId);
    if (!device || !(device->bSupportPcmMulti || device->bPcmMultiOnOtherPort)) return std::nullopt;
    DeviceController::StateInfo state;
    if (const auto card = devices->getDeviceController(device->strVideoDeviceId))
        card->getDeviceSourceStateInfo(state);
    static const QMap<int, int> sampleRates{{1, 32000}, {2, 44100}, {3, 48000}};
    return {{state.signalPresent, sampleRates.value(state.audioSampleRate), state.audioInfo}};
}

// A microphone is one voice, or stereo: the effects take two channels at most. Of an interface with more
// inputs these are the first two, as PulseAudio mixes the others in at a tenth of their level or less.
CaptureFormat formatOf(const Device::QvxAudioSourceDevice& device, const QString& deviceId)
{
    CaptureFormat format = AudioRules::captureFormat(device.mCapabilities, inputSignalOf(deviceId));
    const auto known = DeviceManager::singleton()->findAudioDevice(deviceId);
    const bool isCard = known && (known->bIsCaptureCard || AudioRules::isBitstreamEndpoint(known->strName));
    if (!isCard) format.channels = std::min(format.channels, 2);
    return format;
}

int addSource(SdkGraph& graph, const QvxSourceProperty& property, const QString& name)
{
    int sourceId = -1;
    const QvxResult result = graph.api().addSource(property, sourceId);
    if (result == SUCCESS) return sourceId;
    UI_LOG(Error) << "addSource fail, result =" << result << "dev =" << name;
    return -1;
}

template <class Property>
Opened capture(SdkGraph& graph, const Device::QvxDevice& device, CaptureFormat format, Volume volume)
{
    Property property;
    property.mDevice = device;
    property.mFormat = format.format;
    property.mSampleRate = format.sampleRate;
    property.mChannels = format.channels;
    property.mLevel = graph.callbacks().levelMeter();
    graph.callbacks().subscribeToEvents(property);
    if (property.mProcessorParam.enableProcessor(processorOf(volume)) != SUCCESS) return {};
    return {addSource(graph, property, toQString(device.mDisplayName)), format};
}

// The two kinds of controller have the same operations but no common base class.
template <class Operation>
bool control(SdkGraph& graph, int sourceId, const char* what, Operation operation)
{
    const auto* const source = sourceId < 0 ? nullptr : graph.api().getSourceController(sourceId);
    QvxResult result = SUCCESS;
    if (source && source->mType == SOURCE_TYPE_AUDIO)
        result = operation(static_cast<const QvxAudioSourceController&>(*source));
    else if (source && source->mType == SOURCE_TYPE_DESKTOP_AUDIO)
        result = operation(static_cast<const QvxDesktopAudioSourceController&>(*source));
    if (result != SUCCESS)
        UI_LOG(Error) << "Cannot set the" << what << "of an audio source, result =" << result;
    return result == SUCCESS;
}

} // namespace

std::optional<CaptureFormat> microphoneFormat(const QString& deviceId)
{
    Device::QvxAudioSourceDevice device;
    if (QvxDeviceManager::getAudioSourceDevice(qUtf8Printable(deviceId), device) != SUCCESS)
        return std::nullopt;
    return formatOf(device, deviceId);
}

Opened openMicrophone(SdkGraph& graph, const QString& deviceId, Volume volume)
{
    Device::QvxAudioSourceDevice device;
    if (QvxDeviceManager::getAudioSourceDevice(qUtf8Printable(deviceId), device) != SUCCESS) return {};
    return capture<QvxAudioSourceProperty>(graph, device, formatOf(device, deviceId), volume);
}

Opened openSpeaker(SdkGraph& graph, const QString& deviceId, Volume volume)
{
    Device::QvxAudioSinkDevice device;
    if (QvxDeviceManager::getAudioSinkDevice(qUtf8Printable(deviceId), device) != SUCCESS) return {};
    CaptureFormat format = AudioRules::captureFormat(device.mCapabilities, std::nullopt);
    // The SDK lists the format that the output had when it arrived.
    using namespace vc::devices;
    if (const auto current = SoundServer::instance().formatOf(SoundKind::Sink, device.mPath.getString()))
        format = {format.format, current->sampleRate, current->channels};
    return capture<QvxDesktopAudioSourceProperty>(graph, device, format, volume);
}

Opened openCopy(SdkGraph& graph, SdkGraph& original, const Opened& source)
{
    QvxReferenceSourceProperty property;
    property.mGraph = &original.api();
    property.mSourceId = source.sourceId;
    return {addSource(graph, property, "copy"), source.format};
}

void setVolume(SdkGraph& graph, int sourceId, Volume volume)
{
    control(graph, sourceId, "volume", [&](const auto& controller) {
        Processor::QvxAudioProcessorParam processors;
        QvxResult result = controller.getAudioProcessorParam(processors);
        if (result == SUCCESS) result = processors.updateProcessor(processorOf(volume));
        return result == SUCCESS ? controller.setAudioProcessorParam(processors) : result;
    });
}

bool setMonitor(SdkGraph& graph, int sourceId, bool on)
{
    return control(graph, sourceId, "monitor",
                   [&](const auto& controller) { return controller.setMonitorState(on); });
}

void setNoiseDetector(SdkGraph& graph, int sourceId, bool on)
{
    control(graph, sourceId, "noise detector", [&]<class Kind>(const Kind& controller) -> QvxResult {
        if constexpr (std::is_same_v<Kind, QvxAudioSourceController>)
            return controller.setNoiseDetectorParam({on, {}});
        return NOT_SUPPORTED;
    });
}

} // namespace AudioSdk
