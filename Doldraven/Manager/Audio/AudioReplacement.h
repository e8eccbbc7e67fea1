// Puts another device in the place of an audio source. The old source goes only when the new one works, so a
// failure loses neither audio nor settings.
#pragma once
#include "Doldraven/Manager/GraphTypes.h"
#include <QMap>
#include <QObject>
#include <functional>

class AudioSources;

class AudioReplacement : public QObject {
public:
    using Done = std::function<void(bool success)>; // may be empty

    // `sources` must outlive this object.
    explicit AudioReplacement(AudioSources& sources);

    // Returns false when the old source is unknown or already being replaced, or the new one is in the graph.
    bool start(const QString& oldDeviceId, const QString& newDeviceId, Done done);

private:
    struct Pending {
        QString oldDeviceId;
        Done done;
    };

    void onOpened(const GraphAudioSourceInfo& record);
    void onRemoved(const GraphAudioSourceInfo& record);

    AudioSources& m_sources;
    QMap<QString, Pending> m_pending; // by new id
};
