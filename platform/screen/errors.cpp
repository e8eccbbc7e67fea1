#include "platform/screen/screen.h"
#include <X11/Xlib.h>
#include <cstdio>

namespace vc::screen {

void surviveXErrors()
{
    XSetErrorHandler([](Display* display, XErrorEvent* error) {
        char text[128] = "";
        XGetErrorText(display, error->error_code, text, sizeof text);
        std::fprintf(stderr, "X error: %s (request %d.%d, resource 0x%lx)\n", text, error->request_code,
                     error->minor_code, error->resourceid);
        return 0;
    });
}

} // namespace vc::screen
