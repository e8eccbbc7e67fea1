#include "platform/log/log.h"
#include "platform/screen/screen.h"
#include <X11/Xlib.h>
#include <X11/extensions/XInput2.h>
#include <X11/extensions/XShm.h>
#include <atomic>
#include <mutex>

namespace vc::screen {
namespace {

// libXext and libXi each free a global table, without a lock, when the last display that uses it closes, and
// crash if another thread opens one just then. Every preview opens a display of its own and uses both, so one
// display stays open for good.
Display* pinExtensionTables()
{
    Display* const display = XOpenDisplay(nullptr);
    if (!display) return nullptr;
    XShmQueryExtension(display);
    int major = 2, minor = 0;
    XIQueryVersion(display, &major, &minor);
    return display;
}

// Xlib loads its error messages on first use and grows a global table without a lock while it does. Previews
// whose windows close together get their first errors on several threads at once, which corrupts the heap.
void loadErrorMessages(Display* display)
{
    char text[128];
    XGetErrorText(display, BadWindow, text, sizeof text);
}

} // namespace

void surviveXErrors()
{
    static std::once_flag once;
    std::call_once(once, [] {
        if (Display* const pinned = pinExtensionTables()) loadErrorMessages(pinned);
    });
    XSetErrorHandler([](Display* display, XErrorEvent* error) {
        char text[128] = "";
        XGetErrorText(display, error->error_code, text, sizeof text);
        VC_LOG(Warning, "X error: %s (request %d.%d, resource 0x%lx)", text, error->request_code,
               error->minor_code, error->resourceid);
        return 0;
    });
}

void onServerLost(void (*handler)())
{
    static std::atomic<void (*)()> current;
    current = handler;
    XSetIOErrorHandler([](Display*) {
        current.load()();
        return 0;
    });
}

} // namespace vc::screen
