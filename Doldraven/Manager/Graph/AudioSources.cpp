#include "Doldraven/Manager/Graph/AudioSources.h"
#include "Doldraven/Manager/Graph/AudioRules.h"
#include "Doldraven/Manager/Graph/SdkGraph.h"
#include "Doldraven/Manager/Graph/SdkText.h"
#include "Doldraven/Manager/Graph/SourceCallbacks.h"
#include "Doldraven/Util/Settings/Constants.h"
#include "ui/AutoLogger.h"
#include <qvxsdk/Device/Manager/QvxDeviceManager.h>
#include <qvxsdk/Source/Controller/QvxSourceController.h>

using namespace QVXSDK;
using namespace QVXSDK::Source;
using Device::Manager::QvxDeviceManager;
using Processor::Audio::QvxAudioVolumeProcessor;

struct AudioSources::Opened {
    int sourceId = -1;
    Device::QvxDevice device;
    int channels = 2;
    int sampleRate = 48000;

    // Runs on the worker. Captures in the first format that the device lists.
    template <class Property, class DeviceRecord>
    static Opened open(SdkGraph& graph, QvxResult (*find)(const char*, DeviceRecord&), const QString& sdkId,
                       const QvxAudioVolumeProcessor& volume)
    {
        DeviceRecord device;
        if (find(sdkId.toUtf8().constData(), device) != SUCCESS) return {};
        Opened opened{.device = device};
        Property property;
        property.mFormat = AUDIO_FORMAT_S16LE;
        if (device.mCapabilities.size() > 0) {
            const Device::QvxAudioDeviceCapability& first = device.mCapabilities.at(0);
            property.mFormat = first.mFormat;
            opened.sampleRate = first.mSampleRate;
            if (first.mChannels.size() > 0) opened.channels = first.mChannels.at(0);
        }
        property.mDevice = device;
        property.mSampleRate = opened.sampleRate;
        property.mChannels = opened.channels;
        property.mLevel = graph.callbacks().levelMeter();
        QvxResult result = property.mProcessorParam.enableProcessor(volume);
        if (result == SUCCESS) result = graph.api().addSource(property, opened.sourceId);
        if (result != SUCCESS) {
            UI_LOG(Error) << "addSource fail, result =" << result
                          << "dev =" << toQString(device.mDisplayName);
            opened.sourceId = -1;
        }
        return opened;
    }
};

namespace {

QvxAudioVolumeProcessor storedVolume(DeviceSettingController& settings)
{
    const int db = int(AudioRules::volumePercentToDb(std::min(settings.getAudioLevel(), 100)));
    QvxAudioVolumeProcessor volume;
    volume.isDBMode = db > AudioRules::SilenceDb;
    if (volume.isDBMode)
        volume.db = float(db);
    else
        volume.volume = 0;
    volume.mute = settings.getAudioMute();
    return volume;
}

// Leaves the source's other processors as they are.
template <class AudioController>
QvxResult setVolume(const Controller::QvxSourceController& source, const QvxAudioVolumeProcessor& volume)
{
    const auto& controller = static_cast<const AudioController&>(source);
    Processor::QvxAudioProcessorParam processors;
    QvxResult result = controller.getAudioProcessorParam(processors);
    if (result == SUCCESS) result = processors.updateProcessor(volume);
    return result == SUCCESS ? controller.setAudioProcessorParam(processors) : result;
}

QString defaultSpeakerSdkId()
{
    for (const AudioDeviceInfo& speaker : DeviceManager::singleton()->getAudioSinkDeviceList())
        if (speaker.bIsDefault) return speaker.strId;
    return {};
}

} // namespace

AudioSources::AudioSources(std::shared_ptr<SdkGraph> graph, GraphSettings settings)
    : m_graph(std::move(graph)), m_settings(std::move(settings))
{
    const DeviceManager* const devices = DeviceManager::singleton();
    connect(devices, &DeviceManager::deviceChange_AfterDeviceControllerInit, this,
            &AudioSources::onDeviceChanged);
    connect(devices, &DeviceManager::signalDeviceChanged, this, &AudioSources::followDefaultSpeaker);
    connect(&m_graph->callbacks(), &SourceCallbacks::levelsMeasured, this, &AudioSources::onLevels,
            Qt::QueuedConnection);
}

