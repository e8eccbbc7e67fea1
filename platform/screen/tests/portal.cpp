// These tests run in the harness's Wayland session, whose desktop is told by desktop() what to do.
#include "platform/screen/portal.h"
#include "tests/harness/wayland.h"
#include "viewer.h"
#include <algorithm>
#include <future>
#include <gmock/gmock.h>

namespace vc::screen {
namespace {

using harness::eventually;
using ::testing::Contains;
using ::testing::ElementsAre;
using ::testing::Not;
using Kind = Share::Kind;

constexpr std::uint32_t screenColour = 0x3366cc, windowColour = 0xcc6633, outside = 0xff00ff,
                        pointer = 0xff0000;

std::string desktop(const std::string& command)
{
    return harness::Wayland::desktop(command);
}

struct Answer {
    std::shared_ptr<Share> share;
    ShareError error;
};

// A request that waits for its answer.
class Asked {
public:
    explicit Asked(ShareRequest::Options options)
        : request_(std::make_unique<ShareRequest>(std::move(options),
                                                  [this](std::shared_ptr<Share> share, ShareError error) {
                                                      answer_.set_value({std::move(share), error});
                                                  }))
    {
    }
    Answer answer() { return answer_.get_future().get(); }
    void cancel() { request_.reset(); }

private:
    std::promise<Answer> answer_;
    std::unique_ptr<ShareRequest> request_;
};

std::shared_ptr<Share> share(Kind kind, const std::string& token = "", std::function<void()> ended = nullptr)
{
    const auto [share, error] =
        Asked({.kind = kind, .token = token, .parent = "", .ended = std::move(ended)}).answer();
    EXPECT_EQ(error, ShareError::None);
    return share;
}

std::vector<int> monitorIndexes()
{
    std::vector<int> indexes;
    for (const Monitor& monitor : monitors()) indexes.push_back(monitor.index);
    return indexes;
}

class PortalTest : public ::testing::Test {
protected:
    PortalTest()
    {
        for (const char* command : {"allow", "forget", "move", "size screen 1280x720", "size window 640x360",
                                    "colour screen 3366cc", "colour window cc6633", "pointer 0 0", "turn 0",
                                    "cursor-modes 7", "asks-late"})
            desktop(command);
        questionsBefore_ = std::stoi(desktop("questions"));
    }

