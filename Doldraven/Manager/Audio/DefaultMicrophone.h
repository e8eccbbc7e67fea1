// Chooses the microphone of the default audio graph. It tries the candidates in turn until one opens; when
// there is none it holds the placeholder NoDefaultMicId and takes the first microphone that arrives. The
// microphone that the user chose takes its place again as soon as it is there.
#pragma once
#include "Doldraven/Manager/Graph/GraphSettings.h"
#include "Doldraven/Manager/GraphTypes.h"
#include <QObject>
#include <QStringList>

class AudioReplacement;
class AudioSources;

class DefaultMicrophone : public QObject {
    Q_OBJECT

public:
    // `sources` and `replacement` must outlive this object.
    DefaultMicrophone(AudioSources& sources, AudioReplacement& replacement, GraphSettings settings);

    // Returns false when there is no microphone to try.
    bool choose();

signals:
    void arrived(const QString& deviceId); // in place of the placeholder or of one that was missing
    void failed();                         // no candidate could be opened
    void missing(const QString& name, const QString& replacement); // another one takes its place

private:
    void openCandidate();
    void onOpened(const GraphAudioSourceInfo& record);
    void takePlaceOfStored(const GraphAudioSourceInfo& record);
    void onReplaced(const QString& oldId, const QString& newId, bool success);
    void onDevicesChanged();

    AudioSources& m_sources;
    AudioReplacement& m_replacement;
    const GraphSettings m_settings;
    QString m_storedId;
    QStringList m_candidates; // the first one is being opened
    bool m_retrying = false;  // the candidates replace the placeholder; the user knows that it is there
};