QList<OrderedSourceInfo> AudioSources::ordered() const
{
    QList<OrderedSourceInfo> sources;
    for (const GraphAudioSourceInfo& record : m_records)
        sources.append({{.mZOrder = record.nOrder},
                        record.strDeviceName,
                        record.nSourceId,
                        record.strDeviceId,
                        record.nSourceType});
    std::ranges::stable_sort(sources, {}, [](const auto& source) { return source.overlayInfo.mZOrder; });
    return sources;
}

bool AudioSources::add(const QString& deviceId, GRAPH_SOURCE_TYPE type)
{
    if (deviceId.isEmpty() || (m_records.contains(deviceId) && !m_records[deviceId].bBuildFail)) return false;
    DeviceSettingController& settings = m_settings.audio(deviceId);
    GraphAudioSourceInfo record;
    record.strDeviceId = deviceId;
    record.nSourceType = type;
    record.bIsAutoSpeaker = deviceId == DefaultSpeakerId;
    record.strDeviceName =
        record.bIsAutoSpeaker ? QString(DEFAULT_AUDIO_OUTPUT_NAME) : settings.getDeviceName();
    record.strDevicePath = settings.getDevicePath();
    record.nOrder = settings.getOrder();
    if (record.nOrder < 0) record.nOrder = m_records.isEmpty() ? 1 : ordered().last().overlayInfo.mZOrder + 1;
    m_records.insert(deviceId, record);
    open(deviceId);
    return true;
}

bool AudioSources::remove(const QString& deviceId, bool deleteSetting)
{
    if (!m_records.contains(deviceId)) return false;
    const GraphAudioSourceInfo record = m_records.take(deviceId);
    m_attempts.remove(record.strDeviceId);
    close(record.nSourceId);
    if (deleteSetting) m_settings.audio(record.strDeviceId).removeSetting();
    emit removed(record.nSourceId);
    return true;
}

bool AudioSources::restoreOneOf(const QStringList& storedIds)
{
    for (const QString& deviceId : storedIds) {
        const int type = m_settings.audio(deviceId).getSceneChildType();
        const bool isAudio = type == GRAPH_SOURCE_AUDIO_DEVICE || type == GRAPH_SOURCE_DESKTOP_AUDIO;
        if (isAudio && !m_records.contains(deviceId) && add(deviceId, GRAPH_SOURCE_TYPE(type))) return true;
    }
    return false;
}

bool AudioSources::setLevel(const QString& deviceId, int percent)
{
    if (!m_records.contains(deviceId)) return false;
    m_settings.audio(deviceId).setAudioLevel(std::clamp(percent, 0, 100));
    applyVolume(deviceId);
    return true;
}

bool AudioSources::setMute(const QString& deviceId, bool mute)
{
    if (!m_records.contains(deviceId)) return false;
    m_settings.audio(deviceId).setAudioMute(mute);
    applyVolume(deviceId);
    return true;
}

void AudioSources::open(const QString& deviceId)
{
    GraphAudioSourceInfo& record = m_records[deviceId];
    close(std::exchange(record.nSourceId, -1));
    record.bBuildFail = false;
    if (record.bIsAutoSpeaker) m_defaultSpeaker = defaultSpeakerSdkId();

    // The queue keeps the graph alive while the job runs.
    const auto job = [graph = m_graph.get(), type = record.nSourceType,
                      sdkId = record.bIsAutoSpeaker ? m_defaultSpeaker : deviceId,
                      volume = storedVolume(m_settings.audio(deviceId))](SdkGraph::QvxGraph&) {
        if (type == GRAPH_SOURCE_DESKTOP_AUDIO)
            return Opened::open<QvxDesktopAudioSourceProperty>(*graph, QvxDeviceManager::getAudioSinkDevice,
                                                               sdkId, volume);
        return Opened::open<QvxAudioSourceProperty>(*graph, QvxDeviceManager::getAudioSourceDevice, sdkId,
                                                    volume);
    };
    const int attempt = m_attempts[deviceId] = ++m_lastAttempt;
    m_graph->post(job, this, [this, deviceId, attempt](const Opened& result) {
        finishOpening(deviceId, attempt, result);
    });
}

