#include "platform/log/log.h"
#include "platform/screen/screen.h"
#include <X11/Xlib.h>

namespace vc::screen {

void surviveXErrors()
{
    XSetErrorHandler([](Display* display, XErrorEvent* error) {
        char text[128] = "";
        XGetErrorText(display, error->error_code, text, sizeof text);
        VC_LOG(Warning, "X error: %s (request %d.%d, resource 0x%lx)", text, error->request_code,
               error->minor_code, error->resourceid);
        return 0;
    });
}

} // namespace vc::screen
