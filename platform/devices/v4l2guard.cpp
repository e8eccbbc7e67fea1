#include "platform/devices/v4l2guard.h"
#include <algorithm>
#include <cerrno>
#include <cstdarg>
#include <cstdint>
#include <link.h>
#include <linux/videodev2.h>
#include <span>
#include <sys/ioctl.h>
#include <sys/mman.h>
#include <unistd.h>

namespace vc::devices {
namespace {

int guardedIoctl(int fd, unsigned long request, ...)
{
    va_list list;
    va_start(list, request);
    void* const argument = va_arg(list, void*);
    va_end(list);
    const int result = ioctl(fd, request, argument);
    if (result < 0 && errno == ENODEV && request == VIDIOC_QUERYCTRL) errno = EINVAL;
    return result;
}

// The part of a loaded library that the dynamic linker fills with addresses and then makes read-only.
std::span<void*> relocatedData(const std::string& file)
{
    struct Search {
        const std::string& file;
        std::span<void*> words;
    } search{file, {}};
    dl_iterate_phdr(
        [](dl_phdr_info* library, std::size_t, void* data) {
            auto& search = *static_cast<Search*>(data);
            if (search.file != library->dlpi_name) return 0;
            for (const ElfW(Phdr) & segment : std::span(library->dlpi_phdr, library->dlpi_phnum))
                if (segment.p_type == PT_GNU_RELRO)
                    search.words = {reinterpret_cast<void**>(library->dlpi_addr + segment.p_vaddr),
                                    segment.p_memsz / sizeof(void*)};
            return 1;
        },
        &search);
    return search.words;
}

} // namespace

// The plug-in has no hook for this, but it calls ioctl() only through an address in its global offset table.
bool guardControlQueries(const std::string& pluginFile)
{
    const std::span<void*> words = relocatedData(pluginFile);
    const auto entry = std::ranges::find(words, reinterpret_cast<void*>(&ioctl));
    if (entry == words.end()) return false;

    const std::uintptr_t pageSize = sysconf(_SC_PAGESIZE);
    const auto pageOf = [=](void** word) {
        return reinterpret_cast<void*>(reinterpret_cast<std::uintptr_t>(word) & ~(pageSize - 1));
    };
    void* const page = pageOf(&*entry);
    if (mprotect(page, pageSize, PROT_READ | PROT_WRITE) != 0) return false;
    *entry = reinterpret_cast<void*>(&guardedIoctl);
    // A last page that is shared with ordinary data was never read-only.
    if (page != pageOf(words.data() + words.size())) mprotect(page, pageSize, PROT_READ);
    return true;
}

} // namespace vc::devices
