// The microphones and desktop-audio sources of one graph.
//
// A record exists as soon as add() returns; the device is opened on the graph's worker, and opened() follows.
// A source whose device is missing stays as a failed record. AudioHotPlug decides when to try it again.
#pragma once
#include "Doldraven/Manager/Audio/AudioSource.h"
#include <map>

class AudioSources : public QObject {
    Q_OBJECT

public:
    AudioSources(std::shared_ptr<SdkGraph> graph, GraphSettings settings);
    ~AudioSources() override;

    const QString& graphId() const { return m_settings.graphId; }
    // By device id. Includes the companions of Dolby cards (see AudioSource), which ordered() leaves out.
    QMap<QString, GraphAudioSourceInfo> records() const;
    QList<OrderedSourceInfo> ordered() const;
    // A companion has those of its main source.
    DeviceSettingController& settings(const QString& deviceId) const;

    // Returns false when the source works or is being opened; a failed one is tried again. An order of -1
    // means the stored one, else the last.
    bool add(const QString& deviceId, GRAPH_SOURCE_TYPE type, int order = -1);
    // With `deleteSetting`, the later sources move up.
    bool remove(const QString& deviceId, bool deleteSetting);
    bool restoreOneOf(const QStringList& storedIds); // false when there is none left to add
    bool reopen(const QString& deviceId);
    void markFailed(const QString& deviceId);
    // Adds the bitstream endpoint that has arrived for this source, or drops the one that is gone.
    void updateCompanion(const QString& deviceId);

    bool setOrder(const QString& deviceId, int order);
    bool setLevel(const QString& deviceId, int percent);
    bool setMute(const QString& deviceId, bool mute);
    bool setMonitor(const QString& deviceId, bool monitor);
    // While this is off, no source plays on the default output, whatever is stored.
    void setMonitoringAllowed(bool allowed);
    void retryMonitors(); // those that could not connect to the output
    // Whether viewers of this graph hear the default output, and with it whatever is monitored.
    static bool monitoringEchoes(const QString& graphId);

signals:
    void opened(const GraphAudioSourceInfo& record); // see AudioSource
    void removed(const GraphAudioSourceInfo& record);

private:
    AudioSource* find(const QString& deviceId) const; // may be a companion
    void onLevels(int sourceId, const QList<double>& levels);

    const std::shared_ptr<SdkGraph> m_graph;
    const GraphSettings m_settings;
    std::map<QString, std::unique_ptr<AudioSource>> m_sources; // without companions
    bool m_monitoringAllowed = false;
};
