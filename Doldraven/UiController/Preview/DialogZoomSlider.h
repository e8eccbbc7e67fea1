// The zoom popup: sets the electronic zoom of the selected source, from 100 to 400 percent.
#pragma once
#include "Doldraven/UiController/Preview/ToolPopup.h"

class QBoxLayout;
class QSlider;

class DialogZoomSlider : public ToolPopup {
    Q_OBJECT
public:
    explicit DialogZoomSlider(QWidget* parent);

private:
    void dialogUpdateUi() override;
    void restoreDefaults() override;
    void addStepButton(QBoxLayout* row, bool zoomIn);
    void onZoomSliderValueChanged(int value);
    void showNumber();

    QSlider* m_slider;
    QLabel* m_number;
};
