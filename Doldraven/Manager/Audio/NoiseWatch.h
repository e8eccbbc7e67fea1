// Listens for steady noise on the maker's microphones of one graph, as long as the user allows the notice and
// the source has no noise suppression. It also knows the mixer latency that noise suppression needs.
#pragma once
#include "Doldraven/Manager/GraphTypes.h"
#include <QObject>
#include <QSet>

class AudioSources;
class SdkGraph;

class NoiseWatch : public QObject {
    Q_OBJECT

public:
    static constexpr int MixerLatencyMs = 20;

    // Both must outlive this object.
    NoiseWatch(AudioSources& sources, SdkGraph& graph);

    void updateDetectors();
    void setNoiseRemoval(const QString& deviceId, bool enable);

signals:
    void mixerLatencyChanged(int milliseconds);

private:
    bool isWatched(const GraphAudioSourceInfo& record) const;
    void onNoise(int sourceId);

    AudioSources& m_sources;
    SdkGraph& m_graph;
    QSet<QString> m_suppressed; // device ids
};