    int questions() const { return std::stoi(desktop("questions")) - questionsBefore_; }

private:
    int questionsBefore_ = 0;
};

TEST_F(PortalTest, AScreenIsAMonitorWhileItIsShared)
{
    EXPECT_EQ(portal(), Portal::Available);
    auto screen = share(Kind::Screen);
    ASSERT_TRUE(screen);
    const int index = screen->monitor();
    const auto all = monitors();
    const auto listed = std::ranges::find(all, index, &Monitor::index);
    ASSERT_NE(listed, all.end());
    EXPECT_EQ(std::pair(listed->width, listed->height), std::pair(1280, 720));
    EXPECT_FALSE(listed->name.empty());

    Viewer viewer(monitorAt(index)), other(monitorAt(index));
    Reports reports;
    Watch watch(monitorAt(index), {listed->name, 1280, 720}, reports.report());
    EXPECT_TRUE(viewer.shows(screenColour, 1280, 720));
    desktop("still");
    desktop("colour screen 00ff00");
    EXPECT_TRUE(viewer.shows(0x00ff00, 1280, 720));
    EXPECT_TRUE(other.shows(0x00ff00, 1280, 720));
    const int before = viewer.count();
    EXPECT_TRUE(eventually([&] { return viewer.count() > before + 20; }))
        << "a still picture is not repeated";
    desktop("size screen 801x601");
    EXPECT_TRUE(viewer.shows(0x00ff00, 801, 601));
    ASSERT_TRUE(reports.reach(1));
    EXPECT_EQ(std::pair(reports.last().width, reports.last().height), std::pair(801, 601));
    desktop("turn 3");
    EXPECT_TRUE(viewer.shows(0x00ff00, 601, 801)) << "a turned monitor";
    ASSERT_TRUE(reports.reach(2));
    EXPECT_EQ(desktop("shares"), "1") << "captures of one share use one stream";

    screen.reset();
    EXPECT_TRUE(reports.reach(3));
    EXPECT_THAT(reports.events(),
                ElementsAre(Watch::Event::Resized, Watch::Event::Resized, Watch::Event::Lost));
    EXPECT_TRUE(eventually([&] { return viewer.presence() == std::vector{true, false}; }));
    EXPECT_TRUE(eventually([] { return desktop("shares") == "0"; }));
    EXPECT_THAT(monitorIndexes(), Not(Contains(index)));
    EXPECT_NE(share(Kind::Screen)->monitor(), index);
}

TEST_F(PortalTest, AWindowIsCutOutOfItsPicture)
{
    const auto window = share(Kind::Window);
    ASSERT_TRUE(window);
    EXPECT_TRUE(windowExists(window->window()));
    Viewer viewer(windowWith(window->window()));
    EXPECT_TRUE(viewer.shows(windowColour, 640, 360));
    desktop("size window 333x201");
    EXPECT_TRUE(viewer.shows(windowColour, 333, 201));
    EXPECT_THAT(viewer.colours(), Not(Contains(outside)));
}

TEST_F(PortalTest, ThePointerCanBeShownAndHidden)
{
    desktop("still");
    desktop("pointer 100 50");
    const auto screen = share(Kind::Screen);
    ASSERT_TRUE(screen);
    Viewer without(monitorAt(screen->monitor())), with(monitorAt(screen->monitor()), true);
    const auto is = [](const Viewer& viewer, int x, int y, std::uint32_t colour) {
        return eventually([&] { return viewer.at(x, y) == (0xff000000 | colour); });
    };
    EXPECT_TRUE(is(with, 99, 49, pointer) && is(with, 106, 56, pointer));
    EXPECT_TRUE(is(with, 98, 49, screenColour) && is(with, 107, 56, screenColour));
    EXPECT_TRUE(is(without, 99, 49, screenColour));
    desktop("pointer 1279 719"); // partly outside
    EXPECT_TRUE(is(with, 1279, 719, pointer) && is(with, 99, 49, screenColour));

    desktop("cursor-modes 3");
    EXPECT_TRUE(share(Kind::Screen)) << "a desktop that cannot report the pointer apart";
}

TEST_F(PortalTest, RefusedAndCancelledRequestsLeaveNothingOpen)
{
    desktop("refuse");
    for (const char* const asks : {"asks-early", "asks-late"}) {
        desktop(asks);
        EXPECT_EQ(Asked({}).answer().error, ShareError::Refused) << asks;
    }

    desktop("wait");
    Asked cancelled({}), waiting({});
    EXPECT_TRUE(eventually([] { return desktop("asking") == "yes"; }));
    EXPECT_EQ(questions(), 3) << "requests must go one after the other";
    cancelled.cancel();
    EXPECT_TRUE(eventually([&] { return questions() == 4; })) << "the next request does not start";
    desktop("allow");
    EXPECT_TRUE(waiting.answer().share);
    EXPECT_TRUE(eventually([] { return desktop("shares") == "0"; }));
}

// GNOME's portal would crash if its chooser were closed from outside, and sway's cannot be.
TEST_F(PortalTest, AChooserThatStaysOpenServesTheNextRequestOrNone)
{
    for (const auto& [name, asks] : {std::pair("ubuntu:GNOME", "asks-late"), {"sway", "asks-early"}}) {
        SCOPED_TRACE(name);
        setenv("XDG_CURRENT_DESKTOP", name, 1);
        desktop(asks);
        desktop("allow");
        const std::string token = share(Kind::Screen)->token();
        const int before = questions();

        desktop("wait");
        Asked cancelled({});
        EXPECT_TRUE(eventually([] { return desktop("asking") == "yes"; }));
        cancelled.cancel();
        Asked next({});
        desktop("allow");
        EXPECT_TRUE(next.answer().share);
        EXPECT_EQ(questions(), before + 1);

        // What the token restores is gone, so the desktop asks. Nobody expects that chooser.
        desktop("wait");
        desktop("forget");
        EXPECT_EQ(Asked({.token = token, .restoreOnly = true, .parent = "", .ended = {}}).answer().error,
                  ShareError::Failed);
        EXPECT_EQ(desktop("asking"), "yes");
        desktop("allow");
        EXPECT_TRUE(eventually([] { return desktop("shares") == "0"; })) << "nobody wants this share";
    }
    setenv("XDG_CURRENT_DESKTOP", "test", 1);
}

TEST_F(PortalTest, ATokenRestoresWithoutAQuestion)
{
    auto screen = share(Kind::Screen);
    ASSERT_TRUE(screen);
    const std::string first = screen->token();
    ASSERT_FALSE(first.empty());
    EXPECT_EQ(share(Kind::Screen, first), screen);
    screen.reset();

    screen = share(Kind::Screen, first);
    EXPECT_NE(screen->token(), first);
    EXPECT_EQ(share(Kind::Screen, first), screen) << "two sources that were stored with the same token";
    screen.reset();
    EXPECT_TRUE(share(Kind::Screen, first)) << "the token is used up, but has a successor";
    EXPECT_EQ(questions(), 1);

    desktop("forget");
    EXPECT_TRUE(share(Kind::Screen, first));
    EXPECT_EQ(questions(), 2);
}

TEST_F(PortalTest, AStoppedShareStaysStopped)
{
    std::atomic<int> ends = 0;
    const auto screen = share(Kind::Screen, "", [&] { ++ends; });
    ASSERT_TRUE(screen);
    const auto again = share(Kind::Screen, screen->token(), [&] { ++ends; });
    Viewer viewer(monitorAt(screen->monitor()));
    Reports reports;
    Watch watch(monitorAt(screen->monitor()), {monitors().back().name, 1280, 720}, reports.report());
    EXPECT_TRUE(viewer.shows(screenColour, 1280, 720));

    desktop("stop");
    EXPECT_TRUE(eventually([&] { return ends == 2; }));
    EXPECT_TRUE(screen->ended());
    EXPECT_TRUE(reports.reach(1));
    EXPECT_THAT(reports.events(), ElementsAre(Watch::Event::Lost));
    EXPECT_TRUE(eventually([&] { return viewer.presence() == std::vector{true, false}; }));
    EXPECT_THAT(monitorIndexes(), Not(Contains(screen->monitor())));
    EXPECT_EQ(questions(), 1);
    EXPECT_EQ(desktop("shares"), "0");
}

TEST_F(PortalTest, ThePortalsDeathEndsSharesAndRequests)
{
    const auto screen = share(Kind::Screen);
    ASSERT_TRUE(screen);
    desktop("wait");
    Asked asked({});
    EXPECT_TRUE(eventually([] { return desktop("asking") == "yes"; }));
    desktop("die");
    EXPECT_EQ(asked.answer().error, ShareError::Failed);
    EXPECT_TRUE(eventually([&] { return screen->ended(); }));

    desktop("allow");
    EXPECT_TRUE(share(Kind::Screen)) << "the first answer of the new portal is a failure";
    EXPECT_EQ(portal(), Portal::Available);
}

} // namespace
} // namespace vc::screen
