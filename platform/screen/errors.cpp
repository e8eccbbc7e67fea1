#include "platform/log/log.h"
#include "platform/screen/screen.h"
#include <X11/Xlib.h>
#include <X11/extensions/XShm.h>

namespace vc::screen {
namespace {

// libXext frees a global table, without a lock, when the last display that uses it closes, and crashes if
// another thread opens one just then. Every preview opens a display of its own, so one stays open for good.
Display* pinExtensionTable()
{
    Display* const display = XOpenDisplay(nullptr);
    if (display) XShmQueryExtension(display);
    return display;
}

} // namespace

void surviveXErrors()
{
    [[maybe_unused]] static Display* const pinned = pinExtensionTable();
    XSetErrorHandler([](Display* display, XErrorEvent* error) {
        char text[128] = "";
        XGetErrorText(display, error->error_code, text, sizeof text);
        VC_LOG(Warning, "X error: %s (request %d.%d, resource 0x%lx)", text, error->request_code,
               error->minor_code, error->resourceid);
        return 0;
    });
}

} // namespace vc::screen
