// Edits the background removal of a camera of the edited scene.
#pragma once
#include "Doldraven/UiController/VideoEffects/CameraEffectDialog.h"

class DialogAiBackgroundRemove : public CameraEffectDialog {
    Q_OBJECT
public:
    explicit DialogAiBackgroundRemove(QWidget* parent);
};
