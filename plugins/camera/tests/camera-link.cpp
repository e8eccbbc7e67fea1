#include "plugins/camera/CameraLink.h"
#include "tests/ui/UiTest.h"
#include <future>

namespace {

// Stands in for a camera; it notes its calls and its end.
struct Device {
    explicit Device(std::shared_ptr<QStringList> log) : log(std::move(log)) {}
    ~Device()
    {
        *log << (QThread::currentThread() == qApp->thread() ? "closed by the GUI thread" : "closed");
    }
    const std::shared_ptr<QStringList> log;
};

TEST(CameraLink, LeavingDoesNotWaitForTheCameraAndLosesNoCall)
{
    const auto log = std::make_shared<QStringList>();
    std::promise<void> answer;
    bool answered = false;
    auto first = std::make_unique<CameraLink<Device>>("camera", log);
    first->ask([waited = answer.get_future().share()](Device&) { return waited.wait(), true; },
               [&](bool) { answered = true; });
    for (const char* level : {"10", "20", "30"})
        first->post([level](Device& device) { *device.log << level; }, 0);
    first->post([](Device& device) { *device.log << "contrast"; }, 1);
    first.reset();

    // Calls from another page come after those.
    CameraLink<Device> second("camera", log);
    bool finished = false;
    second.ask([](Device& device) { return *device.log << "second", true; }, [&](bool) { finished = true; });
    answer.set_value();
    ASSERT_TRUE(uitest::waitFor([&] { return finished; }));
    EXPECT_EQ(*log, (QStringList{"30", "contrast", "closed", "second"}));
    EXPECT_FALSE(answered);
}

} // namespace
