// One client's use of the virtual camera, from construction to destruction. This is all that a front end
// needs:
//
//     Capture capture(format, [&](const texture::Picture& frame) {
//         if (uint8_t* buffer = takeFreeBuffer()) convert(frame, format, buffer);
//     });
//
// Frames arrive in order on one thread, with no lock held. A slow receiver misses frames and delays nobody
// else. While the video pauses, its last frame is repeated five times a second; without a video, the
// placeholder is. The destructor waits for a running call of the receiver.
#pragma once
#include "image.h"
#include "runstate.h"
#include <functional>

namespace vc::virtualcamera {

class VC_API Capture {
public:
    using Receiver = std::function<void(const texture::Picture& frame)>;
    Capture(const Format& format, Receiver receiver);

private:
    RunState runState_;
    std::jthread delivery_;
};

} // namespace vc::virtualcamera
