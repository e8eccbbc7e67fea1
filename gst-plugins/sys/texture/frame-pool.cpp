#include "frame-pool.h"
#include "platform/memory/memory.h"
#include <mutex>
#include <vector>

namespace vc::elements {
namespace {

constexpr gsize maxSpareBytes = 48 << 20; // more are left after an encoder has caught up

} // namespace

struct FramePool::Frames {
    explicit Frames(gsize size) : size(size) {}

    memory::Frame take()
    {
        {
            const std::lock_guard lock(mutex);
            if (!spare.empty()) {
                memory::Frame frame = std::move(spare.back());
                spare.pop_back();
                return frame;
            }
        }
        return memory::Frame(size);
    }

    void giveBack(memory::Frame frame)
    {
        const std::lock_guard lock(mutex);
        if ((spare.size() + 1) * size <= maxSpareBytes) spare.push_back(std::move(frame));
    }

    const gsize size;
    std::mutex mutex;
    std::vector<memory::Frame> spare;
};

FramePool::FramePool(gsize size) : frames_(std::make_shared<Frames>(size)) {}

GstPtr<GstBuffer> FramePool::acquire() const
{
    struct Loan {
        std::shared_ptr<Frames> frames;
        memory::Frame frame;
    };
    auto loan = std::make_unique<Loan>(frames_, frames_->take());
    void* const data = loan->frame.data();
    if (!data) return nullptr;
    const auto giveBack = [](gpointer data) {
        const std::unique_ptr<Loan> loan(static_cast<Loan*>(data));
        loan->frames->giveBack(std::move(loan->frame));
    };
    return GstPtr<GstBuffer>(gst_buffer_new_wrapped_full(GstMemoryFlags(0), data, frames_->size, 0,
                                                         frames_->size, loan.release(), giveBack));
}

} // namespace vc::elements
