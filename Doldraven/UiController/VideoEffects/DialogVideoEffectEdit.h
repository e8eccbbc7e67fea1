// Edits a camera of the edited scene: which device it is and in what mode, its video effects and its own
// controls. While the device is missing, another one can be chosen.
#pragma once
#include "Doldraven/UiController/VideoEffects/CameraEffectDialog.h"

class WidgetDeviceSetting;

class DialogVideoEffectEdit : public CameraEffectDialog {
    Q_OBJECT
public:
    explicit DialogVideoEffectEdit(QWidget* parent);

    void done(int result) override;

protected:
    bool isOffered(const IPluginInterface& plugin) const override;
    void bindOwnPlugins(const EffectTarget& target) override;

private:
    DialogVideoEffectEdit(WidgetDeviceSetting* devicePage, QWidget* parent);

    WidgetDeviceSetting* const m_devicePage;
};
