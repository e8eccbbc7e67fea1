// One microphone or desktop-audio source of a graph: its record, its SDK source and its stored settings.
//
// The bitstream endpoint of a Dolby card is captured beside the regular one by a companion, which shares the
// settings of its main source and emits no signals. The card sends on one of the two at a time.
#pragma once
#include "Doldraven/Manager/Audio/AudioSdk.h"
#include "Doldraven/Manager/Graph/GraphSettings.h"
#include "Doldraven/Manager/GraphTypes.h"
#include <QDeadlineTimer>
#include <QObject>
#include <memory>

class AudioEndpoint;

class AudioSource : public QObject {
    Q_OBJECT

public:
    // The device is opened by open().
    AudioSource(std::shared_ptr<SdkGraph> graph, GraphSettings settings, const GraphAudioSourceInfo& record,
                bool monitoringAllowed);
    // Leaves the SDK source to its graph; see remove().
    ~AudioSource() override;

    const GraphAudioSourceInfo& record() const { return m_record; }
    bool isCompanion() const { return !m_record.strMainDeviceId.isEmpty(); }
    const QString& graphId() const { return m_settings.graphId; }
    AudioSource* companion() const { return m_companion.get(); }
    DeviceSettingController& settings() const;
    // The id under which DeviceManager lists the device that a source captures.
    static QString attachedIdOf(const QString& deviceId);

    // Opens the device on the graph's worker, after closing it. opened() follows.
    void open();
    void markFailed();
    // Removes the SDK source. A copy in another graph takes the device over.
    void remove();
    // The same while the graph is destroyed, which removes all but the copies.
    void abandon();
    // Adds the bitstream endpoint with this id, or drops the companion for an empty one.
    void setCompanion(const QString& deviceId);
    void inheritSettings(const AudioSource& original);

    void setOrder(int order);
    // These two change all sources that share the device.
    void changeVolume(const std::function<void(DeviceSettingController&)>& write);
    void setMonitor(bool monitor);
    void setMonitoringAllowed(bool allowed);
    void applyVolume();
    void applyMonitor();
    // Returns false if the levels are those of another source.
    bool takeLevels(int sourceId, QList<double> levels);

signals:
    // `record.bBuildFail` tells whether it worked. Also emitted when the source stops working. A receiver may
    // delete the source.
    void opened(const GraphAudioSourceInfo& record);

private:
    std::function<AudioSdk::Opened()> opener(const AudioSource* original) const;
    void finishOpening(const AudioSdk::Opened& result);
    void close();
    void describe(const AudioDeviceInfo& device);
    void store() const;

    const std::shared_ptr<SdkGraph> m_graph;
    const GraphSettings m_settings;
    AudioEndpoint& m_endpoint;
    GraphAudioSourceInfo m_record;
    std::unique_ptr<AudioSource> m_companion;

    int m_lastAttempt = 0;
    int m_attempt = 0;                    // results of earlier attempts to open the device are discarded
    std::shared_ptr<SdkGraph> m_original; // keeps the graph alive that a copy reads from
    bool m_monitoringAllowed;
    bool m_monitored = false;
    bool m_isDouble = false;
    QList<double> m_companionLevels; // the latest; a companion sends none while the input is PCM
    QDeadlineTimer m_companionLevelsExpire{0};
};
