// The "Vertical Fit" popup: chooses how the selected camera, turned upright, fills a landscape canvas.
#pragma once
#include "Doldraven/UiController/Preview/ToolPopup.h"

class QComboBox;
class QSlider;

class DialogFillModeControl : public ToolPopup {
    Q_OBJECT
public:
    explicit DialogFillModeControl(QWidget* parent);

signals:
    void signalFillModeChanged();

private:
    void dialogUpdateUi() override;
    void restoreDefaults() override;
    QSlider* addSlider(const char* objectName, const char* nameId);
    void startMode(int mode);
    void applySliders();

    QComboBox* m_mode;
    QSlider* m_ratio;
    QSlider* m_level;
};
