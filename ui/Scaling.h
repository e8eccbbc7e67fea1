// How large the windows are on desktops that scale: by a factor such as 1.25, or by larger text.
#pragma once
#include "platform/api.h"
#include <QSize>
#include <Qt>

namespace Scaling {

// Chooses how Qt rounds the desktop's factor, so that a window of the smallest size fits the screen. To be
// called before the QApplication exists, because Qt cannot change it later.
VC_API void fitToScreen(char* programName, QSize smallest);

// The rule behind it, for a screen of this many pixels.
VC_API Qt::HighDpiScaleFactorRoundingPolicy policyFor(double scale, QSize screen, QSize smallest);

// Lets the open windows follow when the user changes the desktop's factor or text size. To be called once.
VC_API void followDesktop();

} // namespace Scaling
