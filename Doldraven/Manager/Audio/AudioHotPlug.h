// Keeps the audio sources of one graph in step with their devices. It reopens a source when its device
// returns, when the default output becomes another one and when a card's input changes its format, and it
// retries every 3 s a source that has failed although its device is there, or that could not be monitored.
#pragma once
#include "Doldraven/Manager/DeviceManager.h"
#include "Doldraven/Manager/GraphTypes.h"
#include <QTimer>
#include <map>

class AudioSources;
class SourceCallbacks;

class AudioHotPlug : public QObject {
public:
    // `sources` must outlive this object.
    AudioHotPlug(AudioSources& sources, const SourceCallbacks& callbacks);
    ~AudioHotPlug() override;

    // The format of an audio output changed.
    void onNeedUpdateAudioSpeaker(const QString& deviceId);
    void setIgnoreAudioInsert(bool ignore) { m_ignoreAudioInsert = ignore; }

private:
    void onDeviceChanged(bool insert, QVXSDK::Device::QvxDeviceType type, const QString& id);
    void onArrived(const AudioDeviceInfo& device);
    bool needWaitAudioDeviceReady(const AudioDeviceInfo& device);
    void onOpened(const GraphAudioSourceInfo& record);
    void onSourceLost(int sourceId);
    void followDefaultSpeaker();
    void followInputSignal(const QString& videoDeviceId);
    void retryFailedSources();

    AudioSources& m_sources;
    std::map<QString, QTimer> m_siblingTimeouts; // by the id of a regular endpoint that has returned alone
    QString m_defaultSpeaker;
    QTimer m_retryTimer;
    bool m_ignoreAudioInsert = false;
};
