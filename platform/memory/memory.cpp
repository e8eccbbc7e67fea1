#include "platform/memory/memory.h"
#include <malloc.h>

namespace vc::memory {

void trim()
{
    malloc_trim(0);
}

} // namespace vc::memory
