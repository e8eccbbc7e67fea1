// Introduces the director mode with a looping animation and an explanation. Run it with exec().
#pragma once
#include "ui/FramelessDialog.h"

class VC_API DialogInstructions : public FramelessDialog {
    Q_OBJECT
public:
    explicit DialogInstructions(QWidget* parent = nullptr);
};
