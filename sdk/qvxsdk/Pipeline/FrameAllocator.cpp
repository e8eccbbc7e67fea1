#include "qvxsdk/Pipeline/FrameAllocator.h"
#include "platform/gst/ptr.h"
#include <cstdlib>
#include <cstring>
#include <mutex>
#include <sys/mman.h>

namespace QVXSDK {
namespace {

constexpr gsize hugePage = 2 << 20;

struct FrameAllocator {
    GstAllocator parent;
};
struct FrameAllocatorClass {
    GstAllocatorClass parent;
};

G_DEFINE_TYPE(FrameAllocator, qvx_frame_allocator, GST_TYPE_ALLOCATOR)

GstAllocator* systemAllocator = nullptr; // kept until the process ends

// The result is ordinary system memory either way, so this allocator is never asked to map or free it.
GstMemory* allocate(GstAllocator*, gsize size, GstAllocationParams* params)
{
    const gsize total = params->prefix + size + params->padding;
    void* block = nullptr;
    if (size < hugePage || posix_memalign(&block, hugePage, total) != 0)
        return gst_allocator_alloc(systemAllocator, size, params);
    madvise(block, total, MADV_HUGEPAGE); // a hint: the kernel may have huge pages turned off
    auto* const bytes = static_cast<guint8*>(block);
    if (params->flags & GST_MEMORY_FLAG_ZERO_PREFIXED) std::memset(bytes, 0, params->prefix);
    if (params->flags & GST_MEMORY_FLAG_ZERO_PADDED)
        std::memset(bytes + params->prefix + size, 0, params->padding);
    return gst_memory_new_wrapped(params->flags, block, total, params->prefix, size, block, std::free);
}

void qvx_frame_allocator_class_init(FrameAllocatorClass* type)
{
    type->parent.alloc = allocate;
}

void qvx_frame_allocator_init(FrameAllocator*) {}

} // namespace

void installFrameAllocator()
{
    static std::once_flag once;
    std::call_once(once, [] {
        systemAllocator = gst_allocator_find(GST_ALLOCATOR_SYSMEM);
        gpointer const allocator = gst_object_ref_sink(g_object_new(qvx_frame_allocator_get_type(), nullptr));
        GST_OBJECT_FLAG_SET(allocator, GST_OBJECT_FLAG_MAY_BE_LEAKED);
        gst_allocator_set_default(GST_ALLOCATOR(allocator));
    });
}

} // namespace QVXSDK