void AudioSources::finishOpening(const QString& deviceId, int attempt, const Opened& result)
{
    if (m_attempts.value(deviceId) != attempt) return close(result.sourceId);
    GraphAudioSourceInfo& record = m_records[deviceId];
    record.nSourceId = result.sourceId;
    record.bBuildFail = result.sourceId < 0;
    record.nChannel = result.channels;
    record.nSampleRate = result.sampleRate;
    if (!result.device.mId.isEmpty()) {
        record.strDevicePath = toQString(result.device.mPath);
        record.strContainerId = toQString(result.device.mContainerId);
        if (!record.bIsAutoSpeaker) record.strDeviceName = toQString(result.device.mDisplayName);
    }
    if (deviceId != NoDefaultMicId) store(record);
    applyVolume(deviceId); // it may have changed while the device was being opened
    emit opened(GraphAudioSourceInfo(record));
}

void AudioSources::close(int sourceId)
{
    if (sourceId < 0) return;
    m_graph->post([sourceId](SdkGraph::QvxGraph& api) {
        if (const QvxResult result = api.removeSource(sourceId); result != SUCCESS)
            UI_LOG(Error) << "removeSource fail, result =" << result;
    });
}

void AudioSources::store(const GraphAudioSourceInfo& record) const
{
    DeviceSettingController& settings = m_settings.audio(record.strDeviceId);
    settings.setSceneChildType(record.nSourceType);
    settings.setAudioDeviceId(record.strDeviceId);
    settings.setDeviceName(record.strDeviceName);
    settings.setDevicePath(record.strDevicePath);
    settings.setOrder(record.nOrder);
    if (record.nSourceType == GRAPH_SOURCE_DESKTOP_AUDIO) settings.setIsAutoSpeaker(record.bIsAutoSpeaker);
}

void AudioSources::applyVolume(const QString& deviceId)
{
    const int sourceId = m_records[deviceId].nSourceId;
    const auto* const controller = sourceId < 0 ? nullptr : m_graph->api().getSourceController(sourceId);
    if (!controller) return;
    const QvxAudioVolumeProcessor volume = storedVolume(m_settings.audio(deviceId));
    const std::lock_guard lock(m_graph->processorMutex());
    const QvxResult result = controller->mType == SOURCE_TYPE_DESKTOP_AUDIO
                                 ? setVolume<Controller::QvxDesktopAudioSourceController>(*controller, volume)
                                 : setVolume<Controller::QvxAudioSourceController>(*controller, volume);
    if (result != SUCCESS) UI_LOG(Error) << "Cannot set the volume of" << deviceId << "result =" << result;
}

// Opening a device that has just left fails, which turns the record into a failed one.
void AudioSources::onDeviceChanged(bool, Device::QvxDeviceType type, const QString& id)
{
    const bool isSink = type == Device::DEVICE_TYPE_AUDIO_SINK;
    const auto record = m_records.constFind(id);
    if (record != m_records.cend() && isSink == (record->nSourceType == GRAPH_SOURCE_DESKTOP_AUDIO)) open(id);
    if (isSink && id == m_defaultSpeaker && m_records.contains(DefaultSpeakerId)) open(DefaultSpeakerId);
}

void AudioSources::followDefaultSpeaker()
{
    if (m_records.contains(DefaultSpeakerId) && defaultSpeakerSdkId() != m_defaultSpeaker)
        open(DefaultSpeakerId);
}

void AudioSources::onLevels(int sourceId, const QList<double>& levels)
{
    const auto record =
        std::ranges::find(std::as_const(m_records), sourceId, &GraphAudioSourceInfo::nSourceId);
    if (record != m_records.cend()) emit levelsMeasured(QString(record->strDeviceId), levels);
}
