// Chooses a camera or capture card from those that are attached, and whether its own audio is added too.
#pragma once
#include "Doldraven/UiController/Sources/Forms/SourceForm.h"

class QCheckBox;
class QLabel;
class QListWidget;

class CameraForm : public SourceForm {
    Q_OBJECT
public:
    CameraForm();

    // Whether a camera is attached that the edited scene does not show yet.
    static bool hasCameraToAdd();

    bool isComplete() const override;
    QString addTo(const SceneEditor& scene) override;

private:
    // Cameras are edited in another dialog.
    void load(DeviceSettingController&, const GraphVideoSourceInfo&) override {}
    bool applyEdit() override { return false; }

    QString chosenId() const;
    void updateList();
    void updateAudioBox();

    QListWidget* m_list;
    QCheckBox* m_addAudio;
    QLabel* m_hint;
};
