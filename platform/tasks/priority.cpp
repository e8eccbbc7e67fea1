#include "platform/tasks/priority.h"
#include <sys/resource.h>
#include <sys/syscall.h>
#include <unistd.h>

namespace vc::tasks {
namespace {

// The kernel's <linux/ioprio.h> does not compile as C++ in every version.
constexpr int ioprioWhoProcess = 1, ioprioIdle = 3 << 13;

} // namespace

void yieldToOthers()
{
    constexpr int lowest = 19, thisThread = 0;
    ::setpriority(PRIO_PROCESS, id_t(::syscall(SYS_gettid)), lowest);
    ::syscall(SYS_ioprio_set, ioprioWhoProcess, thisThread, ioprioIdle);
}

} // namespace vc::tasks
