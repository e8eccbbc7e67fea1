// The stickers of one element. Any thread may add and remove; the commands run in order on a worker, so
// neither the caller nor the streaming thread waits for a file.
#pragma once
#include "platform/tasks/queue.h"
#include "video/sticker/sticker.h"
#include <gst/gst.h>
#include <mutex>

namespace vc::video {

class StickerList {
public:
    // Takes an "effect-cfg" structure. A sticker whose file cannot be used is dropped with a log line.
    void add(const GstStructure* effect);
    void remove(int id);
    // Also drops pending commands.
    void clear();

    // In drawing order.
    std::vector<std::shared_ptr<Sticker>> snapshot() const;

private:
    mutable std::mutex mutex_;
    std::vector<std::shared_ptr<Sticker>> stickers_;
    tasks::Queue worker_; // last, so that it stops first
};

} // namespace vc::video
