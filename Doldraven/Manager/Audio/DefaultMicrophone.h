// Chooses the microphone of the default audio graph. It tries the candidates in turn until one opens; when
// there is none it holds the placeholder NoDefaultMicId and takes the first microphone that arrives. When the
// stored one is missing, another one takes its place for good; see InheritedSettings.
#pragma once
#include "Doldraven/Manager/Graph/GraphSettings.h"
#include "Doldraven/Manager/GraphTypes.h"
#include <QObject>
#include <QStringList>

class AudioSources;

class DefaultMicrophone : public QObject {
    Q_OBJECT

public:
    // `sources` must outlive this object.
    DefaultMicrophone(AudioSources& sources, GraphSettings settings);

    // Returns false when there is no microphone to try.
    bool choose();

signals:
    void arrived(const QString& deviceId); // in place of the placeholder

private:
    void openCandidate();
    void onOpened(const GraphAudioSourceInfo& record);
    void takePlaceOfStored(const GraphAudioSourceInfo& record);

    AudioSources& m_sources;
    const GraphSettings m_settings;
    QString m_storedId;
    QStringList m_candidates; // the first one is being opened
    bool m_retrying = false;  // the candidates replace the placeholder; the user knows that it is there
};
