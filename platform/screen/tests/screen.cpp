// These tests run on a real X server with a real window manager.
#include "platform/screen/portal.h"
#include "surface.h"
#include "tests/harness/display.h"
#include "viewer.h"
#include <filesystem>
#include <future>
#include <gmock/gmock.h>
// Included last: it defines ordinary words as macros.
#include <X11/Xlib.h>
#include <X11/Xresource.h>
#include <X11/extensions/XInput2.h>
#include <X11/extensions/XShm.h>

static int freedExtensionTables = 0;

// Takes the place of libXext's function, to count its calls.
extern "C" __attribute__((visibility("default"))) void XextDestroyExtension(void* table)
{
    ++freedExtensionTables;
    XFree(table);
}

namespace vc::screen {
namespace {

using harness::eventually;
using harness::outputOf;
using harness::Surface;
using ::testing::ElementsAre;
using Event = Watch::Event;

constexpr std::uint32_t red = 0xff0000, green = 0x00ff00, blue = 0x0000ff, grey = 0x808080;

class Screen : public ::testing::Test {
protected:
    static bool listed(std::uint32_t id)
    {
        for (const Window& window : windows())
            if (window.handle == id) return true;
        return false;
    }

    harness::Display display{1280, 720};
};

TEST_F(Screen, ListsWindowsThatAUserCanSwitchTo)
{
    Surface plain("Übertragung – テスト", red, {100, 100, 300, 200});
    Surface shadowed("Shadowed", red, {500, 100, 300, 200}, 0); // no such process
    const std::uint32_t shadow[] = {10, 20, 5, 15};
    shadowed.set("_GTK_FRAME_EXTENTS", XCB_ATOM_CARDINAL, 32, 4, shadow);
    shadowed.set("WM_CLASS", XCB_ATOM_STRING, 8, 10, "old\0Thing\0");
    Surface panel("Panel", red, {0, 600, 300, 50});
    const auto dock = panel.atom("_NET_WM_WINDOW_TYPE_DOCK");
    panel.set("_NET_WM_WINDOW_TYPE", XCB_ATOM_ATOM, 32, 1, &dock);
    Surface minimised("Minimised", red, {100, 400, 300, 200});
    ASSERT_TRUE(
        eventually([&] { return listed(minimised.id()) && listed(plain.id()) && listed(shadowed.id()); }));
    minimised.minimise();
    ASSERT_TRUE(eventually([&] { return !listed(minimised.id()); }));

    const auto all = windows();
    ASSERT_EQ(all.size(), 2U);
    EXPECT_EQ(all[0].handle, plain.id());
    EXPECT_EQ(all[0].title, "Übertragung – テスト");
    EXPECT_EQ(all[0].owner, "test_screen");
    EXPECT_EQ(std::pair(all[0].width, all[0].height), std::pair(300, 200));
    EXPECT_EQ(all[1].owner, "old");
    EXPECT_EQ(std::pair(all[1].width, all[1].height), std::pair(270, 180));
}

TEST_F(Screen, RemembersWhichWindowWasThereBeforeAnotherHadClosed)
{
    windowLives();
    Surface captured("Captured", red, {100, 100, 300, 200}), beside("Beside", red, {500, 100, 300, 200});
    ASSERT_TRUE(eventually([&] { return listed(captured.id()) && listed(beside.id()); }));
    EXPECT_TRUE((windowLives()[{captured.id(), getpid()}].isOpen()));
    captured.minimise();
    ASSERT_TRUE(eventually([&] { return !listed(captured.id()); }));
    EXPECT_TRUE((windowLives()[{captured.id(), getpid()}].isOpen()));

    captured.close();
    Surface next("Next", red, {100, 100, 300, 200}); // at once
    ASSERT_TRUE(eventually([&] { return listed(next.id()); }));
    WindowLives lives = windowLives();
    const auto lifeOf = [&](const Surface& window) { return lives[{window.id(), getpid()}]; };
    EXPECT_FALSE(lifeOf(captured).isOpen());
    EXPECT_LT(lifeOf(beside).opened, lifeOf(captured).closed);
    EXPECT_GE(lifeOf(next).opened, lifeOf(captured).closed);
}

TEST_F(Screen, WindowKeepsItsOwnContentAndReportsInOrder)
{
    Surface window("Captured", red, {100, 100, 300, 200});
    ASSERT_TRUE(eventually([&] { return listed(window.id()); }));
    Viewer viewer(windowWith(window.id()));
    Reports reports;
    Watch watch(windowWith(window.id()), {"Captured", 300, 200}, reports.report());
    EXPECT_TRUE(viewer.shows(red, 300, 200));

    Surface cover("Cover", grey, {50, 50, 600, 500});
    ASSERT_TRUE(eventually([&] { return display.colour(200, 200) == grey; }));
    window.paint(green);
    EXPECT_TRUE(viewer.shows(green, 300, 200)) << "a covered window shows what is above it";

    window.resize(401, 203);
    EXPECT_TRUE(viewer.shows(green, 401, 203));
    ASSERT_TRUE(reports.reach(1));
    EXPECT_EQ(std::pair(reports.last().width, reports.last().height), std::pair(401, 203));

    outputOf({"xdotool", "windowmove", std::to_string(window.id()), "1100", "600"});
    window.paint(blue);
    EXPECT_TRUE(viewer.shows(blue, 401, 203)) << "half of it lies beyond the edge of the screen";

    window.rename("Another title");
    ASSERT_TRUE(reports.reach(2));
    window.minimise();
    ASSERT_TRUE(reports.reach(3));
    window.restore();
    ASSERT_TRUE(reports.reach(4));
    window.paint(red);
    EXPECT_TRUE(viewer.shows(red, 401, 203));

    window.close();
    ASSERT_TRUE(reports.reach(5));
    ASSERT_TRUE(eventually([&] { return viewer.presence().size() == 4; }));
    const int frames = viewer.count();
    std::this_thread::sleep_for(std::chrono::milliseconds(600));
    EXPECT_EQ(viewer.count(), frames) << "a closed window has no pictures";
    EXPECT_THAT(reports.events(),
                ElementsAre(Event::Resized, Event::Renamed, Event::Lost, Event::Back, Event::Lost));
    EXPECT_EQ(reports.last().name, "Another title");
    EXPECT_THAT(viewer.presence(), ElementsAre(true, false, true, false));
}

TEST_F(Screen, ReturningWindowNeverShowsWhatLiesBelowIt)
{
    outputOf({"xsetroot", "-solid", "#0000ff"});
    Surface window("Captured", red, {100, 100, 300, 200});
    ASSERT_TRUE(eventually([&] { return listed(window.id()); }));
    Viewer viewer(windowWith(window.id()));
    ASSERT_TRUE(viewer.shows(red, 300, 200));
    window.paintItself(red, std::chrono::milliseconds(50));
    window.minimise();
    ASSERT_TRUE(eventually([&] { return viewer.presence().size() == 2; }));
    const int frames = viewer.count();
    window.restore();
    ASSERT_TRUE(eventually([&] { return viewer.presence().size() == 3; }));
    Viewer second(windowWith(window.id())); // a source that is only now opened for it
    std::this_thread::sleep_for(std::chrono::milliseconds(50));
    window.paintItself(red, std::chrono::milliseconds(800));
    EXPECT_GT(viewer.count(), frames);
    EXPECT_THAT(viewer.colours(), ElementsAre(red));
    EXPECT_THAT(second.colours(), ElementsAre(red));

    for (int i = 0; i < 3; ++i) {
        window.reopen();
        std::this_thread::sleep_for(std::chrono::milliseconds(50)); // the client is busy
        window.paintItself(red, std::chrono::milliseconds(300));
    }
    EXPECT_THAT(viewer.colours(), ElementsAre(red));
}

TEST_F(Screen, GrowingWindowNeverShowsWhatLiesBehindIt)
{
    outputOf({"xsetroot", "-solid", "#0000ff"});
    Surface window("Captured", red, {100, 100, 300, 200});
    ASSERT_TRUE(eventually([&] { return listed(window.id()); }));
    Viewer viewer(windowWith(window.id()));
    ASSERT_TRUE(viewer.shows(red, 300, 200));
    window.paintItself(red, std::chrono::milliseconds(50));
    const auto paintLate = [&] {
        std::this_thread::sleep_for(std::chrono::milliseconds(50)); // the client is busy
        window.paintItself(red, std::chrono::milliseconds(400));
    };
    for (const auto& [width, height] : {std::pair(1280, 720), {300, 200}, {1280, 720}, {300, 200}}) {
        window.toggle("_NET_WM_STATE_FULLSCREEN");
        paintLate();
        EXPECT_TRUE(viewer.shows(red, width, height));
    }
    for (const int time : {100, 0}) {
        window.toggle("_NET_WM_STATE_SHADED"); // only its title is left
        std::this_thread::sleep_for(std::chrono::milliseconds(time));
        window.toggle("_NET_WM_STATE_SHADED");
        paintLate();
    }
    window.put({600, 300, 200, 100});
    window.put({600, 300, 300, 200});
    paintLate();
    EXPECT_TRUE(viewer.shows(red, 300, 200));
    EXPECT_THAT(viewer.colours(), ElementsAre(red));
}

// Some window managers use no frames, or none for programs that draw their own.
TEST_F(Screen, WindowWithoutFrameNeverShowsWhatLiesBehindIt)
{
    outputOf({"xsetroot", "-solid", "#0000ff"});
    for (const auto gravity : {XCB_GRAVITY_BIT_FORGET, XCB_GRAVITY_NORTH_WEST, XCB_GRAVITY_STATIC}) {
        Surface window(red, {100, 100, 300, 200}, gravity);
        window.paintItself(red, std::chrono::milliseconds(0));
        window.resize(301, 200);
        window.paintItself(red, std::chrono::milliseconds(50));
        Viewer viewer(windowWith(window.id()));
        ASSERT_TRUE(viewer.shows(red, 301, 200));
        for (int step = 0; step < 40; ++step) {
            window.put({step % 2 * 600, 300, 260 + step, 150});
            std::this_thread::sleep_for(std::chrono::milliseconds(20)); // the client is busy
            window.paintItself(red, std::chrono::milliseconds(0));
        }
        EXPECT_TRUE(viewer.shows(red, 299, 150));
        for (const int x : {0, 600}) { // another size for a moment
            window.put({x, 300, 200, 100});
            window.put({x, 300, 299, 150});
            std::this_thread::sleep_for(std::chrono::milliseconds(50)); // the client is busy
            window.paintItself(red, std::chrono::milliseconds(300));
        }
        for (int i = 0; i < 3; ++i) { // closed and opened anew, with the same number and size
            window.close();
            window.openUnmanaged(gravity);
            std::this_thread::sleep_for(std::chrono::milliseconds(50)); // the client is busy
            window.paintItself(red, std::chrono::milliseconds(300));
        }
        EXPECT_THAT(viewer.colours(), ElementsAre(red)) << "gravity " << gravity;
    }
}

// Its program is started anew, and the server gives it the same numbers.
TEST_F(Screen, ReopenedWindowWithoutFrameIsNotFrozen)
{
    Surface window(red, {100, 100, 300, 200}, XCB_GRAVITY_NORTH_WEST);
    Viewer viewer(windowWith(window.id()));
    ASSERT_TRUE(viewer.shows(red, 300, 200));
    window.close();
    ASSERT_TRUE(eventually([&] { return viewer.presence().size() == 2; }));
    window.openUnmanaged(XCB_GRAVITY_NORTH_WEST);
    ASSERT_TRUE(eventually([&] { return viewer.presence().size() == 3; }));
    for (const std::uint32_t colour : {green, blue}) {
        window.paint(colour);
        EXPECT_TRUE(viewer.shows(colour, 300, 200));
    }
}

TEST_F(Screen, WindowIsNotFrozenWhileItsEdgeIsDragged)
{
    const auto drag = [](Surface& window) {
        Viewer viewer(windowWith(window.id()));
        ASSERT_TRUE(viewer.shows(red, 300, 200));
        std::uint32_t width = 300;
        for (const std::uint32_t colour : {green, blue}) {
            window.paint(colour);
            EXPECT_TRUE(eventually([&] {
                window.resize(++width, 200);
                return viewer.at(0, 0) == (0xff000000 | colour);
            }));
        }
    };
    {
        SCOPED_TRACE("without a frame, as the usual toolkits open it");
        Surface window(red, {10, 100, 300, 200}, XCB_GRAVITY_NORTH_WEST);
        drag(window);
    }
    Surface window("Captured", red, {10, 100, 300, 200});
    ASSERT_TRUE(eventually([&] { return listed(window.id()); }));
    drag(window);
}

TEST_F(Screen, NumberOfAClosedWindowInAnotherProgramIsNotTheSameWindow)
{
    Surface window("Mine", red, {100, 100, 300, 200});
    ASSERT_TRUE(eventually([&] { return listed(window.id()); }));
    Viewer viewer(windowWith(window.id()));
    ASSERT_TRUE(viewer.shows(red, 300, 200));

    const harness::Process stranger({"sleep", "60"});
    const std::filesystem::path program = "/proc/" + std::to_string(stranger.pid()) + "/exe";
    ASSERT_TRUE(eventually([&] {
        return read_symlink(program) != std::filesystem::read_symlink("/proc/self/exe");
    })) << "it has only forked so far";
    window.close();
    ASSERT_TRUE(eventually([&] { return !listed(window.id()); }));
    window.open("Private", std::uint32_t(stranger.pid()));
    ASSERT_TRUE(eventually([&] { return listed(window.id()); }));
    std::this_thread::sleep_for(std::chrono::milliseconds(600));
    EXPECT_THAT(viewer.presence(), ElementsAre(true, false));

    window.close();
    ASSERT_TRUE(eventually([&] { return !listed(window.id()); }));
    window.open("Mine again", std::uint32_t(getpid()));
    EXPECT_TRUE(eventually([&] { return viewer.presence().size() == 3; }));
}

TEST_F(Screen, MonitorIsTakenAwayAndGivenBack)
{
    ASSERT_EQ(monitors().size(), 1U);
    const std::string whole = monitors()[0].device;
    outputOf({"xrandr", "--setmonitor", "Right", "640/300x720/300+640+0", "none"});
    ASSERT_EQ(monitors().size(), 2U);
    const auto all = monitors();
    const int right = all[0].device == "Right" ? 0 : 1;
    EXPECT_EQ(all[right].name, "Right");
    EXPECT_EQ(std::pair(all[right].width, all[right].x), std::pair(640, 640));

    outputOf({"xsetroot", "-solid", "#0000ff"});
    Viewer viewer(monitorAt(right));
    EXPECT_TRUE(viewer.shows(blue, 640, 720));

    Reports reports;
    Watch watch(monitorAt(right), {"Right", 640, 720}, reports.report());
    outputOf({"xrandr", "--delmonitor", "Right"});
    ASSERT_TRUE(reports.reach(1));
    outputOf({"xrandr", "--setmonitor", "Right", "320/300x200/300+0+0", "none"});
    ASSERT_TRUE(reports.reach(3));
    EXPECT_THAT(reports.events(), ElementsAre(Event::Lost, Event::Back, Event::Resized));
    outputOf({"xsetroot", "-solid", "#ff0000"});
    EXPECT_TRUE(viewer.shows(red, 320, 200));
    EXPECT_THAT(viewer.presence(), ElementsAre(true, false, true));
}

TEST_F(Screen, CursorIsCapturedOnDemand)
{
    outputOf({"xsetroot", "-solid", "#0000ff"});
    display.move(200, 150);
    Viewer without(monitorAt(0)), with(monitorAt(0), true);
    ASSERT_TRUE(without.shows(blue, 1280, 720));
    const auto pointerAt = [&](int x, int y) {
        return eventually([&] { return with.at(x, y) != (0xff000000 | blue); }, 3);
    };
    EXPECT_TRUE(pointerAt(201, 152));
    display.move(600, 400);
    EXPECT_TRUE(pointerAt(601, 402)) << "moving the pointer changes nothing else on the screen";
    EXPECT_EQ(without.at(601, 402), 0xff000000 | blue);
}

TEST_F(Screen, EndsFromInsideItsOwnReport)
{
    std::unique_ptr<Watch> watch;
    std::atomic<bool> ended = false;
    std::mutex ready;
    std::unique_lock lock(ready);
    watch = std::make_unique<Watch>(windowWith(12345), Watch::State(), [&](Event, const Watch::State&) {
        const std::lock_guard wait(ready);
        watch.reset();
        ended = true;
    });
    lock.unlock();
    EXPECT_TRUE(eventually([&] { return ended.load(); }, 3));
}

TEST_F(Screen, XlibErrorsDoNotEndTheProgram)
{
    surviveXErrors();
    ::Display* x = XOpenDisplay(nullptr);
    ASSERT_NE(x, nullptr);
    const XrmQuark before = XrmStringToQuark("beforeTheFirstError");
    XWindowAttributes attributes;
    EXPECT_EQ(XGetWindowAttributes(x, 0x7fffff, &attributes), 0);
    // Loading the error messages is not thread-safe, so an error must not trigger it. It shows as hundreds
    // of new quarks, which are numbered consecutively.
    EXPECT_LT(XrmStringToQuark("afterTheFirstError") - before, 10);
    XCloseDisplay(x);
}

// A table that is freed while another thread opens a preview crashes that thread.
TEST_F(Screen, ClosingAPreviewsDisplayFreesNoSharedTable)
{
    surviveXErrors();
    ::Display* x = XOpenDisplay(nullptr);
    ASSERT_NE(x, nullptr);
    int major = 2, minor = 2;
    XShmQueryExtension(x);
    XIQueryVersion(x, &major, &minor);
    const int before = freedExtensionTables;
    XCloseDisplay(x);
    EXPECT_EQ(freedExtensionTables, before);
}

TEST(ScreenWithoutDisplay, ListsNothingAndSaysWhyItCannotCapture)
{
    setenv("DISPLAY", ":64999", 1);
    EXPECT_TRUE(monitors().empty());
    EXPECT_TRUE(windows().empty());
    EXPECT_THROW(Capture(monitorAt(0), std::chrono::milliseconds(10), {}), std::runtime_error);
}

// Runs without a portal, unlike those in portal.cpp.
TEST_F(Screen, NeedsAPortalOnlyOnWayland)
{
    setenv("XDG_SESSION_TYPE", "x11", 1);
    EXPECT_EQ(portal(), Portal::NotNeeded);
    setenv("XDG_SESSION_TYPE", "wayland", 1);
    setenv("DBUS_SESSION_BUS_ADDRESS", "disabled:", 1);
    EXPECT_EQ(portal(), Portal::Missing);
    std::promise<ShareError> answer;
    ShareRequest request({}, [&](std::shared_ptr<Share>, ShareError error) { answer.set_value(error); });
    EXPECT_EQ(answer.get_future().get(), ShareError::Failed);
}

} // namespace
} // namespace vc::screen
