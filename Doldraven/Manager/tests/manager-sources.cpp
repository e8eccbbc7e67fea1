// Video sources of a scene, judged by what the preview shows.
#include "Doldraven/Manager/Graph/CaptureTargets.h"
#include "Doldraven/Manager/Graph/SourceRequest.h"
#include "Doldraven/Manager/SdkText.h"
#include "Studio.h"
#include "tests/harness/slowdisk.h"
#include "ui/Background.h"
#include <QLabel>

using namespace std::chrono_literals;

namespace {

class Sources : public Studio {
protected:
    static constexpr QRgb PlaceholderIcon = 0x797979;

    static QStringList stackOf(const CGraphManager& scene)
    {
        QList<OrderedSourceInfo> sources;
        scene.getOrderedOverlayInfo(sources);
        QStringList lines;
        for (const auto& [overlay, name, sourceId, deviceId, type] : sources)
            lines.append(QString("%1 %2,%3 %4x%5 alpha %6")
                             .arg(deviceId)
                             .arg(overlay.mX)
                             .arg(overlay.mY)
                             .arg(overlay.mSize.mWidth)
                             .arg(overlay.mSize.mHeight)
                             .arg(overlay.mAlpha));
        return lines;
    }

    static std::unique_ptr<QWidget> openWindow(QRgb color, QSize size)
    {
        auto window = std::make_unique<QLabel>();
        window->setWindowTitle("Slides");
        window->setStyleSheet("background: " + QColor(color).name());
        window->setGeometry({{900, 100}, size});
        uitest::show(*window);
        return window;
    }

    // As the desktop lists it once it has the widget's size.
    static CaptureTargets::Window listed(const QWidget& window)
    {
        CaptureTargets::Window target;
        EXPECT_TRUE(uitest::waitFor([&] {
            for (const CaptureTargets::Window& each : CaptureTargets::list().windows.open)
                if (each.mHandle == window.winId()) target = each;
            return QSize(target.mWidth, target.mHeight) == window.size();
        }));
        return target;
    }

