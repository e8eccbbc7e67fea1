// The frame of all dialogs. FramelessDialog has it by itself; Qt's own dialogs, such as QFileDialog, get it
// here.
#pragma once
#include "platform/api.h"

class QDialog;
class QLabel;
class QPushButton;
class QWidget;

namespace DialogFrame {

// Call this last before the dialog opens, because it takes over the title and the buttons.
VC_API void addTo(QDialog& dialog);

struct TitleBar {
    QWidget* bar;
    QLabel* title;
    QPushButton* closeButton;
};

// A bar that drags the dialog. Its button rejects the dialog.
TitleBar createTitleBar(QDialog* dialog);

} // namespace DialogFrame
