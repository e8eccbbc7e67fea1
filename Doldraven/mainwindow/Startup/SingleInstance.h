// Decides which of a user's processes is the running Vireocast.
//
// The instance holds a lock file in the user's runtime folder until it has shut down, and listens on a socket
// beside it while it can show its window. A lock left by a crash is taken over.
#pragma once
#include <QLockFile>

class SingleInstance {
public:
    enum class Role {
        Instance,   // this process goes on
        HandedOver, // another one was asked to show its window
        Unreachable // another one holds the lock but does not answer
    };

    SingleInstance();

    // Waits while another process is still starting or already closing.
    [[nodiscard]] Role claim();

    static QString socketPath();

private:
    QLockFile m_lock;
};
