// Screens and windows on a Wayland desktop, from the button to the recorded frame.
#include "Doldraven/UiController/Sources/WidgetSourceItem.h"
#include "Doldraven/mainwindow/OnAir/tests/Journey.h"
#include "tests/harness/wayland.h"
#include <QListWidget>
#include <filesystem>

using namespace std::chrono_literals;
using journey::require;
using uitest::click;
using uitest::waitFor;

namespace {

const QColor screenColour(0x33, 0x66, 0xcc), windowColour(0xcc, 0x66, 0x33);
enum KindRow { ScreenRow = 1, WindowRow };

QString desktop(const char* command)
{
    return QString::fromStdString(vc::harness::Wayland::desktop(command));
}

class WaylandShares : public testing::Test {
protected:
    void SetUp() override
    {
        desktop("allow");
        desktop("monitor DP-1");
        logIn(1);
        questions = desktop("questions").toInt();
    }

    // The compositor creates its socket at each log-in.
    static void logIn(int time)
    {
        const std::filesystem::path folder = std::getenv("XDG_RUNTIME_DIR");
        std::filesystem::last_write_time(folder / "wayland-0", std::filesystem::file_time_type(time * 1s));
    }

    QWidget& openForm(KindRow kind)
    {
        click(app.window(), "btnAddSource");
        QWidget& dialog = journey::waitForDialog("DialogAddVideoSourceWindow");
        uitest::clickRow(dialog, "listSourceKinds", kind);
        return dialog;
    }

    // Completes an open form.
    static void chooseAndAccept(QWidget& dialog)
    {
        click(dialog, "btnChooseShare");
        const auto& ok = uitest::find(dialog, "btnOk");
        require([&] { return ok.isEnabled(); }, "the first frame");
        click(dialog, "btnOk");
    }

    // The window lies in the upper left quarter of the screen's picture.
    bool showsScreen() const { return shows(app.find("screenWidget"), screenColour, {0.75, 0.1}); }
    bool showsWindow() const { return shows(app.find("screenWidget"), windowColour, {0.25, 0.1}); }
    bool asksAgain() const { return desktop("questions").toInt() != questions; }
    QString sourceDetails() const { return uitest::visibleText(app.find("listSources")); }

    const RunningApp app{journey::chooseFormat};
    int questions = 0;
};

TEST_F(WaylandShares, TheFormAsksTheDesktopWithoutBlocking)
{
    desktop("wait");
    QPointer<QWidget> dialog = &openForm(ScreenRow);
    click(*dialog, "btnChooseShare");
    ASSERT_TRUE(waitFor([] { return desktop("asking") == "yes"; }));
    uitest::screenshot(*dialog, "share-asking");
    click(*dialog, "btnCancel");
    EXPECT_TRUE(waitFor([] { return desktop("asking") == "no"; })) << "the chooser outlives the dialog";

    desktop("refuse");
    dialog = &openForm(ScreenRow);
    click(*dialog, "btnChooseShare");
    ASSERT_TRUE(waitFor([&] { return uitest::visibleText(*dialog).contains("Nothing is shared"); }));
    uitest::screenshot(*dialog, "share-refused");
    EXPECT_FALSE(uitest::find(*dialog, "btnOk").isEnabled());

    desktop("allow");
    click(*dialog, "btnChooseShare");
    ASSERT_TRUE(waitFor([&] { return uitest::find(*dialog, "btnOk").isEnabled(); }));
    uitest::screenshot(*dialog, "share-chosen");
    click(*dialog, "btnCancel");
    EXPECT_TRUE(waitFor([] { return desktop("shares") == "0"; })) << "shared without a source";
}

TEST_F(WaylandShares, TheNextStartRestoresThemWithoutAQuestion)
{
    chooseAndAccept(openForm(ScreenRow));
    EXPECT_TRUE(showsScreen());
    chooseAndAccept(openForm(WindowRow));
    EXPECT_TRUE(showsWindow());
    uitest::screenshot(app.window(), "share-window");
    questions = desktop("questions").toInt();

    for (int start = 0; start < 2; ++start) {
        app.reload();
        EXPECT_TRUE(waitFor([] { return desktop("shares") == "2"; }));
        EXPECT_TRUE(showsWindow());
        EXPECT_FALSE(asksAgain());
    }

    // Windows do not survive a log-out, and the desktop would ask for another one.
    logIn(2);
    app.reload();
    EXPECT_TRUE(showsScreen());
    EXPECT_TRUE(waitFor([&] { return sourceDetails().contains("Not shared"); }));
    EXPECT_EQ(desktop("shares"), "1");
    EXPECT_FALSE(asksAgain());

    // Some desktops know a screen by its connector. They would ask for another one.
    desktop("monitor DP-2");
    app.reload();
    EXPECT_TRUE(waitFor([&] { return sourceDetails().count("Not shared") == 2; }));
    EXPECT_FALSE(asksAgain());
    desktop("monitor DP-1");
    app.reload();
    EXPECT_TRUE(showsScreen());
    EXPECT_FALSE(asksAgain());

    // The screen is gone: the question that the desktop asks instead is withdrawn.
    desktop("wait");
    desktop("forget");
    app.reload();
    EXPECT_TRUE(waitFor([&] { return sourceDetails().count("Not shared") == 2; }));
    EXPECT_EQ(desktop("asking"), "no");
}

TEST_F(WaylandShares, ARecordingOutlivesTheSharingWhichOnlyTheUserResumes)
{
    chooseAndAccept(openForm(ScreenRow));
    ASSERT_TRUE(showsScreen());
    journey::startRecording(app);
    journey::letRun(1s);
    desktop("stop");
    EXPECT_TRUE(waitFor([&] { return sourceDetails().contains("Not shared"); }));
    uitest::screenshot(app.window(), "share-stopped");
    journey::letRun(1s);
    journey::stopRecording(app);

    const std::vector<std::uint32_t> frames = journey::frameColours(app.recordings().last());
    const auto isScreen = [](std::uint32_t colour) {
        return vc::harness::near(colour, screenColour.rgb() & 0xffffff);
    };
    ASSERT_GT(frames.size(), std::size_t(journey::fps));
    EXPECT_GT(std::ranges::count_if(frames, isScreen), journey::fps / 2);
    EXPECT_FALSE(std::any_of(frames.end() - journey::fps / 2, frames.end(), isScreen)) << "a stale frame";

    questions = desktop("questions").toInt();
    app.reload();
    EXPECT_TRUE(waitFor([&] { return sourceDetails().contains("Not shared"); }));
    EXPECT_EQ(desktop("shares"), "0");
    EXPECT_FALSE(asksAgain());

    auto& list = app.find<QListWidget>("listSources");
    QTest::mouseDClick(list.viewport(), Qt::LeftButton, {}, list.visualItemRect(list.item(0)).center());
    chooseAndAccept(journey::waitForDialog("DialogEditSource"));
    EXPECT_TRUE(showsScreen());
    EXPECT_EQ(list.count(), 1);
}

} // namespace
