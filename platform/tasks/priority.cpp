#include "platform/tasks/priority.h"
#include <linux/ioprio.h>
#include <sys/resource.h>
#include <sys/syscall.h>
#include <unistd.h>

namespace vc::tasks {

void yieldToOthers()
{
    constexpr int lowest = 19, thisThread = 0;
    ::setpriority(PRIO_PROCESS, id_t(::syscall(SYS_gettid)), lowest);
    ::syscall(SYS_ioprio_set, IOPRIO_WHO_PROCESS, thisThread, IOPRIO_PRIO_VALUE(IOPRIO_CLASS_IDLE, 0));
}

} // namespace vc::tasks
