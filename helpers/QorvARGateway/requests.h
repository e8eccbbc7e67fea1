// The four requests that Mirthwell carries out later, one of each kind at a time, and the callbacks that
// report their end. Any thread may call.
#pragma once
#include "helpers/QorvARGateway/QorvARGateway.h"
#include "platform/tasks/queue.h"
#include <array>
#include <memory>
#include <mutex>
#include <vector>

namespace vc::argateway {

struct Image {
    std::uint32_t width = 0, height = 0;
    std::vector<std::byte> pixels;
};

class Requests {
public:
    struct Callback {
        CompletionFunction* function = nullptr;
        std::uint64_t user = 0;
        bool takesImage = false;
    };

    // Returns false, and reports AR_STILL_PENDING, while one of this kind is pending.
    [[nodiscard]] bool begin(ArRequest kind, const Callback& callback);
    // Does nothing unless one is pending.
    void end(ArRequest kind, ArStatus status, std::shared_ptr<const Image> image = {});
    // Reports a request that was never begun.
    void refuse(ArRequest kind, const Callback& callback, ArStatus status)
    {
        report(kind, callback, status, {});
    }
    bool isPending(ArRequest kind) const;
    // Ends all that are pending as failed, because Mirthwell is gone.
    void abandon();

private:
    void report(ArRequest kind, const Callback& callback, ArStatus status,
                std::shared_ptr<const Image> image);

    mutable std::mutex mutex_;
    std::array<std::optional<Callback>, 4> pending_;
    std::array<std::shared_ptr<const Image>, 4> lastImages_; // the host may still look at them
    tasks::Queue callbacks_;                                 // last, so that it ends first
};

} // namespace vc::argateway
