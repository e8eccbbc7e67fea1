// The "Transform" popup: turns and mirrors the selected source.
#pragma once
#include "Doldraven/UiController/Preview/Orientation.h"
#include "Doldraven/UiController/Preview/ToolPopup.h"

struct OrderedSourceInfo;

class DialogVideoControl : public ToolPopup {
    Q_OBJECT
public:
    explicit DialogVideoControl(QWidget* parent);

signals:
    void videoStateChanged();

private:
    void restoreDefaults() override;
    void apply(Orientation::Step step);
    [[nodiscard]] bool orient(OrderedSourceInfo source, Orientation::Flip flip);
};
