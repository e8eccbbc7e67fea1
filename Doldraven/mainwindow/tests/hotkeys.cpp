// Shortcuts that work while another program has the focus, and that take no key from it.
#include "Doldraven/Manager/Editors/SceneEditor.h"
#include "Doldraven/mainwindow/OnAir/OnAir.h"
#include "Doldraven/mainwindow/OnAir/tests/PluggedDevice.h"
#include "tests/harness/desktopservices.h"
#include <QApplication>
#include <QDir>
#include <QLineEdit>

using namespace journey;
using namespace uitest;
using vc::harness::contents;
using vc::harness::outputOf;

namespace {

// Shows each event that its window receives.
class EventTester {
public:
    EventTester()
    {
        const std::string window = outputOf({"xdotool", "search", "--sync", "--name", "Event Tester"});
        outputOf({"xdotool", "windowfocus", "--sync", window.substr(0, window.find('\n'))});
    }

    [[nodiscard]] bool received(const std::string& text) const
    {
        return waitFor([&] { return contents(m_output).find(text) != std::string::npos; });
    }

private:
    const vc::harness::Folder m_folder;
    const std::filesystem::path m_output = m_folder / "events";
    const vc::harness::Process m_program{{"xev"}, {.environment = {}, .output = m_output, .folder = {}}};
};

void press(const char* keys)
{
    outputOf({"xdotool", "key", keys});
}

TEST(Hotkeys, RecordWhileAnotherProgramHasTheFocus)
{
    vc::harness::DesktopServices desktop;
    const RunningApp app;
    auto* settings = GlobalSettingController::getInstance();
    settings->setHotkeyRecord(Qt::Key_F2, int(Qt::ControlModifier));
    settings->setHotkeyRecordAllow(true);
    settings->setHotkeyStreamAllow(true); // plain F2, which must stay out of it
    settings->setHotkeySnapshotAllow(true);
    const OnAir& onAir = app.window().onAir();
    require([&] { return onAir.isReady(); }, "the scenes");

    const EventTester other;
    require([] { return qApp->applicationState() != Qt::ApplicationActive; }, "the other program's focus");
    press("ctrl+F2");
    require([&] { return onAir.isRecording(); }, "the recording");
    EXPECT_TRUE(other.received("keysym 0xffbf, F2"));
    EXPECT_TRUE(desktop.notifications().empty());
    app.window().customToast(0, true, "A window was lost");
    EXPECT_TRUE(waitFor([&] { return desktop.notifications().size() == 1; })) << "a failure on air";
    letRun(1s);
    press("F6");
    const QDir folder(app.folder() + "/Vireocast");
    require([&] { return folder.entryList({"*.png"}, QDir::Files).size() == 1; }, "the snapshot");
    press("ctrl+F2");
    require([&] { return !onAir.isActive(); }, "the file");
    ASSERT_EQ(app.recordings().size(), 1);
    EXPECT_FALSE(frameColours(app.recordings()[0]).empty());
    EXPECT_FALSE(onAir.isStreaming());
}

TEST(Hotkeys, DoNothingWhileTheUserTypesOrEntersOne)
{
    const RunningApp app;
    auto* settings = GlobalSettingController::getInstance();
    settings->setHotkeyRecordAllow(true);
    require([&] { return app.window().onAir().isReady(); }, "the scenes");

    settings->setHotkeyRecord(Qt::Key_R, 0);
    QLineEdit title;
    title.setFocus();
    title.show();
    ASSERT_TRUE(QTest::qWaitForWindowActive(&title));
    press("r");
    EXPECT_TRUE(waitFor([&] { return title.text() == "r"; }));
    title.close();
    settings->setHotkeyRecord(Qt::Key_F1, 0);

    click(app.window(), "btnSettings");
    QWidget& dialog = waitForDialog("DialogAboutSetting");
    click(dialog, "rbtn_6_HotKey");
    ASSERT_TRUE(QTest::qWaitForWindowActive(&dialog));
    auto& field = find<QLineEdit>(find(dialog, "hotkey200"), "txtHotkey");
    click(field);
    press("F1");
    EXPECT_TRUE(waitFor([&] { return field.text() == " F1"; }));
    letRun(300ms);
    EXPECT_FALSE(app.window().onAir().isActive());
    click(dialog, "btnClose");
}

// The key opens a field for the name, which has no use for it any more.
TEST(Hotkeys, DoNothingWhenTheSourceListUsesTheKey)
{
    const RunningApp app;
    auto* settings = GlobalSettingController::getInstance();
    settings->setHotkeyRecord(Qt::Key_F2, 0);
    settings->setHotkeyRecordAllow(true);
    app.addScenes({Qt::red});
    require([&] { return app.window().onAir().isReady(); }, "the scenes");
    SceneEditor::current().select(SceneEditor::current().sources().first().strDeviceId);
    app.window().activateWindow();
    ASSERT_TRUE(QTest::qWaitForWindowActive(&app.window()));
    for (int i = 0; i < 5; ++i) {
        app.find("listSources").setFocus();
        press("F2");
        require([] { return qobject_cast<QLineEdit*>(QApplication::focusWidget()); }, "the name field");
        QTest::keyClick(QApplication::focusWidget(), Qt::Key_Escape);
        letRun(200ms);
        ASSERT_FALSE(app.window().onAir().isActive());
    }

    // It has no use for Ctrl+F2, nor for F2 while nothing is selected, as after a scene switch.
    const auto startsAndStops = [&](const char* keys) {
        press(keys);
        require([&] { return app.window().onAir().isRecording(); }, keys);
        press(keys);
        require([&] { return !app.window().onAir().isActive(); }, "the file");
    };
    settings->setHotkeyRecord(Qt::Key_F2, int(Qt::ControlModifier));
    startsAndStops("ctrl+F2");
    settings->setHotkeyRecord(Qt::Key_F2, 0);
    SceneEditor::current().select({});
    ASSERT_EQ(QApplication::focusWidget(), &app.find("listSources"));
    startsAndStops("F2");
}

TEST(Hotkeys, UseTheRecordBarOfACard)
{
    const RunningApp app;
    const PluggedDevice card("model=14,formats=YUY2:640x360@30"); // has a VRR switch
    app.scene().addDeviceToGraph(card.id);
    auto* scenes = CSceneManager::singleton();
    scenes->setCurrentVideoDeviceId(card.id);
    require([&] { return !app.scene().videoSources()[card.id].bOpening; }, "its video");
    auto* settings = GlobalSettingController::getInstance();
    settings->setHotkeyVrrSwitchAllow(true);
    settings->setHotkeySourceRecordAllow(true);

    const EventTester other;
    press("F3");
    EXPECT_TRUE(waitFor([&] { return app.find<QAbstractButton>("btnVrr").isChecked(); }));
    const auto& vrr = app.find<QAbstractButton>("btnVrr");
    press("F5");
    require([&] { return scenes->getDeviceRecordState(card.id).recording; }, "the recording of the card");
    letRun(1s);
    press("F5");
    require([&] { return !scenes->getDeviceRecordState(card.id).recording; }, "its end");
    EXPECT_FALSE(app.window().onAir().isRecording());

    // After a scene switch nothing is selected.
    ASSERT_TRUE(app.scene().addImageToGraph("ImageCapture_0", "Title", app.picture(Qt::red)));
    require([&] { return find(*vrr.parentWidget(), "btnDeviceRecord").isEnabled(); }, "the file");
    SceneEditor::current().select({});
    press("F3");
    EXPECT_TRUE(waitFor([&] { return !vrr.isChecked(); }));
    SceneEditor::current().select({});
    press("F5");
    require([&] { return scenes->getDeviceRecordState(card.id).recording; }, "the front card of the scene");
    ASSERT_TRUE(app.window().createSceneBySceneName("without a card"));
    ASSERT_TRUE(app.window().setCurrentSceneBySceneId("without a card"));
    letRun(1s);
    press("F5");
    require([&] { return !scenes->getDeviceRecordState(card.id).recording; }, "the end in another scene");
}

} // namespace
