// Reports a capturing client to the application for as long as the object lives, and starts the application
// when it does not run. VIREOCAST_PROGRAM names another program to start.
//
// The work happens on a thread of its own, so a client never waits for the application.
#pragma once
#include "format.h"
#include <thread>

namespace vc::virtualcamera {

class RunState {
public:
    explicit RunState(const Format& format);

private:
    std::jthread thread_;
};

// Asks the application to show its window. Returns false when it does not run.
VC_API bool showApplication();

} // namespace vc::virtualcamera
