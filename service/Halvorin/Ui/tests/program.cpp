// The installed program, driven from outside, on desktops with and without a tray.
#include "Companion.h"
#include "tests/harness/display.h"
#include <sstream>

using namespace vc::harness;

namespace {

struct Program : Companion {
    // The centre of the visible window that xdotool finds with these arguments.
    static std::optional<QPoint> windowAt(const std::string& search)
    {
        std::istringstream out(outputOf({"sh", "-c",
                                         "id=$(xdotool search --onlyvisible " + search +
                                             " | head -1); [ -z \"$id\" ] || xwininfo -id $id | awk "
                                             "'/Absolute|Width|Height/ { print $NF }'"}));
        int x, y, width, height;
        if (!(out >> x >> y >> width >> height)) return {};
        return QRect(x, y, width, height).center();
    }

    static bool comesToShow(const std::string& title, bool visible = true)
    {
        return eventually([&] { return windowAt("--name '^" + title + "$'").has_value() == visible; }, 60);
    }

    Process start() const { return Process({"Halvorin"}, {.output = scratch / "output"}); }

    vc::harness::Display display{1280, 800};
};

TEST_F(Program, WithoutATrayTheWindowOpensAndASecondStartBringsItBack)
{
    Process service = start();
    ASSERT_TRUE(comesToShow("Halvorin")) << contents(scratch / "output");
    const QPoint center = windowAt("--name '^Halvorin$'").value();
    display.click(center.x() + 220, center.y() - 301);
    ASSERT_TRUE(comesToShow("Halvorin", false));
    EXPECT_EQ(start().wait(), 0);
    EXPECT_TRUE(comesToShow("Halvorin"));
    EXPECT_TRUE(service.running());
}

} // namespace
