// Puts another device in the place of an audio source. The old source goes only when the new one works, so a
// failure loses neither audio nor settings.
#pragma once
#include "Doldraven/Manager/GraphTypes.h"
#include <QMap>
#include <QObject>

class AudioSources;

class AudioReplacement : public QObject {
    Q_OBJECT

public:
    // `sources` must outlive this object.
    explicit AudioReplacement(AudioSources& sources);

    // Returns false when the old source is unknown or already being replaced, or the new one is in the graph.
    bool start(const QString& oldDeviceId, const QString& newDeviceId);

signals:
    void finished(const QString& oldDeviceId, const QString& newDeviceId, bool success);

private:
    void onOpened(const GraphAudioSourceInfo& record);
    void onRemoved(const GraphAudioSourceInfo& record);

    AudioSources& m_sources;
    QMap<QString, QString> m_oldIds; // by new id
};
