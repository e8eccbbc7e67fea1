// Adds a microphone, the audio of a capture card, or what an audio output plays, to one scene.
#pragma once
#include "ui/FramelessDialog.h"

class QLabel;
class QListWidget;

class DialogAddAudioSourceWindow : public FramelessDialog {
    Q_OBJECT
public:
    explicit DialogAddAudioSourceWindow(const QString& graphId, QWidget* parent = nullptr);

    void accept() override;

private:
    void listDevices();
    void showHint();

    const QString m_graphId;
    QListWidget* m_devices;
    QLabel* m_hint;
    QPushButton* m_okButton;
};
