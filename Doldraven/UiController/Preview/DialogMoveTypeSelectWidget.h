// The popup that chooses what dragging in the preview moves: a source's frame, or the video inside it.
#pragma once
#include "Doldraven/UiController/Preview/ToolPopup.h"

class DialogMoveTypeSelectWidget : public ToolPopup {
    Q_OBJECT
public:
    explicit DialogMoveTypeSelectWidget(QWidget* parent);

    // True chooses the video inside the frame.
    void setCheckState(bool pan);

signals:
    void moveModeStateChanged(bool bIsOn);

private:
    void restoreDefaults() override;

    QPushButton* m_frame;
    QPushButton* m_video;
};
