// The microphones and desktop-audio sources of one graph, with their stored volume and their levels.
//
// A record exists as soon as add() returns; the device is opened on the graph's worker, and opened() follows.
// A source whose device is unplugged stays as a failed record and is opened again when the device returns.
// The source DefaultSpeakerId captures whichever output is the system's default.
#pragma once
#include "Doldraven/Manager/Graph/GraphSettings.h"
#include "Doldraven/Manager/GraphTypes.h"
#include <QMap>
#include <QObject>
#include <memory>

class SdkGraph;

class AudioSources : public QObject {
    Q_OBJECT

public:
    AudioSources(std::shared_ptr<SdkGraph> graph, GraphSettings settings);

    const QMap<QString, GraphAudioSourceInfo>& records() const { return m_records; }
    QList<OrderedSourceInfo> ordered() const;

    // Returns false when the source works or is being opened; a failed one is tried again.
    bool add(const QString& deviceId, GRAPH_SOURCE_TYPE type);
    bool remove(const QString& deviceId, bool deleteSetting);
    bool restoreOneOf(const QStringList& storedIds); // false when there is none left to add

    bool setLevel(const QString& deviceId, int percent);
    bool setMute(const QString& deviceId, bool mute);

signals:
    // `record.bBuildFail` tells whether it worked.
    void opened(const GraphAudioSourceInfo& record);
    void removed(int sourceId);
    void levelsMeasured(const QString& deviceId, const QList<double>& levels);

private:
    struct Opened;

    void open(const QString& deviceId);
    void finishOpening(const QString& deviceId, int attempt, const Opened& result);
    void close(int sourceId);
    void store(const GraphAudioSourceInfo& record) const;
    void applyVolume(const QString& deviceId);

    void onDeviceChanged(bool insert, QVXSDK::Device::QvxDeviceType type, const QString& id);
    void followDefaultSpeaker();
    void onLevels(int sourceId, const QList<double>& levels);

    std::shared_ptr<SdkGraph> m_graph;
    const GraphSettings m_settings;
    QMap<QString, GraphAudioSourceInfo> m_records;
    QMap<QString, int> m_attempts; // the latest attempt to open each device; older results are discarded
    int m_lastAttempt = 0;
    QString m_defaultSpeaker; // the SDK's id of the output that DefaultSpeakerId captures
};