    static void add(CGraphManager& scene, const QString& id, const QWidget& window)
    {
        ASSERT_TRUE(scene.addWindowToGraph(id, "Window", listed(window)));
    }
};

TEST_F(Sources, ComeBackFromTheSettingsAsTheyWereLeft)
{
    start();
    CGraphManager* scene = &loadScene("{a}");
    ASSERT_TRUE(
        scene->addMonitorToGraph("screen/0", "Screen", CaptureTargets::list().screens.first(), true, true));
    ASSERT_TRUE(scene->addImageToGraph("red", "Red", image("röt", Red)));
    ASSERT_TRUE(scene->addImageToGraph("green", "Green", image("green", Green)));
    ASSERT_TRUE(scene->addTextToGraph("text", "Text"));
    ASSERT_TRUE(scene->addImageToGraph("removed", "Removed", image("blue", Blue)));
    EXPECT_FALSE(scene->addTextToGraph("red", "Taken"));

    CGraphManager::OverlayInfo overlay{.mX = 300, .mY = 100, .mSize = {32, 18}, .mZOrder = 2};
    ASSERT_TRUE(scene->setVideoOverlayInfo(scene->videoSources()["red"].nSourceId, overlay, {}, true));
    ASSERT_TRUE(scene->removeDeviceFromGraph("removed", true, true));
    ASSERT_TRUE(scene->moveOverlayOrder({{2, 4}}, true));
    ASSERT_TRUE(scene->setSourceHidden("screen/0", true));
    ASSERT_TRUE(scene->updateImageToGraph("green", "small", "Small", image("small", Green, {200, 160})));

    const QStringList expected{"screen/0 0,0 640x360 alpha 0", "small 380,10 200x160 alpha 100",
                               "text 0,180 320x180 alpha 100", "red 300,100 128x72 alpha 100"};
    for (const bool restarted : {false, true}) {
        SCOPED_TRACE(restarted ? "restarted" : "first run");
        if (restarted) {
            start();
            scene = &loadScene("{a}");
        }
        ASSERT_TRUE(scenes->setCurrentGraph("{a}"));
        EXPECT_EQ(stackOf(*scene), expected);
        for (const GraphVideoSourceInfo& source : scene->videoSources()) EXPECT_FALSE(source.bBuildFail);
        EXPECT_TRUE(shows(preview, {400, 130}, Red));
        EXPECT_TRUE(shows(preview, {500, 130}, Green));
        EXPECT_TRUE(shows(preview, {500, 300}, Black));
    }
}

TEST_F(Sources, TextFollowsItsSettings)
{
    start();
    CGraphManager& scene = loadScene("{a}");
    scenes->setCurrentGraph("{a}");
    DeviceSettingController* const text =
        DeviceManager::singleton()->getDeviceSetting("Video", "text", {}, "{a}");
    text->setTextSource("█");
    text->setTextSourceSize(100);
    text->setTextSourceHorizontalAlignment(1);
    text->setTextSourceColor(Qt::red);
    ASSERT_TRUE(scene.addTextToGraph("text", "Text"));
    EXPECT_TRUE(shows(preview, {320, 180}, Red));
    text->setTextSourceColor(Qt::blue);
    ASSERT_TRUE(scene.reloadText("text"));
    EXPECT_TRUE(shows(preview, {320, 180}, Blue));
}

TEST_F(Sources, TextKeepsItsShareOfTheCanvas)
{
    DeviceSettingController& text = *DeviceManager::singleton()->getDeviceSetting("Video", "text", {}, "{a}");
    text.setTextSourceSize(100);
    const std::pair<QSize, int> canvases[] = {{{1920, 1080}, 100},
                                              {{3840, 2160}, 200},
                                              {{1080, 1920}, 100},
                                              {{2560, 1080}, 100},
                                              {{1280, 720}, 67}};
    for (const auto& [canvas, size] : canvases) {
        const SourceRequest request = SourceRequest::text("Text", text, canvas);
        request.store(text);
        text.setLastResolution(canvas);
        EXPECT_EQ(text.getTextSourceSize(), size);
        const auto& property = static_cast<const QVXSDK::Source::QvxTextSourceProperty&>(*request.property);
        EXPECT_EQ(property.mParam.mFontSize, size);
    }
}

TEST_F(Sources, DeletedImageIsAPlaceholderUntilTheFileReturns)
{
    start();
    loadScene("{a}", Red);
    ASSERT_TRUE(QFile::remove(folder.filePath("{a}.png")));
    start();
    CGraphManager& scene = loadScene("{a}");
    scenes->setCurrentGraph("{a}");
    ASSERT_TRUE(scenes->setCurrentVideoDeviceId("image"));
    EXPECT_FALSE(scene.isVideoSourceAvailable(scenes->getCurrentVideoSourceId()));
    EXPECT_TRUE(shows(preview, {50, 50}, Placeholder));

    image("{a}", Green);
    EXPECT_TRUE(shows(preview, {50, 50}, Green));
    EXPECT_EQ(scenes->getCurrentVideoDeviceId(), "image");
    EXPECT_TRUE(scene.isVideoSourceAvailable(scenes->getCurrentVideoSourceId()));
}

// A call that waited for the drive would only return once the picture is open.
TEST_F(Sources, PicturesOnADeadDriveAreAddedAndRestoredWithoutWaitingForIt)
{
    start();
    CGraphManager* scene = &loadScene("{a}", Red);
    scenes->setCurrentGraph("{a}");
    const QString path = image("late", Green, {320, 180});
    const vc::harness::SlowDisk drive(folder.path().toStdString());
    for (const bool restarted : {false, true}) {
        SCOPED_TRACE(restarted ? "restored" : "added");
        drive.setOpenDelay(20s);
        if (restarted) {
            start();
            scene = &loadScene("{a}");
            EXPECT_TRUE(scene->videoSources()["image"].bOpening);
            scenes->setCurrentGraph("{a}");
        } else {
            ASSERT_TRUE(scene->addImageToGraph("late", "Late", path));
        }
        EXPECT_TRUE(scene->videoSources()["late"].bOpening);
        drive.setOpenDelay(0s);
        EXPECT_TRUE(shows(preview, {100, 100}, Green));
        EXPECT_TRUE(shows(preview, {500, 300}, Red));
        EXPECT_EQ(stackOf(*scene),
                  QStringList({"image 0,0 640x360 alpha 100", "late 0,0 320x180 alpha 100"}));
    }
}

// It may hide something that the audience must not see.
TEST_F(Sources, AReplacedPictureUncoversNothing)
{
    start();
    CGraphManager& scene = loadScene("{a}", Red);
    ASSERT_TRUE(scene.addImageToGraph("0", "Break", image("break", Green)));
    scenes->setCurrentGraph("{a}");
    ASSERT_TRUE(shows(preview, {100, 100}, Green));
    const QString large = image("large", Blue, {3840, 2160}), path = folder.filePath("replaced.mp4");
    ASSERT_NO_FATAL_FAILURE(startRecording(path));
    for (int i = 0; i < 4; ++i) {
        ASSERT_TRUE(scene.updateImageToGraph(QString::number(i), QString::number(i + 1), "Break",
                                             i % 2 ? folder.filePath("break.png") : large));
        EXPECT_TRUE(shows(preview, {100, 100}, i % 2 ? Green : Blue));
    }
    stopRecording();
    const std::vector<std::uint32_t> colours = vc::harness::Media(path.toStdString()).colours(100, 100);
    const auto framesOf = [&](QRgb wanted) {
        return std::ranges::count_if(colours, [=](auto seen) { return vc::harness::near(seen, wanted); });
    };
    EXPECT_EQ(framesOf(Red), 0);
    EXPECT_GT(framesOf(Blue), 0);
}

// It would show up on air for a moment.
TEST_F(Sources, ARemovedPictureIsNotOpenedWhenItsDriveReplies)
{
    start();
    CGraphManager& scene = loadScene("{a}");
    const QString path = image("late", Green);
    const auto nextSourceId = [&] {
        EXPECT_TRUE(scene.addTextToGraph("text", "Text"));
        const int id = scene.videoSources()["text"].nSourceId;
        EXPECT_TRUE(scene.removeDeviceFromGraph("text", true, true));
        return id;
    };
    const vc::harness::SlowDisk drive(folder.path().toStdString());
    drive.setOpenDelay(20s);
    ASSERT_TRUE(scene.addImageToGraph("late", "Late", path));
    ASSERT_TRUE(scene.removeDeviceFromGraph("late", true, true));
    const int sourceId = nextSourceId();

    drive.setOpenDelay(0s);
    Background::threads().waitForDone();
    QCoreApplication::processEvents();
    SdkGraph::waitForAll();
    EXPECT_EQ(nextSourceId(), sourceId + 1);
}

TEST_F(Sources, WindowIsFollowedThroughResizeCloseAndReopen)
{
    start();
    CGraphManager& scene = loadScene("{a}");
    scenes->setCurrentGraph("{a}");
    auto slides = openWindow(Red, {320, 180});
    const CaptureTargets::Window chosen = listed(*slides);
    slides->resize(160, 90); // before its capture starts
    listed(*slides);
    ASSERT_TRUE(scene.addWindowToGraph("window", "Window", chosen));
    EXPECT_TRUE(shows(preview, {300, 50}, Red));

    // It keeps its scale, up to the edge of the canvas.
    const std::pair<QSize, const char*> sizes[] = {{{160, 90}, "window 0,0 320x180 alpha 100"},
                                                   {{640, 120}, "window 0,0 640x120 alpha 100"},
                                                   {{640, 360}, "window 0,0 640x360 alpha 100"},
                                                   {{160, 180}, "window 0,0 320x360 alpha 100"}};
    for (const auto& [size, expected] : sizes) {
        slides->resize(size);
        EXPECT_TRUE(uitest::waitFor([&] { return stackOf(scene) == QStringList(expected); })) << expected;
    }

    // What the user has zoomed out of the picture stays out of it.
    const auto cropOf = [&] {
        QList<OrderedSourceInfo> sources;
        scene.getOrderedOverlayInfo(sources);
        const CGraphManager::OverlayInfo& overlay = sources.first().overlayInfo;
        return QMargins(overlay.mCropLeft, overlay.mCropTop, overlay.mCropRight, overlay.mCropBottom);
    };
    ASSERT_TRUE(scene.updateEptzZoom(scene.videoSources()["window"].nSourceId, 200, {-1000, -1000}));
    const QMargins corner = cropOf();
    EXPECT_EQ(corner.left() + corner.right(), 80);
    slides->resize(320, 360);
    EXPECT_TRUE(uitest::waitFor([&] { return cropOf() == 2 * corner; }));
    slides->resize(160, 180);
    EXPECT_TRUE(uitest::waitFor([&] { return cropOf() == corner; }));
    ASSERT_TRUE(scene.restoreEptzPosition(scene.videoSources()["window"].nSourceId));

    const auto namesake = openWindow(Blue, {320, 180});
    ASSERT_TRUE(uitest::waitFor([&] {
        return std::ranges::count_if(CaptureTargets::list().windows.open, [](const auto& window) {
                   return toQString(window.mTitle) == "Slides";
               }) == 2;
    }));
    slides.reset();
    EXPECT_TRUE(shows(preview, {50, 50}, Placeholder));
    EXPECT_TRUE(shows(preview, {104, 175}, PlaceholderIcon)) << "squeezed into the upright window";

    slides = openWindow(Green, {320, 90});
    EXPECT_TRUE(shows(preview, {50, 100}, Green));
    EXPECT_EQ(stackOf(scene), QStringList("window 0,0 640x180 alpha 100"));

    // A renamed window is still the same one. That of another process has only inherited its handle.
    auto* const stored = DeviceManager::singleton()->getDeviceSetting("Video", "window", {}, scene.graphId());
    stored->setWindowName("Notes");
    const auto isFound = [&] {
        const auto request = SourceRequest::stored(*stored, &CaptureTargets::list, scene.canvasSize(), 30);
        return request && request->property;
    };
    EXPECT_TRUE(isFound());
    stored->setWindowProcessId(stored->getWindowProcessId() + 1);
    EXPECT_FALSE(isFound());
}

TEST_F(Sources, AWindowThatWasLeftInFullScreenReturnsToItsArrangedSize)
{
    start();
    CGraphManager* scene = &loadScene("{a}");
    auto game = openWindow(Red, {160, 90});
    add(*scene, "window", *game);
    const auto arrange = [&](QRect rect) {
        CGraphManager::OverlayInfo overlay{
            .mX = rect.x(), .mY = rect.y(), .mSize = {rect.width(), rect.height()}, .mZOrder = 1};
        return scene->setVideoOverlayInfo(scene->videoSources()["window"].nSourceId, overlay, {}, true);
    };
    const auto isDrawnAs = [&](const char* expected) {
        return uitest::waitFor([&] { return stackOf(*scene) == QStringList(expected); });
    };
    ASSERT_TRUE(arrange({200, 100, 320, 180}));
    game->resize(640, 360);
    EXPECT_TRUE(isDrawnAs("window 200,100 440x248 alpha 100")) << "up to the edge";
    ASSERT_TRUE(arrange({100, 80, 440, 248})) << "only moved";

    const auto restartWith = [&](QSize size) {
        scenes->stopMainGraph();
        game.reset();
        game = openWindow(Red, size);
        start();
        scene = &loadScene("{a}");
    };
    restartWith({160, 90});
    EXPECT_TRUE(isDrawnAs("window 100,80 320x180 alpha 100"));
    game->resize(640, 360);
    EXPECT_TRUE(isDrawnAs("window 100,80 498x280 alpha 100"));
    ASSERT_TRUE(arrange({100, 80, 320, 180})) << "the user's own size for the large window";
    restartWith({320, 180});
    EXPECT_TRUE(isDrawnAs("window 100,80 160x90 alpha 100"));
}

TEST_F(Sources, AScreenThatIsTurnedKeepsItsProportions)
{
    const auto turnTo = [](const char* geometry) {
        vc::harness::outputOf(
            {"xrandr", "--delmonitor", "Turned", "--setmonitor", "Turned", geometry, "none"});
    };
    vc::harness::outputOf({"xrandr", "--setmonitor", "Turned", "640/300x360/300+0+0", "none"});
    start();
    CGraphManager* scene = &loadScene("{a}");
    const QList<CaptureTargets::Screen> screens = CaptureTargets::list().screens;
    const auto screen =
        std::ranges::find(screens, "Turned", [](const auto& s) { return toQString(s.mName); });
    ASSERT_NE(screen, screens.end());
    ASSERT_TRUE(scene->addMonitorToGraph("screen", "Screen", *screen, true, true));
    const auto isDrawnAs = [&](const char* expected) {
        return uitest::waitFor([&] { return stackOf(*scene) == QStringList(expected); });
    };
    EXPECT_TRUE(isDrawnAs("screen 0,0 640x360 alpha 100"));
    turnTo("360/300x640/300+0+0");
    EXPECT_TRUE(isDrawnAs("screen 0,0 202x360 alpha 100"));
    turnTo("640/300x360/300+0+0");
    EXPECT_TRUE(isDrawnAs("screen 0,0 640x360 alpha 100"));
    scenes->stopMainGraph();
    turnTo("360/300x640/300+0+0");
    start();
    scene = &loadScene("{a}");
    EXPECT_TRUE(isDrawnAs("screen 0,0 202x360 alpha 100"));
    vc::harness::outputOf({"xrandr", "--delmonitor", "Turned"});
}

TEST_F(Sources, TwoWindowsOfOneTitleComeBackAsTwo)
{
    start();
    CGraphManager& first = loadScene("{a}");
    CGraphManager& second = loadScene("{b}");
    const auto handleOf = [](const CGraphManager& scene, const QString& id) {
        const GraphVideoSourceInfo source = scene.videoSources().value(id);
        return source.bBuildFail ? QString() : source.strDevicePath;
    };
    auto red = openWindow(Red, {320, 180}), blue = openWindow(Blue, {320, 180});
    add(first, "red", *red);
    add(first, "blue", *blue);
    add(second, "red too", *red);
    red.reset();
    blue.reset();
    // At once, as a game does that changes its mode.
    red = openWindow(Red, {320, 180});
    blue = openWindow(Blue, {320, 180});
    const QStringList opened{QString::number(red->winId()), QString::number(blue->winId())};
    EXPECT_TRUE(uitest::waitFor([&] {
        return opened.contains(handleOf(first, "red")) && opened.contains(handleOf(first, "blue")) &&
               opened.contains(handleOf(second, "red too"));
    }));
    EXPECT_NE(handleOf(first, "red"), handleOf(first, "blue"));
    EXPECT_EQ(handleOf(first, "red"), handleOf(second, "red too"));
}

// The user may have minimised it to do something private.
TEST_F(Sources, AMinimisedWindowIsNotReplacedByItsNamesake)
{
    start();
    CGraphManager& scene = loadScene("{a}");
    auto slides = openWindow(Red, {320, 180});
    add(scene, "window", *slides);
    const auto isMissing = [&](const QString& id) { return scene.videoSources()[id].bBuildFail; };
    // The same check brings back a missing picture.
    const auto waitForCheck = [&](const QString& picture) {
        ASSERT_TRUE(scene.addImageToGraph(picture, picture, folder.filePath(picture + ".png")));
        image(picture, Green);
        ASSERT_TRUE(uitest::waitFor([&] { return !isMissing(picture); }));
    };

    slides->showMinimized();
    ASSERT_TRUE(uitest::waitFor([&] { return isMissing("window"); }));
    auto other = openWindow(Blue, {320, 180});
    waitForCheck("first");
    EXPECT_TRUE(isMissing("window"));
    slides.reset();
    waitForCheck("second");
    EXPECT_TRUE(isMissing("window"));

    slides = openWindow(Red, {320, 180});
    EXPECT_TRUE(uitest::waitFor([&] { return !isMissing("window"); }));
}

} // namespace
