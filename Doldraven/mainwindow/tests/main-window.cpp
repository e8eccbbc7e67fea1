#include "Doldraven/Manager/Editors/SceneEditor.h"
#include "Doldraven/Manager/Graph/CaptureTargets.h"
#include "Doldraven/UiController/Notices/DialogMessageControl.h"
#include "Doldraven/UiController/Preview/WidgetSceneItem.h"
#include "Doldraven/UiController/Settings/DialogAboutSetting.h"
#include "Doldraven/Util/Settings/GlobalSettingController.h"
#include "Doldraven/mainwindow/Frame/WindowPlace.h"
#include "Doldraven/mainwindow/OnAir/OnAir.h"
#include "Doldraven/mainwindow/Preview/PreviewLayout.h"
#include "Doldraven/mainwindow/Scenes/SceneList.h"
#include "Doldraven/mainwindow/tests/RunningApp.h"
#include "tests/harness/media.h"
#include "tests/harness/process.h"
#include "ui/MessageDialog.h"
#include "ui/Texts.h"
#include <QAbstractButton>
#include <QLabel>
#include <QListWidget>
#include <QProcess>
#include <QPushButton>
#include <QScrollArea>
#include <QScrollBar>
#include <QWheelEvent>

using uitest::click;
using uitest::find;
using uitest::waitFor;

