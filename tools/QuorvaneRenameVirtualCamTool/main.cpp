// QuorvaneRenameVirtualCamTool [NAME [PROGRAM_FOLDER]]
// Changes the name under which other programs list the virtual camera. Without arguments it restores the
// built-in name; the folder defaults to the current one.
#include "filters/QorvSource/name.h"
#include "filters/virtualcamera.h"
#include <cstdio>

using namespace vc::virtualcamera;

enum ExitCode { Renamed = 0, NotStored = -1, NotRegistered = -4 };

int main(int count, char** arguments)
{
    if (!storeDisplayName(count > 2 ? arguments[2] : ".", count > 1 ? arguments[1] : cameraId)) {
        std::fputs(
            "The camera was not renamed: the name needs 1 to 259 printable characters, and the program "
            "folder a folder \"Filters\".\n",
            stderr);
        return NotStored;
    }
    if (!HostRegistration::requestReload()) {
        std::fputs("The name was stored, but the running camera did not take it over.\n", stderr);
        return NotRegistered;
    }
    return Renamed;
}
