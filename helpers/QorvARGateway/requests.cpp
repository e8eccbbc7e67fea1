#include "helpers/QorvARGateway/requests.h"
#include <utility>

namespace vc::argateway {

bool Requests::begin(ArRequest kind, const Callback& callback)
{
    {
        const std::lock_guard lock(mutex_);
        if (!pending_[kind]) {
            pending_[kind] = callback;
            return true;
        }
    }
    refuse(kind, callback, AR_STILL_PENDING);
    return false;
}

void Requests::end(ArRequest kind, ArStatus status, std::shared_ptr<const Image> image)
{
    std::unique_lock lock(mutex_);
    const std::optional<Callback> callback = std::exchange(pending_[kind], std::nullopt);
    if (!callback) return;
    if (image) lastImages_[kind] = image;
    lock.unlock();
    report(kind, *callback, status, std::move(image));
}

bool Requests::isPending(ArRequest kind) const
{
    const std::lock_guard lock(mutex_);
    return pending_[kind].has_value();
}

void Requests::abandon()
{
    for (const ArRequest kind : {AR_AVATAR_LOAD, AR_MOTION_LOAD, AR_THUMBNAIL, AR_SNAPSHOT})
        end(kind, AR_REQUEST_FAILED);
}

void Requests::report(ArRequest kind, const Callback& callback, ArStatus status,
                      std::shared_ptr<const Image> image)
{
    if (!callback.function) return;
    callbacks_.post([=] {
        if (!callback.takesImage) {
            const CompletionRecord record{kind, status, callback.function, callback.user};
            return callback.function(&record, callback.user);
        }
        ImageCompletionRecord record{kind, status};
        if (image) {
            record.width = image->width;
            record.height = image->height;
            record.size = std::uint32_t(image->pixels.size());
            record.pixels = image->pixels.data();
        }
        record.function = callback.function;
        record.user = callback.user;
        callback.function(&record, callback.user);
    });
}

} // namespace vc::argateway
