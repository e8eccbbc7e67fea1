// Windows and monitors in the mix, under a real window manager: what the graph shows and which events the
// host gets while they are covered, changed, removed and restored.
#include "platform/screen/portal.h"
#include "platform/screen/tests/surface.h"
#include "source-graph.h"
#include "tests/harness/wayland.h"
#include <future>
#include <gmock/gmock.h>
#include <qvxsdk/Source/Event/QvxSourceEventMessage.h>

using namespace tests;
using namespace Source::Event;
using Source::QvxScreenInfo;
using Source::QvxWindowInfo;
using testing::ElementsAre;
using vc::harness::outputOf;
using vc::harness::Surface;

namespace {

constexpr std::uint32_t green = 0xff00ff00, black = 0xff000000;

// The events that a source sent to the host.
struct Host {
    template <class Property>
    Property watch(Property property)
    {
        property.mFrameRate = {60, 1};
        property.mUserData = this;
        property.mEventCallback = [](int, QvxSourceEvent event, const QvxSourceEventMessage* message,
                                     void* user) {
            Host& host = *static_cast<Host*>(user);
            const std::lock_guard guard(host.lock);
            host.events.push_back(event);
            if (event == SOURCE_EVENT_SIZE_CHANGED) {
                EXPECT_EQ(QvxSourceEventMessage::parseSizeChanged(message, host.size), QVXSDK::SUCCESS);
            }
            if (event == SOURCE_EVENT_WINDOW_NAME_CHANGED) {
                EXPECT_EQ(QvxSourceEventMessage::parseWindowNameChanged(message, host.name), QVXSDK::SUCCESS);
            }
        };
        return property;
    }
    std::vector<int> told()
    {
        const std::lock_guard guard(lock);
        return events;
    }
    bool hears(std::size_t count)
    {
        return within(patience, [&] { return told().size() >= count; });
    }

    std::mutex lock;
    std::vector<int> events;
    QvxResolution size;
    QvxWString name;
};

Source::QvxWindowSourceProperty window(std::uint64_t handle)
{
    Source::QvxWindowSourceProperty property;
    QvxList<QvxWindowInfo> windows;
    const auto find = [&] {
        windows.clear();
        EXPECT_EQ(QvxWindowInfo::getWindows(windows), QVXSDK::SUCCESS);
        for (const QvxWindowInfo& info : windows)
            if (info.mHandle == handle) property.mWindow = info;
        return property.mWindow.mHandle == handle;
    };
    EXPECT_TRUE(within(patience, find));
    return property;
}

Source::QvxScreenSourceProperty monitor(const std::wstring& name)
{
    Source::QvxScreenSourceProperty property;
    QvxList<QvxScreenInfo> screens;
    EXPECT_EQ(QvxScreenInfo::getScreens(screens), QVXSDK::SUCCESS);
    for (const QvxScreenInfo& info : screens)
        if (info.mName.getString() == name) property.mScreen = info;
    EXPECT_GE(property.mScreen.mIndex, 0);
    return property;
}

bool shows(RunningGraph& graph, std::uint32_t colour)
{
    return within(patience, [&] { return isNear(grab(graph.tee).at(10, 10), colour); });
}

} // namespace

TEST(Windows, AreShownAndTheirChangesAreReported)
{
    Surface surface("Notes", 0xff0000, {20, 20, 300, 200});
    auto property = window(surface.id());
    EXPECT_EQ(property.mWindow.mTitle.getString(), std::wstring(L"Notes"));
    EXPECT_EQ(property.mWindow.mWidth, 300);
    // As it was when the host listed it.
    property.mWindow.mTitle.setString(L"Draft");
    property.mWindow.mWidth = 200;
    Host host;
    RunningGraph shown(host.watch(property));
    EXPECT_TRUE(shows(shown, red));
    EXPECT_TRUE(host.hears(2));
    EXPECT_EQ(host.size, (QvxResolution{300, 200}));
    EXPECT_EQ(host.name.getString(), std::wstring(L"Notes"));

    const Surface cover("Cover", 0xffffff, {0, 0, 600, 500});
    window(cover.id());
    surface.paint(0x00ff00);
    EXPECT_TRUE(shows(shown, green)); // its own content, under the other window
    surface.resize(320, 240);
    EXPECT_TRUE(host.hears(3));
    surface.rename("Häuser");
    EXPECT_TRUE(host.hears(4));
    surface.minimise();
    EXPECT_TRUE(host.hears(5));
    EXPECT_TRUE(shows(shown, green)); // the last frame stays
    surface.paint(0xff0000);
    surface.restore();
    EXPECT_TRUE(host.hears(6));
    EXPECT_TRUE(shows(shown, red));
    surface.close();
    EXPECT_TRUE(host.hears(7));
    std::this_thread::sleep_for(500ms);
    EXPECT_THAT(host.told(), ElementsAre(SOURCE_EVENT_SIZE_CHANGED, SOURCE_EVENT_WINDOW_NAME_CHANGED,
                                         SOURCE_EVENT_SIZE_CHANGED, SOURCE_EVENT_WINDOW_NAME_CHANGED,
                                         SOURCE_EVENT_ERROR, SOURCE_EVENT_BACK, SOURCE_EVENT_ERROR));
    EXPECT_EQ(host.size, (QvxResolution{320, 240}));
    EXPECT_EQ(host.name.getString(), std::wstring(L"Häuser"));
    EXPECT_EQ(shown.graph.removeSource(shown.id), SUCCESS);
    EXPECT_TRUE(shows(shown, blue));
}

