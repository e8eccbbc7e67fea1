#include "video/chromakey/worker.h"
#include "platform/log/log.h"

namespace vc::video {

void KeyWorker::exchange(const Frame& frame, KeySetup setup)
{
    if (busy_.exchange(true)) return fetchResult(frame);
    // Both copies come first, while the row pool is still free.
    copy(frame, keyer_.input());
    fetchResult(frame);
    thread_.post([this, setup = std::move(setup)] {
        keySubmitted(setup);
        busy_ = false;
    });
}

void KeyWorker::keySubmitted(const KeySetup& setup)
{
    try {
        const Texels output = keyer_.key(setup).output;
        const std::lock_guard lock(resultMutex_);
        result_ = output;
    } catch (const std::bad_alloc&) {
        VC_LOG(Warning, "Not enough memory for the chroma key");
        clearResult();
    }
}

void KeyWorker::fetchResult(const Frame& into)
{
    const std::lock_guard lock(resultMutex_);
    if (result_.origin)
        copy(result_, into);
    else if (hidesUnkeyed_)
        makeTransparent(into);
}

void KeyWorker::clearResult()
{
    const std::lock_guard lock(resultMutex_);
    result_ = {};
}

} // namespace vc::video
