#include "Doldraven/Manager/Audio/NoiseWatch.h"
#include "Doldraven/Manager/Audio/AudioSources.h"
#include "Doldraven/Manager/Graph/SdkGraph.h"
#include "Doldraven/Manager/Graph/SourceCallbacks.h"
#include "Doldraven/Manager/Graph/SourceEvents.h"
#include "Doldraven/Util/Settings/GlobalSettingController.h"

namespace {

constexpr int SuppressionLatencyMs = 30;

bool isMicrophone(const GraphAudioSourceInfo& record)
{
    return record.nSourceType == GRAPH_SOURCE_AUDIO_DEVICE && record.strMainDeviceId.isEmpty();
}

} // namespace

NoiseWatch::NoiseWatch(AudioSources& sources, SdkGraph& graph) : m_sources(sources), m_graph(graph)
{
    connect(&m_sources, &AudioSources::opened, this, [this](const GraphAudioSourceInfo& record) {
        const QString& id = record.strDeviceId;
        if (isMicrophone(record))
            setNoiseRemoval(id, !record.bBuildFail && m_sources.settings(id).getIsEnableNoiseRemoval(0));
    });
    connect(&m_sources, &AudioSources::removed, this,
            [this](const GraphAudioSourceInfo& record) { setNoiseRemoval(record.strDeviceId, false); });
    connect(&m_graph.callbacks(), &SourceCallbacks::noiseDetected, this, &NoiseWatch::onNoise,
            Qt::QueuedConnection);
}

// On the worker, which may hold the graph's lock for as long as a device takes to open.
void NoiseWatch::updateDetectors()
{
    for (const GraphAudioSourceInfo& record : m_sources.records())
        if (isMicrophone(record))
            m_graph.post([graph = &m_graph, id = record.nSourceId, on = isWatched(record)](
                             SdkGraph::QvxGraph&) { AudioSdk::setNoiseDetector(*graph, id, on); });
}

void NoiseWatch::setNoiseRemoval(const QString& deviceId, bool enable)
{
    const bool wasUnused = m_suppressed.isEmpty();
    if (enable && m_sources.records().contains(deviceId))
        m_suppressed.insert(deviceId);
    else
        m_suppressed.remove(deviceId);
    updateDetectors();
    if (wasUnused != m_suppressed.isEmpty())
        emit mixerLatencyChanged(wasUnused ? SuppressionLatencyMs : MixerLatencyMs);
}

bool NoiseWatch::isWatched(const GraphAudioSourceInfo& record) const
{
    const auto* const global = GlobalSettingController::getInstance();
    const auto device = DeviceManager::singleton()->findAudioDevice(record.strDeviceId);
    return global->getAlwaysNoiseNotify() && global->getCurrentNoiseNotify() &&
           !m_suppressed.contains(record.strDeviceId) && device && AudioRules::isNoiseNotifyDevice(*device);
}

void NoiseWatch::onNoise(int sourceId)
{
    const auto records = m_sources.records();
    const auto noisy = std::ranges::find(records, sourceId, &GraphAudioSourceInfo::nSourceId);
    if (noisy != records.cend() && isWatched(*noisy))
        emit SourceEvents::singleton()->noiseDetected(noisy->strDeviceId, m_sources.graphId());
}
