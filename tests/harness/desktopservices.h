// A stand-in for logind, the screen saver and the notifications, on a D-Bus of its own.
//
//   DesktopServices desktop;                           // DBUS_…_BUS_ADDRESS now name it
//   desktop.announce(true);                            // the computer is about to sleep
//   EXPECT_TRUE(eventually([&] { return !desktop.inhibited("sleep"); }));
#pragma once
#include "process.h"
#include <memory>
#include <string>
#include <vector>

namespace vc::harness {

class DesktopServices {
public:
    DesktopServices();
    ~DesktopServices();

    void announce(bool suspending);
    // Whether somebody holds a lock on "sleep" or "idle".
    bool inhibited(const std::string& what);
    bool screenSaverInhibited() const;
    // The title and the text of each notification on the screen.
    std::vector<std::string> notifications();

private:
    struct Data;
    const std::unique_ptr<Data> m_data;
};

} // namespace vc::harness
