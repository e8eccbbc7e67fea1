// The desktop's lists in the form that qvxscsrc hands out, and the choice of a window by its names.
#pragma once
#include "platform/screen/screen.h"
#include <glib.h>
#include <string>
#include <vector>

namespace vc::screencapture {

// A text as the properties carry it: UTF-16 in the machine's byte order, up to its zero or its end.
using Bytes = std::vector<guint8>;

GQueue* listWindows();
GQueue* listMonitors();
void freeWindows(GQueue* list);
void freeMonitors(GQueue* list);

// Whether the texts are what the list says of the window (it cuts long ones).
bool isOwnedBy(const screen::Window& window, const Bytes& owner);
bool isNamed(const screen::Window& window, const Bytes& owner, const Bytes& title);

} // namespace vc::screencapture
