// Measures what the managers cost the GUI thread, with ten scenes of a screen, an image and a text at
// 1080p60.
//
//   build/alone 120 --fresh with-display with-sound bench-scenes [SWITCHES]
//
// 1. How long each operation blocks its caller. The limit is 100 ms.
// 2. The time from a scene switch to the new scene in the preview, in frame times. The limit is 2.
// 3. Dragging a source with 20,000 stored keys against an empty store. The limit is 1.1.
#include "Doldraven/Manager/CSceneManager.h"
#include "Doldraven/Manager/DeviceManager.h"
#include "Doldraven/Manager/Graph/CaptureTargets.h"
#include "Doldraven/Util/Settings/GlobalSettingController.h"
#include "bench/median.h"
#include "ui/VideoSurface.h"
#include <QApplication>
#include <QElapsedTimer>
#include <QScreen>
#include <QTemporaryDir>
#include <QThread>
#include <QTimer>
#include <cstdio>

namespace {

constexpr QSize Canvas(1920, 1080);
constexpr int Fps = 60;
constexpr int SceneCount = CSceneManager::MaxScenes;

std::map<std::string, std::vector<double>> durations; // in ms, by operation

double millisecondsOf(const std::function<void()>& work)
{
    QElapsedTimer timer;
    timer.start();
    work();
    return double(timer.nsecsElapsed()) / 1e6;
}

void timed(const char* operation, const std::function<void()>& work)
{
    durations[operation].push_back(millisecondsOf(work));
}

void runEventLoop(int milliseconds)
{
    QEventLoop loop;
    QTimer::singleShot(milliseconds, &loop, &QEventLoop::quit);
    loop.exec();
}

QString sceneId(int number)
{
    return QString("{%1}").arg(number);
}

QColor sceneColor(int number)
{
    return number % 2 ? Qt::red : Qt::blue;
}

// The image ends up in the top left quarter of the canvas.
void addSources(CGraphManager& scene, const QString& imagePath)
{
    const auto screen = CaptureTargets::list().screens.first();
    timed("add a screen", [&] { scene.addMonitorToGraph("screen", "Screen", screen, true, true); });
    timed("add an image", [&] { scene.addImageToGraph("image", "Image", imagePath); });
    timed("add a text", [&] { scene.addTextToGraph("text", "Text"); });
}

void loadScenes(QWidget& preview, const QList<QWidget*>& thumbnails)
{
    CSceneManager& scenes = *CSceneManager::singleton();
    timed("stop all graphs", [&] { scenes.stopMainGraph(); });
    timed("start the default audio graph", [&] { scenes.startDefaultAudioGraph(nullptr); });
    scenes.startMainGraph(&preview, Canvas.width(), Canvas.height(), Fps, 2);
    for (int i = 0; i < SceneCount; ++i) {
        timed("create and run a scene", [&] {
            scenes.addGraph(sceneId(i));
            CGraphManager& scene = *scenes.getGraph(sceneId(i));
            scene.createGraph(thumbnails[i], Canvas.width(), Canvas.height(), Fps, false, 2, -1);
            scene.runGraph(true);
        });
        for (bool more = true; more; runEventLoop(0))
            timed("restore a source", [&] { more = scenes.getGraph(sceneId(i))->restoreNextSource(); });
    }
    scenes.setCurrentGraph(sceneId(0));
    runEventLoop(1000);
}

std::vector<double> switchLatencies(QWidget& preview, int switches)
{
    std::vector<double> frameTimes;
    for (int i = 1; i <= switches; ++i) {
        const double milliseconds = millisecondsOf([&] {
            timed("switch the scene",
                  [&] { CSceneManager::singleton()->setCurrentGraph(sceneId(i % SceneCount)); });
            const QDeadlineTimer deadline(2000);
            const auto shown = [&] {
                return preview.screen()->grabWindow(preview.winId(), 20, 20, 1, 1).toImage();
            };
            while (shown().pixelColor(0, 0) != sceneColor(i) && !deadline.hasExpired()) QThread::msleep(1);
        });
        frameTimes.push_back(milliseconds * Fps / 1000);
        runEventLoop(305);
    }
    return frameTimes;
}

// The median time of one mouse move.
double dragMilliseconds(CGraphManager& scene)
{
    std::vector<double> moves;
    for (int x = 0; x < 600; ++x) {
        moves.push_back(millisecondsOf([&] {
            QList<OrderedSourceInfo> sources;
            scene.getOrderedOverlayInfo(sources);
            sources[1].overlayInfo.mX = x;
            scene.setVideoOverlayInfo(sources[1].nSourceId, sources[1].overlayInfo, {}, true);
        }));
        runEventLoop(4);
    }
    durations["drag a source"].insert(durations["drag a source"].end(), moves.begin(), moves.end());
    return median(moves);
}

} // namespace

int main(int argc, char** argv)
{
    QApplication application(argc, argv);
    const int switches = argc > 1 ? std::max(1, std::atoi(argv[1])) : 50;
    GlobalSettingController::getInstance()->setCurrentProfile("Benchmark");
    CSceneManager& scenes = *CSceneManager::singleton();
    DeviceManager::singleton()->init();
    while (!DeviceManager::singleton()->isInitFinished()) runEventLoop(10);

    QWidget window;
    window.resize(144 * SceneCount, 630);
    VideoSurface preview(&window);
    preview.resize(960, 540);
    QList<QWidget*> thumbnails;
    for (int i = 0; i < SceneCount; ++i) {
        thumbnails.append(new VideoSurface(&window));
        thumbnails.last()->setGeometry(144 * i, 545, 144, 81);
    }
    window.show();

    loadScenes(preview, thumbnails);
    const QTemporaryDir folder;
    for (int i = 0; i < SceneCount; ++i) {
        QImage image(Canvas, QImage::Format_RGB32);
        image.fill(sceneColor(i));
        const QString path = folder.filePath(QString("%1.png").arg(i));
        image.save(path);
        addSources(*scenes.getGraph(sceneId(i)), path);
    }
    loadScenes(preview, thumbnails);

    timed("run the output graph", [&] { scenes.runOutputGraph(); });
    const std::vector<double> latencies = switchLatencies(preview, switches);
    timed("delete the output graph", [&] { scenes.getOutputGraph()->deleteGraph(); });

    const double emptyStore = dragMilliseconds(*scenes.getMainGraph());
    for (int i = 0; i < 20000; ++i)
        SettingsGroup("Profile/Other").child(QString::number(i / 20)).set(std::to_string(i), i);
    const double fullStore = dragMilliseconds(*scenes.getMainGraph());

    for (const char* id : {"screen", "image", "text"})
        timed("remove a source", [&] { scenes.getMainGraph()->removeDeviceFromGraph(id, true, true); });
    timed("remove a scene", [&] { scenes.removeGraph(scenes.getCurrenMainGraphId(), true); });
    scenes.shutdown();

    for (const auto& [operation, values] : durations)
        std::printf("%-30s median %7.2f ms, longest %7.2f ms\n", operation.c_str(), median(values),
                    std::ranges::max(values));
    std::printf("switch to first new frame: median %.1f, longest %.1f frame times\n", median(latencies),
                std::ranges::max(latencies));
    std::printf("drag with 20,000 keys against none: %.2f\n", fullStore / emptyStore);
}
