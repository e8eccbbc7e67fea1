#include "platform/session/session.h"
#include "tests/harness/desktopservices.h"
#include <atomic>
#include <gtest/gtest.h>

using vc::harness::eventually;

namespace {

TEST(PowerGuard, KeepsAwakeAndDelaysEverySuspendUntilAllowed)
{
    vc::harness::DesktopServices services;
    std::atomic<bool> suspended{false};
    {
        vc::session::PowerGuard guard("Test", "Testing", [&](bool suspending) { suspended = suspending; });
        ASSERT_TRUE(
            eventually([&] { return services.inhibited("idle") && services.screenSaverInhibited(); }));
        for (int round = 0; round < 2; ++round) {
            services.announce(true);
            ASSERT_TRUE(eventually([&] { return suspended.load(); }));
            EXPECT_TRUE(services.inhibited("sleep"));
            guard.allowSuspend();
            EXPECT_TRUE(eventually([&] { return !services.inhibited("sleep"); }));
            services.announce(false);
            ASSERT_TRUE(eventually([&] { return !suspended; }));
        }
    }
    EXPECT_TRUE(eventually([&] { return !services.inhibited("idle") && !services.inhibited("sleep"); }));
}

} // namespace