// The X server reuses the id of a closed window.
TEST(Windows, AreNotConfusedWithAReusedId)
{
    const Surface surface("Secret", 0xff0000, {20, 20, 300, 200});
    auto property = window(surface.id());
    property.mWindow.mProcessName.setString(L"another-program");
    Host host;
    RunningGraph shown(host.watch(property));
    EXPECT_TRUE(host.hears(1));
    std::this_thread::sleep_for(500ms);
    EXPECT_THAT(host.told(), ElementsAre(SOURCE_EVENT_ERROR));
    EXPECT_TRUE(shows(shown, blue));
}

TEST(Monitors, AreTakenAwayAndGivenBack)
{
    outputOf({"xsetroot", "-solid", "#ff0000"});
    // Left moves up in the list when Above is gone; it must never be shown in its place.
    outputOf({"xrandr", "--setmonitor", "Above", "320/300x240/300+0+0", "none"});
    outputOf({"xrandr", "--setmonitor", "Left", "320/300x240/300+400+0", "none"});
    const Surface left("Left", 0x00ff00, {400, 0, 320, 240});
    window(left.id());
    outputOf({"xdotool", "windowmove", "--sync", std::to_string(left.id()), "420", "0"});
    Host host;
    auto property = monitor(L"Above");
    RunningGraph shown(host.watch(property));
    EXPECT_TRUE(shows(shown, red));
    const auto& controller = *static_cast<const Source::Controller::QvxScreenSourceController*>(
        shown.graph.getSourceController(shown.id));
    EXPECT_EQ(controller.setCursorState(true), SUCCESS);
    bool cursor = false;
    EXPECT_EQ(controller.getCursorState(cursor), SUCCESS);
    EXPECT_TRUE(cursor);

    for (int i = 1; i <= 3; ++i) {
        outputOf({"xrandr", "--delmonitor", "Above"});
        EXPECT_TRUE(shows(shown, black));
        EXPECT_TRUE(host.hears(std::size_t(2 * i - 1)));
        outputOf({"xrandr", "--setmonitor", "Above", "320/300x240/300+0+0", "none"});
        EXPECT_TRUE(shows(shown, red));
        EXPECT_TRUE(host.hears(std::size_t(2 * i)));
    }
    EXPECT_THAT(host.told(), ElementsAre(SOURCE_EVENT_ERROR, SOURCE_EVENT_BACK, SOURCE_EVENT_ERROR,
                                         SOURCE_EVENT_BACK, SOURCE_EVENT_ERROR, SOURCE_EVENT_BACK));
    outputOf({"xrandr", "--delmonitor", "Above"});
    outputOf({"xrandr", "--delmonitor", "Left"});
}

TEST(Shares, AreSourcesLikeMonitorsAndWindows)
{
    using vc::harness::Wayland;
    using vc::screen::Share;
    const auto share = [](Share::Kind kind) {
        std::promise<std::shared_ptr<Share>> answer;
        const vc::screen::ShareRequest request({.kind = kind, .token = "", .parent = "", .ended = nullptr},
                                               [&](std::shared_ptr<Share> share, vc::screen::ShareError) {
                                                   answer.set_value(std::move(share));
                                               });
        return answer.get_future().get();
    };
    const auto screen = share(Share::Kind::Screen), program = share(Share::Kind::Window);
    ASSERT_TRUE(screen && program);
    Wayland::desktop("colour screen ff0000");
    Wayland::desktop("colour window 00ff00");

    Host host, windowHost;
    Source::QvxScreenSourceProperty property;
    property.mScreen = {screen->monitor(), {}, {1280, 720}};
    RunningGraph wide(host.watch(property)), upright(host.watch(property), {480, 640});
    RunningGraph window(windowHost.watch(::window(program->window())));
    EXPECT_TRUE(shows(wide, red) && shows(upright, red));
    EXPECT_TRUE(shows(window, green));
    Wayland::desktop("size window 300x200");
    EXPECT_TRUE(windowHost.hears(1));
    EXPECT_EQ(windowHost.size, (QvxResolution{300, 200}));
    EXPECT_TRUE(shows(window, green));
    Wayland::desktop("size screen 300x400");
    EXPECT_TRUE(host.hears(2));
    EXPECT_EQ(host.size, (QvxResolution{300, 400}));

    Wayland::desktop("stop");
    EXPECT_TRUE(host.hears(4) && windowHost.hears(2));
    EXPECT_TRUE(shows(wide, black) && shows(upright, black));
    EXPECT_THAT(host.told(), ElementsAre(SOURCE_EVENT_SIZE_CHANGED, SOURCE_EVENT_SIZE_CHANGED,
                                         SOURCE_EVENT_ERROR, SOURCE_EVENT_ERROR));
    EXPECT_THAT(windowHost.told(), ElementsAre(SOURCE_EVENT_SIZE_CHANGED, SOURCE_EVENT_ERROR));
}
