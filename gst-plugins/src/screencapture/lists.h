// The monitor and window lists in the form that qvxscsrc exposes, and matching a window by its names.
#pragma once
#include "platform/screen/screen.h"
#include <glib.h>
#include <string>
#include <vector>

namespace vc::screencapture {

// Decodes a text property: native-endian UTF-16, up to its terminator or its end.
using Bytes = std::vector<guint8>;

GQueue* listWindows();
GQueue* listMonitors();
void freeWindows(GQueue* list);
void freeMonitors(GQueue* list);

// Whether the texts match the window's list entry, in which long ones are truncated.
bool isOwnedBy(const screen::Window& window, const Bytes& owner);
bool isNamed(const screen::Window& window, const Bytes& owner, const Bytes& title);

} // namespace vc::screencapture
