// The interface from which a Capture takes its frames: the X server or a share of the desktop's portal.
#pragma once
#include "platform/screen/screen.h"

namespace vc::screen {

class Source {
public:
    using Time = std::chrono::steady_clock::time_point;

    virtual ~Source() = default;
    // Whether the target exists now. Throws std::runtime_error when the display is gone.
    virtual bool find(Time now) = 0;
    // The target's current frame, without its time. No pixels while it has none.
    virtual Frame read(Time now, bool cursor) = 0;
};

// Throws std::runtime_error when there is no display or its pixel format is unsupported.
std::unique_ptr<Source> x11Source(Target target);

} // namespace vc::screen
