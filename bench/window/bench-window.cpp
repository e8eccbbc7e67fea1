// Measures what the main window costs and how fast it responds, with 1080p60 scenes. Prints each figure and
// its limit.
//
//   build/alone 120 --fresh with-sound with-display test_bench-window
#include "Doldraven/Util/Settings/GlobalSettingController.h"
#include "Doldraven/mainwindow/OnAir/tests/Journey.h"
#include "Doldraven/mainwindow/Scenes/SceneList.h"
#include "bench/median.h"
#include "platform/settings/settings.h"
#include "tests/harness/media.h"
#include <QElapsedTimer>
#include <QLocalSocket>
#include <QScreen>
#include <qvxsdk/qvxsdk.h>
#include <sys/socket.h>

using namespace journey;

namespace {

constexpr QSize canvas(1920, 1080);
constexpr double frameMs = 1000.0 / 60;

void useFullSize()
{
    GlobalSettingController::getInstance()->setRecordResolutionFpsIndex(10);
}

double milliseconds(clockid_t clock)
{
    timespec time{};
    clock_gettime(clock, &time);
    return time.tv_sec * 1e3 + time.tv_nsec / 1e6;
}

clockid_t displayServerClock()
{
    QLocalSocket socket;
    socket.connectToServer("/tmp/.X11-unix/X" + qEnvironmentVariable("DISPLAY").mid(1));
    ucred server{};
    socklen_t size = sizeof server;
    clockid_t clock{};
    EXPECT_EQ(getsockopt(socket.socketDescriptor(), SOL_SOCKET, SO_PEERCRED, &server, &size), 0);
    EXPECT_EQ(clock_getcpuclockid(server.pid, &clock), 0);
    return clock;
}

// Processor time in percent of one core.
struct Load {
    double window, engine, displayServer;
};

Load measureLoad()
{
    constexpr int ms = 3000;
    const clockid_t server = displayServerClock();
    const auto read = [&] {
        const double gui = milliseconds(CLOCK_THREAD_CPUTIME_ID);
        return Load{gui, milliseconds(CLOCK_PROCESS_CPUTIME_ID) - gui, milliseconds(server)};
    };
    letRun(1000ms);
    const Load before = read();
    letRun(ms * 1ms);
    const Load after = read();
    return {(after.window - before.window) * 100 / ms, (after.engine - before.engine) * 100 / ms,
            (after.displayServer - before.displayServer) * 100 / ms};
}

// Each scene has a picture that fills the canvas, and a text.
void addScenes(const RunningApp& app, int count)
{
    for (int i = 0; i < count; ++i) {
        if (i > 0) app.window().createSceneBySceneName(SceneList::newSceneId());
        app.scene().addImageToGraph("ImageCapture_0", "Picture",
                                    app.picture(i % 2 ? Qt::blue : Qt::red, canvas));
        app.scene().addTextToGraph("TextSource_0", "Text");
    }
}

TEST(Window, ProcessorTime)
{
    const RunningApp app(useFullSize);
    addScenes(app, 3);
    const Load stills = measureLoad();
    app.window().showMinimized();
    const Load minimised = measureLoad();
    app.window().raiseToTop();

    QVXSDK::QvxList<CGraphManager::ScreenInfo> screens;
    std::ignore = CGraphManager::ScreenInfo::getScreens(screens);
    ASSERT_GT(screens.size(), 0u);
    app.scene().addMonitorToGraph("MonitorCaputre_0", "Screen", *screens.begin(), false, false);
    const Load live = measureLoad();

    for (const auto& [name, load] : {std::pair("stills", stills), {"minimised", minimised}, {"screen", live}})
        std::printf("%-10s window %.1f %%, engine %.1f %%, X server %.1f %% of a core\n", name, load.window,
                    load.engine, load.displayServer);
    std::printf("window / engine: %.3f (limit 0.1)\n", live.window / live.engine);
}

TEST(Window, VoiceMode)
{
    const RunningApp app(
        [] { GlobalSettingController::getInstance()->setCurrentProfile(BUILT_IN_PROFILES[PROFILE_VOICE]); });
    const MicrophoneTone tone;
    const Load waiting = measureLoad();
    startRecording(app);
    const Load recording = measureLoad();
    app.window().showMinimized();
    const Load minimised = measureLoad();
    app.window().raiseToTop();

    for (const auto& [name, load] :
         {std::pair("waiting", waiting), {"recording", recording}, {"minimised", minimised}})
        std::printf("voice mode, %-9s %.1f %% of a core (limit 10), of which the window %.1f %%\n", name,
                    load.window + load.engine, load.window);
}

TEST(Window, DragWithALargeStore)
{
    const RunningApp app(useFullSize);
    app.scene().addImageToGraph("ImageCapture_0", "Picture", app.picture(Qt::red, canvas));
    QWidget& screen = app.find("screenWidget");
    const QPoint from = screen.rect().center(), to = from + QPoint(150, 100);
    constexpr int steps = 100, trips = 50; // long enough for the store to save meanwhile
    const auto timeDrag = [&] {
        vc::settings::flushAll();
        const double start = milliseconds(CLOCK_MONOTONIC);
        for (int trip = 0; trip < trips; ++trip) {
            uitest::drag(screen, from, to, steps);
            uitest::drag(screen, to, from, steps);
        }
        return milliseconds(CLOCK_MONOTONIC) - start;
    };

    uitest::drag(screen, from, to);
    QList<OrderedSourceInfo> sources;
    app.scene().getOrderedOverlayInfo(sources);
    ASSERT_GT(sources.first().overlayInfo.mX, 0) << "the drag moves nothing";
    uitest::drag(screen, to, from);

    std::vector<double> empty, full;
    for (int round = 0; round < 5; ++round) {
        empty.push_back(timeDrag());
        for (int key = 0; key < 20'000; ++key)
            vc::settings::store().set("Ballast/" + std::to_string(key / 50) + "/" + std::to_string(key), key);
        full.push_back(timeDrag());
        vc::settings::store().remove("Ballast");
    }
    std::printf("drag with 20,000 keys / with none: %.2f (limit 1.1); %.3f ms a step\n",
                median(full) / median(empty), median(empty) / (2 * steps * trips));
}

TEST(Window, SceneSwitch)
{
    const RunningApp app(useFullSize);
    addScenes(app, 2);
    const QStringList ids = app.sceneIds();
    QWidget& screen = app.find("screenWidget");
    const auto colour = [&] {
        const QPixmap pixel =
            screen.screen()->grabWindow(screen.winId(), screen.width() - 20, screen.height() - 20, 1, 1);
        return pixel.toImage().pixel(0, 0) & 0xffffff;
    };

    std::vector<double> frames;
    for (int i = 0; i < 30; ++i) {
        letRun((150 + i) * 1ms);
        const double start = milliseconds(CLOCK_MONOTONIC);
        app.window().setCurrentSceneBySceneId(ids[i % 2]);
        while (!vc::harness::near(colour(), i % 2 ? 0x0000ff : 0xff0000)) {
            ASSERT_LT(milliseconds(CLOCK_MONOTONIC) - start, 20'000);
            letRun(1ms);
        }
        frames.push_back((milliseconds(CLOCK_MONOTONIC) - start) / frameMs);
    }
    std::printf("switch to first new frame: median %.2f, worst %.2f frame times (limit 2)\n", median(frames),
                std::ranges::max(frames));
}

TEST(Window, LoadingTenScenes)
{
    const RunningApp app(useFullSize);
    addScenes(app, 10);
    letRun(500ms);

    QElapsedTimer total, gap;
    qint64 longestGap = 0;
    QTimer pulse;
    pulse.callOnTimeout([&] { longestGap = std::max(longestGap, gap.restart()); });
    QEventLoop loop;
    total.start();
    gap.start();
    pulse.start(1);
    app.window().loadSceneSetting([&] { loop.quit(); });
    loop.exec();
    const qint64 loadMs = total.elapsed();
    letRun(200ms);
    std::printf("ten scenes load in %lld ms; longest gap in the event loop %lld ms (limit 100)\n", loadMs,
                longestGap);
}

} // namespace
