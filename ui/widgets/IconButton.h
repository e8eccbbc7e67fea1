// A square button that shows only an icon; its tool tip says what it does.
//
//     QPushButton* restore = iconButton("restoreButton", "groupBtn", "LAB_RESTORE_DEFAULT", "ic_default");
//
// Without a name for the icon, the style sheet chooses it. Enter presses the button only if it has the focus.
#pragma once
#include "platform/api.h"
#include <QPushButton>

VC_API QPushButton* iconButton(const QString& objectName, const QString& cssClass, const QString& toolTipId,
                               const QString& icon = {});
