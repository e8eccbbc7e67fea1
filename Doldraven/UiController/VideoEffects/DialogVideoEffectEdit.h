// Edits a camera of the edited scene: its video effects and its own controls.
#pragma once
#include "Doldraven/UiController/VideoEffects/CameraEffectDialog.h"

class DialogVideoEffectEdit : public CameraEffectDialog {
    Q_OBJECT
public:
    explicit DialogVideoEffectEdit(QWidget* parent);

    void done(int result) override;

protected:
    void showEvent(QShowEvent* event) override;

private:
    void exchangePairedAudio();

    QString m_firstDeviceId;
    QString m_pairedAudioId; // the audio input that was added with that camera
};
