// The settings of a microphone source and of a speaker source.
#pragma once
#include "Doldraven/Manager/SerialWorker.h"
#include "Doldraven/UiController/Audio/AudioSourceDialog.h"
#include <QTimer>

// For the UQ195 it also shows the pickup pattern and switches the clipping shield.
class DialogAudioSourceSetting : public AudioSourceDialog {
    Q_OBJECT
public:
    explicit DialogAudioSourceSetting(const AudioEditor& source, QWidget* parent = nullptr);

private:
    void showControlsOf(const QString& deviceId);
    void readControls();
    void setClippingShield(bool on);

    std::optional<AudioDeviceInfo> m_uq195; // while the source is one, and attached
    int m_generation = 0;                   // replies to earlier requests are out of date
    QWidget* m_patternRow;
    QLabel* m_pattern;
    QCheckBox* m_shield;
    QTimer m_hidTimer;
    SerialWorker m_worker;
};

class DialogAudioSpeakerSourceSetting : public AudioSourceDialog {
    Q_OBJECT
public:
    explicit DialogAudioSpeakerSourceSetting(const AudioEditor& source, QWidget* parent = nullptr);
};
