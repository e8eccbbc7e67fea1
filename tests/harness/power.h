// A stand-in for logind and the screen saver, on a D-Bus of its own.
//
//   PowerServices power;                               // DBUS_…_BUS_ADDRESS now name it
//   power.announce(true);                              // the computer is about to sleep
//   EXPECT_TRUE(eventually([&] { return !power.inhibited("sleep"); }));
#pragma once
#include "process.h"
#include <memory>

namespace vc::harness {

class PowerServices {
public:
    PowerServices();
    ~PowerServices();

    void announce(bool suspending);
    // Whether somebody holds a lock on "sleep" or "idle".
    bool inhibited(const std::string& what);
    bool screenSaverInhibited() const;

private:
    struct Data;
    const std::unique_ptr<Data> m_data;
};

} // namespace vc::harness
