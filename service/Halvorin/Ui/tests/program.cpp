// The installed program, driven from outside, on desktops with and without a tray.
#include "Companion.h"
#include "tests/harness/desktopservices.h"
#include "tests/harness/display.h"
#include <sstream>

using namespace vc::harness;

namespace {

// The visible window with this title and a width in this range.
std::optional<QRect> findWindow(const std::string& title, int minWidth = 0, int maxWidth = INT_MAX)
{
    // xdotool does not find windows that are embedded in a tray.
    const std::string script = R"sh(
        for id in $(xwininfo -root -tree | grep -F "\"$0\":" | awk '{ print $1 }'); do
            xwininfo -id $id | awk '/Absolute|Width|Height/ { place = place " " $NF } /IsViewable/ { print place }'
        done)sh";
    std::istringstream out(outputOf({"sh", "-c", script, title}));
    for (int x, y, width, height; out >> x >> y >> width >> height;)
        if (width >= minWidth && width <= maxWidth) return QRect(x, y, width, height);
    return {};
}

std::optional<QRect> statusWindow()
{
    return findWindow("Halvorin", 400);
}

bool soon(const std::function<bool()>& condition)
{
    return eventually(condition, 60);
}

struct Program : Companion {
    Process start() const { return Process({"Halvorin"}, {.output = scratch / "output"}); }

    // Repeats the click, because a window can still move just after it has appeared.
    bool closeStatusWindow() const
    {
        return soon([&] {
            const std::optional<QRect> window = statusWindow();
            if (window) display.click(window->right() - 20, window->top() + 18);
            return !window;
        });
    }

    vc::harness::Display display{1280, 800};
};

TEST_F(Program, WithoutATrayTheWindowOpensAndASecondStartBringsItBack)
{
    DesktopServices desktop;
    std::filesystem::resize_file(vc::paths::config() / "Halvorin.conf", 5);
    Process service = start();
    ASSERT_TRUE(soon([] { return statusWindow().has_value(); })) << contents(scratch / "output");
    EXPECT_TRUE(soon([&] { return desktop.notifications().size() == 1; })) << "of the restored settings";
    ASSERT_TRUE(closeStatusWindow());
    Process second = start();
    ASSERT_TRUE(soon([&] { return !second.running(); }));
    EXPECT_TRUE(soon([] { return statusWindow().has_value(); }));
    EXPECT_TRUE(service.running());
}

TEST_F(Program, WithATrayTheIconOpensTheWindowAndASecondStartIsRefused)
{
    config.setExitOnClose(true);
    const Process tray({"trayer", "--edge", "top", "--widthtype", "pixel", "--width", "28", "--height", "28"},
                       {.output = scratch / "tray"});
    ASSERT_TRUE(soon([] { return findWindow("panel").has_value(); })) << contents(scratch / "tray");
    Process service = start();
    ASSERT_TRUE(soon([] { return findWindow("Halvorin", 10, 30).has_value(); }));

    Process second = start();
    ASSERT_TRUE(soon([] { return findWindow("Already Running").has_value(); }));
    ASSERT_TRUE(soon([&] {
        display.key("Return");
        return !second.running();
    }));
    EXPECT_EQ(second.wait(), 0);
    EXPECT_FALSE(statusWindow());

    const QPoint icon = findWindow("panel").value().center();
    display.click(icon.x(), icon.y());
    ASSERT_TRUE(soon([] { return statusWindow().has_value(); }));
    ASSERT_TRUE(closeStatusWindow() && soon([&] { return !service.running(); }));
    EXPECT_EQ(service.wait(), 0);
}

} // namespace
