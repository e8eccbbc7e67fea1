// The microphones and desktop-audio sources of one graph: their records, stored settings and levels.
//
// A record exists as soon as add() returns; the device is opened on the graph's worker, and opened() follows.
// A source whose device is missing stays as a failed record. AudioHotPlug decides when to try it again.
//
// A Dolby card has two peculiarities. Its bitstream endpoint is captured beside the regular one as a
// companion record, which shares the regular one's settings and emits no signals of its own. And only one
// graph opens the card; the others hold copies, which share its level, mute and monitor setting and
// of which one takes the card over when the original is removed.
#pragma once
#include "Doldraven/Manager/Audio/AudioSdk.h"
#include "Doldraven/Manager/Graph/GraphSettings.h"
#include "Doldraven/Manager/GraphTypes.h"
#include <QDeadlineTimer>
#include <QMap>
#include <QObject>
#include <memory>

class AudioSources : public QObject {
    Q_OBJECT

public:
    AudioSources(std::shared_ptr<SdkGraph> graph, GraphSettings settings);
    ~AudioSources() override;

    const QMap<QString, GraphAudioSourceInfo>& records() const { return m_records; }
    QList<OrderedSourceInfo> ordered() const; // without companions
    DeviceSettingController& settings(const QString& deviceId) const;
    // The id under which DeviceManager lists the device that a source captures.
    static QString attachedIdOf(const QString& deviceId);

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
    // Some graph captures the default output, so whatever is monitored is in its mix a second time.
    static bool monitoringEchoes();

signals:
    // `record.bBuildFail` tells whether it worked. Also emitted when a source stops working.
    void opened(const GraphAudioSourceInfo& record);
    void removed(const GraphAudioSourceInfo& record);
    void settingsChanged(const QString& deviceId);
    void levelsMeasured(const QString& deviceId, const QList<double>& levels);

private:
    // What a record has beside its public values.
    struct Link {
        int attempt = 0;                    // results of earlier attempts to open the device are discarded
        std::shared_ptr<SdkGraph> original; // keeps the graph alive that a copy reads from
        bool monitored = false;
        QList<double> levels; // the latest of a companion, which sends none while the input is PCM
        QDeadlineTimer levelsExpire{0};
    };

    void open(const QString& deviceId);
    void describe(GraphAudioSourceInfo& record, const AudioDeviceInfo& device) const;
    void finishOpening(const QString& deviceId, const AudioSdk::Opened& result);
    void close(const QString& deviceId);
    void removeFromSdk(int sourceId, std::shared_ptr<SdkGraph> original);
    void erase(const QString& deviceId);
    void store(const GraphAudioSourceInfo& record) const;
    QString companionOf(const QString& deviceId) const;

    AudioSources* originalOf(const QString& deviceId) const;
    QList<AudioSources*> sharersOf(const QString& deviceId);
    void reopenCopies(const QString& deviceId);
    void handOver(const QString& deviceId);

    bool change(const QString& deviceId, const std::function<void(DeviceSettingController&)>& write);
    AudioSdk::Volume volumeOf(const QString& deviceId) const;
    void applyVolume(const QString& deviceId);
    void applyMonitor(const QString& deviceId);
    void onLevels(int sourceId, QList<double> levels);

    std::shared_ptr<SdkGraph> m_graph;
    const GraphSettings m_settings;
    QMap<QString, GraphAudioSourceInfo> m_records;
    QMap<QString, Link> m_links;
    int m_lastAttempt = 0;
    bool m_monitoringAllowed = false;
};
