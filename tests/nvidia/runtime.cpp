// Stands for the libraries that NVIDIA's SDKs depend on. They lie in the SDK folder, where the system's
// loader does not search.
#include "platform/api.h"

extern "C" VC_API int nvidiaRuntimeStatus()
{
    return 0;
}
