#include "qvxsdk/Pipeline/FrameAllocator.h"
#include "platform/gst/ptr.h"
#include "platform/memory/memory.h"
#include <algorithm>
#include <cstring>
#include <list>
#include <memory>
#include <mutex>

namespace QVXSDK {
namespace {

constexpr gsize smallestFrame = 128 << 10; // malloc reuses smaller blocks by itself
constexpr gsize mostKept = 128 << 20;      // of free frames: four of 4K in BGRA

using vc::memory::Frame;
using FramePtr = std::unique_ptr<Frame>;

// Thread-safe.
class FreeFrames {
public:
    // Prefers the frame that was freed last, which may still be in the processor's cache. Encoded frames
    // differ in size, so one that is a little larger will do.
    FramePtr take(gsize size)
    {
        const std::lock_guard lock(mLock);
        const auto fits = [size](const FramePtr& each) {
            return each->size() >= size && each->size() - size <= size / 4;
        };
        const auto found = std::find_if(mFrames.begin(), mFrames.end(), fits);
        if (found == mFrames.end()) return nullptr;
        FramePtr frame = std::move(*found);
        mFrames.erase(found);
        mBytes -= frame->size();
        return frame;
    }

    // When there are too many, drops those that were not needed for the longest time.
    void keep(FramePtr frame)
    {
        std::list<FramePtr> dropped; // outlives the lock
        const std::lock_guard lock(mLock);
        mBytes += frame->size();
        mFrames.push_front(std::move(frame));
        while (mBytes > mostKept) {
            mBytes -= mFrames.back()->size();
            dropped.splice(dropped.end(), mFrames, std::prev(mFrames.end()));
        }
    }

    void clear()
    {
        std::list<FramePtr> dropped; // outlives the lock
        const std::lock_guard lock(mLock);
        dropped.swap(mFrames);
        mBytes = 0;
    }

private:
    std::mutex mLock;
    std::list<FramePtr> mFrames; // the last one freed comes first
    gsize mBytes = 0;
};

// Never destroyed: threads may free frames while the process ends.
FreeFrames& freeFrames()
{
    static auto* const frames = new FreeFrames;
    return *frames;
}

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
    if (total < smallestFrame) return gst_allocator_alloc(systemAllocator, size, params);
    FramePtr frame = freeFrames().take(total);
    if (!frame) frame = std::make_unique<Frame>(total);
    std::byte* const bytes = frame->data();
    if (!bytes) return gst_allocator_alloc(systemAllocator, size, params);
    if (params->flags & GST_MEMORY_FLAG_ZERO_PREFIXED) std::memset(bytes, 0, params->prefix);
    if (params->flags & GST_MEMORY_FLAG_ZERO_PADDED)
        std::memset(bytes + params->prefix + size, 0, params->padding);
    return gst_memory_new_wrapped(
        params->flags, bytes, total, params->prefix, size, frame.release(),
        [](gpointer frame) { freeFrames().keep(FramePtr(static_cast<Frame*>(frame))); });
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

void releaseFreeFrames()
{
    freeFrames().clear();
}

} // namespace QVXSDK