namespace {

TEST(PreviewLayout, FitsEachCanvasIntoItsColumn)
{
    const QSize wide(1920, 1080), tall(1080, 1920);
    const struct {
        QSize area;
        QList<QSize> canvases;
        QList<QRect> screens;
    } cases[] = {
        {{1600, 744}, {wide}, {{160, 12, 1280, 720}}},
        {{984, 900}, {wide}, {{12, 180, 960, 540}}},
        {{1000, 664}, {tall}, {{320, 12, 360, 640}}},
        {{1328, 600}, {wide, wide}, {{12, 120, 640, 360}, {676, 120, 640, 360}}},
        {{1500, 504}, {wide, tall}, {{53, 12, 853, 480}, {1095, 12, 270, 480}}},
        {{20, 600}, {wide}, {}},
        {{800, 600}, {QSize()}, {}},
    };
    for (const auto& c : cases) EXPECT_EQ(arrangeScreens(c.area, c.canvases), c.screens) << c.area.width();
}

TEST(WindowPlace, IsOnAScreenAndFitsIt)
{
    const QRect laptop(0, 24, 1366, 744), monitor(1366, 0, 2560, 1440);
    const struct {
        const char* name;
        QRect wanted;
        QList<QRect> screens;
        QRect place;
    } cases[] = {
        {"as it was", {1500, 100, 1419, 650}, {laptop, monitor}, {1500, 100, 1419, 650}},
        {"its screen is gone", {1500, 100, 1300, 650}, {laptop}, {33, 71, 1300, 650}},
        {"larger than the screen", {-20, 0, 2000, 1200}, {laptop}, laptop},
        {"partly outside", {3000, 1000, 1300, 650}, {laptop, monitor}, {2626, 790, 1300, 650}},
    };
    for (const auto& c : cases) EXPECT_EQ(placeOnScreen(c.wanted, c.screens), c.place) << c.name;
}

TEST(MainWindow, ShowsTheClickedSceneAndReturnsToItAfterAReload)
{
    const RunningApp app;
    app.addScenes({Qt::red, Qt::green, Qt::blue});
    const QStringList ids = app.sceneIds();
    QWidget& screen = app.find("screenWidget");
    EXPECT_TRUE(shows(screen, Qt::blue));

    uitest::clickRow(app.window(), "listWidget", 1);
    EXPECT_TRUE(shows(screen, Qt::green));
    auto& list = app.find<QListWidget>("listWidget");
    EXPECT_TRUE(shows(*list.itemWidget(list.item(0)), Qt::red)) << "thumbnail";

    // Nothing but the stored scene may go on air, and the event loop must turn between the scenes.
    QStringList onAir;
    QList<qsizetype> counts;
    QObject context;
    auto* scenes = CSceneManager::singleton();
    QObject::connect(scenes, &CSceneManager::currentGraphChange, &context, [&] {
        if (!scenes->getCurrentGraph().isEmpty()) onAir << scenes->getCurrentGraph();
    });
    QObject::connect(
        &app.window(), &MainWindow::updateSceneCount, &context, [&] { counts << app.sceneIds().size(); },
        Qt::QueuedConnection);
    app.reload();
    EXPECT_EQ(onAir, QStringList{ids[1]});
    EXPECT_EQ(counts, (QList<qsizetype>{1, 2, 3}));
    EXPECT_EQ(app.sceneIds(), ids);
    EXPECT_TRUE(shows(screen, Qt::green));
}

TEST(MainWindow, KeepsStripGraphsAndStoredOrderInStep)
{
    const RunningApp app;
    MainWindow& window = app.window();
    EXPECT_FALSE(window.removeSceneBySceneId(app.sceneIds().first())) << "the only scene";
    EXPECT_FALSE(window.createSceneBySceneName(app.sceneIds().first()));
    EXPECT_FALSE(window.setCurrentSceneBySceneId("{unknown}"));

    QWidget& add = app.find("btnAddScene");
    for (int i = 1; i < CSceneManager::MaxScenes; ++i) click(add);
    QStringList ids = app.sceneIds();
    ASSERT_EQ(ids.size(), 10);
    EXPECT_FALSE(add.isVisible());
    EXPECT_FALSE(window.createSceneBySceneName(SceneList::newSceneId()));

    ASSERT_TRUE(app.find<QListWidget>("listWidget").model()->moveRow({}, 0, {}, 4));
    ids.move(0, 3);
    EXPECT_TRUE(window.removeSceneBySceneId(ids.takeLast())) << "the scene on air";
    EXPECT_EQ(app.scene().graphId(), ids.last());
    EXPECT_TRUE(window.removeSceneBySceneId(ids.takeAt(1)));
    EXPECT_EQ(app.scene().graphId(), ids.last());
    EXPECT_TRUE(add.isVisible());
    EXPECT_EQ(app.sceneIds(), ids);
    const auto& strip = app.find<QListWidget>("listWidget");
    ASSERT_EQ(strip.count(), ids.size());
    for (int i = 0; i < ids.size(); ++i)
        EXPECT_EQ(static_cast<WidgetSceneItem*>(strip.itemWidget(strip.item(i)))->sceneId(), ids[i]);

    // A second load overtakes the first.
    bool firstCallerWentOn = false;
    window.loadSceneSetting([&] { firstCallerWentOn = true; });
    ASSERT_TRUE(waitFor([&] { return app.sceneIds().size() < ids.size(); }));
    app.reload();
    EXPECT_TRUE(firstCallerWentOn);
    EXPECT_EQ(app.sceneIds(), ids);
}

// In a hurry, a click would put the neighbour on air.
TEST(MainWindow, LeavesTheScenesInViewWhereTheyAre)
{
    const RunningApp app;
    while (app.sceneIds().size() < CSceneManager::MaxScenes) click(app.find("btnAddScene"));
    auto& area = app.find<QScrollArea>("scrollArea");
    QScrollBar& bar = *area.horizontalScrollBar();
    ASSERT_TRUE(waitFor([&] { return bar.value() > 0; })) << "the new scene came into view";
    bar.setValue(0);
    const auto& list = app.find<QListWidget>("listWidget");
    const int inView = area.viewport()->width() / list.visualItemRect(list.item(0)).width();
    ASSERT_TRUE(app.window().setCurrentSceneBySceneId(app.sceneIds()[inView - 1]));
    EXPECT_EQ(bar.value(), 0);
    ASSERT_TRUE(app.window().setCurrentSceneBySceneId(app.sceneIds().last()));
    EXPECT_EQ(bar.value(), bar.maximum());
    QWheelEvent turn({}, {}, {}, {0, 120}, Qt::NoButton, {}, Qt::NoScrollPhase, false);
    QApplication::sendEvent(list.viewport(), &turn);
    EXPECT_LT(bar.value(), bar.maximum());
}

TEST(MainWindow, NeverMarksASceneThatIsNotOnAir)
{
    const RunningApp app;
    MainWindow& window = app.window();
    for (const char* reserved : {"MainGraph", "OutputGraphVertical", "news_vertical"})
        EXPECT_FALSE(window.createSceneBySceneName(reserved)) << reserved;
    ASSERT_TRUE(window.createSceneBySceneName("broken"));
    ASSERT_TRUE(window.createSceneBySceneName("working"));
    CSceneManager::singleton()->getGraph("broken")->deleteGraph();
    const QListWidget& strip = app.find<QListWidget>("listWidget");

    EXPECT_FALSE(window.setCurrentSceneBySceneId("broken"));
    EXPECT_EQ(strip.currentRow(), 2);
    uitest::clickRow(window, "listWidget", 1);
    EXPECT_EQ(strip.currentRow(), 2);
    EXPECT_EQ(strip.selectedItems(), QList{strip.item(2)});
    ASSERT_NE(QApplication::activeModalWidget(), nullptr);
    QApplication::activeModalWidget()->close();

    EXPECT_TRUE(window.removeSceneBySceneId("working"));
    EXPECT_EQ(app.scene().graphId(), app.sceneIds().first());
    EXPECT_EQ(strip.currentRow(), 0);
}

TEST(MainWindow, ReplacesADeletedSceneByOneThatShowsSomething)
{
    const RunningApp app;
    app.addScenes({Qt::red, Qt::green});
    const QStringList ids = app.sceneIds();
    MainWindow& window = app.window();
    ASSERT_TRUE(window.setCurrentSceneBySceneId(ids[0]));
    ASSERT_TRUE(window.createSceneBySceneName("on air"));
    ASSERT_TRUE(window.createSceneBySceneName("empty"));
    ASSERT_TRUE(window.setCurrentSceneBySceneId("on air"));
    EXPECT_TRUE(window.removeSceneBySceneId("on air"));
    EXPECT_EQ(app.scene().graphId(), ids[1]) << "the neighbour";
}

TEST(MainWindow, AsksBeforeItDeletesASceneThatMatters)
{
    const RunningApp app;
    app.addScenes({Qt::red});
    ASSERT_TRUE(app.window().createSceneBySceneName("empty"));
    ASSERT_TRUE(app.window().createSceneBySceneName("on air"));
    const auto& strip = app.find<QListWidget>("listWidget");
    const auto requestDeletion = [&](int row) {
        QWidget* const tile = strip.itemWidget(strip.item(row));
        QContextMenuEvent event(QContextMenuEvent::Mouse, {}, tile->mapToGlobal(QPoint()));
        QApplication::sendEvent(tile, &event);
        uitest::find<QAction>(*tile, "actionDeleteScene").trigger();
        QApplication::activePopupWidget()->close();
    };
    for (const int row : {0, 2}) {
        uitest::ModalAnswer keep("btnCancel");
        requestDeletion(row);
        ASSERT_TRUE(keep.wait()) << row;
        EXPECT_EQ(keep.text().contains(QColor(Qt::red).name()), row == 0);
        EXPECT_EQ(keep.text().contains(uiText("LAB_DELETE_SCENE_ON_AIR")), row == 2);
        EXPECT_EQ(strip.count(), 3);
    }
    requestDeletion(1);
    EXPECT_TRUE(waitFor([&] { return strip.count() == 2; }));
    EXPECT_EQ(QApplication::activeModalWidget(), nullptr);
    uitest::ModalAnswer remove("btnRed");
    requestDeletion(0);
    EXPECT_TRUE(remove.wait());
    EXPECT_EQ(app.sceneIds(), QStringList{"on air"});
}

TEST(MainWindow, EditsTheSourceThatIsClickedInThePreview)
{
    const RunningApp app;
    app.addScenes({Qt::red});
    QWidget& screen = app.find("screenWidget");
    ASSERT_TRUE(shows(screen, Qt::red));
    SceneEditor::current().select({});
    uitest::ModalAnswer close([](QWidget& dialog) {
        EXPECT_EQ(dialog.objectName(), "DialogEditSource");
        dialog.close();
    });
    QTest::mouseClick(&screen, Qt::LeftButton);
    QTest::mouseDClick(&screen, Qt::LeftButton);
    EXPECT_TRUE(close.wait());

    SceneEditor::current().select({});
    QContextMenuEvent event(QContextMenuEvent::Mouse, screen.rect().center(),
                            screen.mapToGlobal(screen.rect().center()));
    QApplication::sendEvent(&screen, &event);
    ASSERT_NE(QApplication::activePopupWidget(), nullptr);
    EXPECT_NE(QApplication::activePopupWidget()->findChild<QAction*>("actionRename"), nullptr);
    EXPECT_TRUE(SceneEditor::current().selectedSource());
    QApplication::activePopupWidget()->close();

    uitest::ModalAnswer remove("btnRed");
    QTest::keyClick(&screen, Qt::Key_Delete);
    EXPECT_TRUE(remove.wait());
    EXPECT_TRUE(SceneEditor::current().sources().isEmpty());
}

TEST(MainWindow, OpensTheSettingsWhereTheyWereLeft)
{
    const RunningApp app;
    click(app.window(), "btnSettings");
    QWidget& dialog = *app.window().ensureAboutSettingWindow();
    const auto& support = find<QAbstractButton>(dialog, "rbtn_2_Faq");
    click(dialog, "rbtn_2_Faq");
    const auto windows = QApplication::topLevelWidgets();
    const auto notices = std::ranges::find(windows, "DialogMessageControl", &QObject::objectName);
    ASSERT_NE(notices, windows.end());
    emit static_cast<DialogMessageControl*>(*notices)->settingsRequested(); // the gear of the one about noise
    EXPECT_TRUE(support.isChecked()) << "somebody may be writing a report";
    click(dialog, "btnClose");
    click(app.window(), "btnSettings");
    EXPECT_TRUE(support.isChecked());
    click(dialog, "btnClose");
}

TEST(MainWindow, SpaceDoesNotHideASourceAfterAClickElsewhere)
{
    const RunningApp app;
    app.addScenes({Qt::red});
    ASSERT_TRUE(waitFor([&] { return app.window().findChild<QWidget*>("cbHideSource"); }));
    QWidget& eye = app.find("cbHideSource");
    eye.setFocus(Qt::TabFocusReason);
    ASSERT_TRUE(eye.hasFocus());
    click(app.window(), "cbGridLineSwitch");
    QTest::keyClick(app.window().focusWidget(), Qt::Key_Space);
    EXPECT_FALSE(SceneEditor::isHidden(SceneEditor::current().sources().first()));
}

TEST(MainWindow, EachOutputModeHasItsOwnScenesAndCanvas)
{
    const RunningApp app;
    app.addScenes({Qt::red});
    QWidget& screen = app.find("screenWidget");
    const auto canvasBecomes = [&](QSize size) {
        return waitFor([&] { return app.window().areScenesLoaded() && app.scene().canvasSize() == size; });
    };

    click(app.window(), "rbVertical");
    ASSERT_TRUE(canvasBecomes({720, 1280}));
    EXPECT_TRUE(app.scene().videoSources().isEmpty());
    EXPECT_NEAR(screen.width(), screen.height() * 9 / 16, 1);

    click(app.window(), "rbHorizontal");
    ASSERT_TRUE(canvasBecomes({1280, 720}));
    EXPECT_TRUE(shows(screen, Qt::red));
}

TEST(MainWindow, LoadsWithADamagedChannelCount)
{
    const RunningApp app([] { GlobalSettingController::getInstance()->setRecordAudioChannel(99); });
    EXPECT_TRUE(app.window().getAllSceneGraph().first()->isGraphRunning());
}

TEST(MainWindow, FollowsASwitchMadeWhileMinimised)
{
    const RunningApp app;
    app.addScenes({Qt::red, Qt::green});
    click(app.window(), "btnMinWIndow");
    ASSERT_TRUE(waitFor([&] { return !app.window().windowHandle()->isExposed(); }));
    app.window().setCurrentSceneBySceneId(app.sceneIds().first());

    app.window().raiseToTop();
    EXPECT_TRUE(shows(app.find("screenWidget"), Qt::red));
    auto& list = app.find<QListWidget>("listWidget");
    EXPECT_TRUE(shows(*list.itemWidget(list.item(1)), Qt::green));

    // The taskbar brings it back, too, but without Qt.
    const auto isFullScreen = [] {
        const QWidget* active = QApplication::activeWindow();
        return active && active->isFullScreen();
    };
    for (const bool isSecondStart : {false, true}) {
        click(app.window(), "btnMinWIndow");
        ASSERT_TRUE(waitFor([&] { return !app.window().windowHandle()->isExposed(); }));
        QProcess::execute("xdotool", {"windowactivate", QString::number(app.window().winId())});
        ASSERT_TRUE(waitFor([&] { return app.window().windowHandle()->isExposed(); }));
        click(app.window(), "btnFullScreen");
        uitest::require(isFullScreen, "the full screen");
        if (isSecondStart)
            app.window().raiseToTop();
        else
            QTest::keyClick(QApplication::activeWindow(), Qt::Key_Escape);
        EXPECT_TRUE(waitFor([&] { return app.window().windowHandle()->isExposed(); }))
            << "it is minimised again";
    }
}

TEST(MainWindow, AsksBeforeClosingARecordingAndLocksTheModes)
{
    const RunningApp app;
    click(app.window(), "recordFuncBtn");
    ASSERT_TRUE(waitFor([&] { return app.window().onAir().isRecording(); }));
    EXPECT_FALSE(app.find("rbVertical").isEnabled());

    uitest::ModalAnswer decline("btnCancel");
    click(app.window(), "btnCloseWindow");
    ASSERT_TRUE(decline.wait());
    EXPECT_TRUE(decline.text().contains("stop the recording")) << decline.text().toStdString();
    EXPECT_TRUE(app.window().isVisible());
    EXPECT_TRUE(app.window().onAir().isRecording());

    click(app.window(), "recordStopFuncBtn");
    EXPECT_TRUE(waitFor([&] { return app.find("rbVertical").isEnabled(); }));
}

TEST(MainWindow, NamesASharedWindowThatClosesOnAir)
{
    const RunningApp app;
    auto slides = std::make_unique<QWidget>();
    slides->setWindowTitle("Slides");
    uitest::show(*slides);
    CaptureTargets::Window target;
    ASSERT_TRUE(waitFor([&] {
        target = CaptureTargets::list().windows.find({.title = "Slides"});
        return !target.mTitle.isEmpty();
    }));
    ASSERT_TRUE(app.scene().addWindowToGraph("window", "Slides", target));
    click(app.window(), "recordFuncBtn");
    ASSERT_TRUE(waitFor([&] { return app.window().onAir().isRecording(); }));
    slides.reset();
    const QWidget& toast = app.find("DialogToast");
    EXPECT_TRUE(waitFor([&] { return toast.isVisible(); }));
    EXPECT_TRUE(uitest::visibleText(toast).contains(uiText("LAB_WINDOW_LOST").arg("Slides")));
    click(app.window(), "recordStopFuncBtn");
    EXPECT_TRUE(waitFor([&] { return !app.window().onAir().isRecording(); }));
}

// Nothing is cut off, no text id shows and no icon is blank, from the smallest size to the whole screen.
TEST(MainWindow, IsCompleteAtEverySize)
{
    const RunningApp app;
    app.addScenes({QColor(40, 90, 140)});
    MainWindow& window = app.window();

    for (const QSize size : {QSize(1280, 650), QSize(1920, 1080), QSize(1419, 650)}) {
        SCOPED_TRACE(size.width());
        if (size.width() == 1920) {
            click(window, "btnMaxWindow");
        } else {
            if (window.isMaximized()) click(window, "btnNormalWindow");
            ASSERT_TRUE(waitFor([&] { return window.width() < 1920; }));
            window.resize(size);
        }
        ASSERT_TRUE(waitFor([&] { return window.size() == size; }));
        EXPECT_TRUE(shows(app.find("screenWidget"), QColor(40, 90, 140)));
        uitest::screenshot(window, QString("main-window-%1").arg(size.width()));

        EXPECT_FALSE(uitest::visibleText(window).contains("LAB_"));
        for (QAbstractButton* button : window.findChildren<QAbstractButton*>()) {
            if (!button->isVisible()) continue;
            SCOPED_TRACE(button->objectName().toStdString());
            EXPECT_TRUE(window.rect().contains(QRect(button->mapTo(&window, QPoint()), button->size())));
            EXPECT_TRUE(button->parentWidget()->rect().contains(button->geometry()));
            EXPECT_FALSE(button->toolTip().startsWith("LAB_"));

            const QImage face = button->grab(button->rect().adjusted(3, 3, -3, -3)).toImage();
            QImage blank = face;
            blank.fill(face.pixel(face.rect().center()));
            EXPECT_NE(face, blank);
        }
    }
}

} // namespace
