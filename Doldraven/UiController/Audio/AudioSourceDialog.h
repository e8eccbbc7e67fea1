// The common part of the settings of a microphone and of a speaker source: the device, the volume, mute and
// monitoring. Every change applies at once. The dialog never changes the device by itself: one that is
// unplugged stays chosen and is marked as such. It closes when its source is removed.
#pragma once
#include "Doldraven/Manager/Editors/AudioEditor.h"
#include "ui/FramelessDialog.h"

class QCheckBox;
class QComboBox;
class QLabel;
class QSlider;
class QVBoxLayout;

class AudioSourceDialog : public FramelessDialog {
    Q_OBJECT

signals:
    // The dialog shows another device, or the devices have changed.
    void deviceShown(const QString& deviceId);

protected:
    AudioSourceDialog(const AudioEditor& source, GRAPH_SOURCE_TYPE type, QWidget* parent);

    QVBoxLayout* form() const { return m_form; }
    void showError(const QString& text); // an empty text removes it

private:
    void createForm();
    void showDevices();
    void showSettings();
    void chooseDevice(const QString& deviceId);
    void replaceDevice(const QString& deviceId, const QList<AudioEditor>& duplicates);

    AudioEditor m_source;
    const GRAPH_SOURCE_TYPE m_type;
    QVBoxLayout* m_form = nullptr;
    QComboBox* m_devices = nullptr;
    QCheckBox* m_mute = nullptr;
    QSlider* m_volume = nullptr;
    QLabel* m_decibels = nullptr;
    QCheckBox* m_monitor = nullptr;
    QLabel* m_echoHint = nullptr;
    QLabel* m_error = nullptr;
};
