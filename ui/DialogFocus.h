// Hands the keyboard back to an open dialog when a click has given it to a window that the dialog blocks:
// some window managers do that, and Qt leaves it there. Call this once, after the QApplication was created.
#pragma once
#include "platform/api.h"

VC_API void keepKeyboardInDialogs();
