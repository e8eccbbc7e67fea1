#include "frame-pool.h"
#include <cstdlib>
#include <mutex>
#include <sys/mman.h>
#include <vector>

namespace vc::elements {
namespace {

constexpr gsize maxSpareBytes = 48 << 20; // more are left after an encoder has caught up
constexpr gsize hugePage = 2 << 20;

} // namespace

struct FramePool::Blocks {
    explicit Blocks(gsize size) : size(size) {}
    ~Blocks()
    {
        for (void* block : spare) std::free(block);
    }
    Blocks(const Blocks&) = delete;
    Blocks& operator=(const Blocks&) = delete;

    void* take()
    {
        {
            const std::lock_guard lock(mutex);
            if (!spare.empty()) {
                void* const block = spare.back();
                spare.pop_back();
                return block;
            }
        }
        void* block = nullptr;
        if (posix_memalign(&block, size < hugePage ? 64 : hugePage, size) != 0) return nullptr;
        if (size >= hugePage) madvise(block, size, MADV_HUGEPAGE); // a hint
        return block;
    }

    void giveBack(void* block)
    {
        {
            const std::lock_guard lock(mutex);
            if ((spare.size() + 1) * size <= maxSpareBytes) return spare.push_back(block);
        }
        std::free(block);
    }

    const gsize size;
    std::mutex mutex;
    std::vector<void*> spare;
};

FramePool::FramePool(gsize size) : blocks_(std::make_shared<Blocks>(size)) {}

GstPtr<GstBuffer> FramePool::acquire() const
{
    struct Loan {
        std::shared_ptr<Blocks> blocks;
        void* block;
    };
    void* const block = blocks_->take();
    if (!block) return nullptr;
    const auto giveBack = [](gpointer data) {
        const std::unique_ptr<Loan> loan(static_cast<Loan*>(data));
        loan->blocks->giveBack(loan->block);
    };
    return GstPtr<GstBuffer>(gst_buffer_new_wrapped_full(GstMemoryFlags(0), block, blocks_->size, 0,
                                                         blocks_->size, new Loan{blocks_, block}, giveBack));
}

} // namespace vc::elements
