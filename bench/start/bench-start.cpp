// How long the program takes from its start to its window and to the camera's picture in the preview: with
// ten stored scenes, and for a new user. Prints each time and its limit.
//
//   build/alone 300 --fresh with-sound with-display with-camera test_bench-start [STARTS]
//
// It starts the `Vireocast` that PATH finds, so two builds can be compared.
#include "Doldraven/Manager/DeviceManager.h"
#include "Doldraven/Manager/Editors/SceneEditor.h"
#include "Doldraven/Manager/Graph/CaptureTargets.h"
#include "Doldraven/mainwindow/OnAir/tests/Journey.h"
#include "Doldraven/mainwindow/Scenes/SceneList.h"
#include "bench/median.h"
#include "platform/screen/screen.h"
#include "tests/harness/camera.h"
#include <QElapsedTimer>
#include <QScreen>
#include <csignal>

using namespace journey;
using vc::harness::Folder;
using vc::harness::Process;

namespace {

constexpr int sceneCount = 10;
constexpr QRgb cameraColour = 0xC02080;

// Places on the screen, for the window of 1419 x 650 in the middle of 1920 x 1080.
constexpr QRect toolRow(260, 220, 1300, 60);
constexpr QPoint preview(1122, 515);

QImage grabScreen(const QRect& place)
{
    return QGuiApplication::primaryScreen()
        ->grabWindow(0, place.x(), place.y(), place.width(), place.height())
        .toImage();
}

// A window that has not been painted yet has one colour.
bool hasContent(const QRect& place)
{
    const QImage image = grabScreen(place).convertToFormat(QImage::Format_RGB32);
    const auto* const pixels = reinterpret_cast<const QRgb*>(image.constBits());
    const auto differs = [&](QRgb pixel) { return pixel != pixels[0]; };
    return std::count_if(pixels, pixels + image.width() * image.height(), differs) > 100;
}

bool showsCamera()
{
    const QRgb pixel = grabScreen({preview, QSize(1, 1)}).pixel(0, 0);
    return vc::harness::near(pixel & 0xffffff, cameraColour, 30);
}

// One start of the program: the milliseconds until each of its phases.
class Start {
public:
    explicit Start(std::map<std::string, std::string> environment = {})
    {
        // Outside of tests the program has its own registry, and no other plug-ins.
        environment["GST_REGISTRY"] = environment["GST_PLUGIN_PATH"] = "";
        m_time.start();
        m_program = Process({"Vireocast"}, {.environment = std::move(environment), .cameras = true});
    }
    ~Start()
    {
        m_program.signal(SIGTERM);
        EXPECT_EQ(m_program.wait(), 0);
    }

    double until(const std::function<bool()>& condition, const char* what) const
    {
        if (!vc::harness::eventually(condition, 60)) throw std::runtime_error(what);
        return double(m_time.nsecsElapsed()) / 1e6;
    }

private:
    QElapsedTimer m_time;
    Process m_program;
};

// Remains until `build/env --fresh` deletes its folder.
QString storedPicture(QSize size)
{
    QImage image(size, QImage::Format_RGB32);
    image.fill(Qt::blue);
    const QString path = qEnvironmentVariable("XDG_CONFIG_HOME") + "/picture.png";
    EXPECT_TRUE(image.save(path));
    return path;
}

bool hasWindow()
{
    return !vc::screen::windows().empty();
}

} // namespace

// Runs in a process of its own, which must end before the program can start.
TEST(Preparation, StoreTenScenes)
{
    if (!QCoreApplication::arguments().contains("store")) GTEST_SKIP() << "runs below TenScenes";
    const RunningApp app([] {
        auto* settings = GlobalSettingController::getInstance();
        settings->setShowInstructionsDialog(false);
        settings->setFirstTimeOpenAp(false);
    });
    QString camera;
    require(
        [&] {
            const auto devices = DeviceManager::singleton()->getAllVideoDeviceList();
            if (!devices.isEmpty()) camera = devices.first().strId;
            return !camera.isEmpty();
        },
        "the camera");
    const QSize canvas = app.scene().canvasSize();
    for (int i = 0; i < sceneCount; ++i) {
        ASSERT_TRUE(i == 0 || app.window().createSceneBySceneName(SceneList::newSceneId()));
        ASSERT_TRUE(app.scene().addImageToGraph("ImageCapture_0", "Picture", storedPicture(canvas)));
        ASSERT_TRUE(app.scene().addTextToGraph("TextCapture_0", "Title"));
        if (i == 0) {
            const auto screen = CaptureTargets::list().screens.first();
            ASSERT_TRUE(app.scene().addMonitorToGraph("MonitorCapture_0", "Screen", screen, true, true));
        }
        if (!app.scene().videoSources().contains(camera))
            require([&] { return app.scene().addDeviceToGraph(camera); }, "the camera in the scene");
        require([&] { return SceneEditor::current().place(camera, QRect({}, canvas)); }, "its place");
    }
    require([] { return showsCamera(); }, "the camera's picture");
}

TEST(Start, TenScenes)
{
    const int starts = std::max(1, QCoreApplication::arguments().value(1, "3").toInt());
    vc::harness::Cameras cameras;
    cameras.unplug("2");
    cameras.plug("port=2,vendor=1234,name=Webcam,formats=YUY2:1920x1080@30+YUY2:1280x720@30");
    cameras.film("2", 1920, 1080, {"-f", "lavfi", "-i", "color=0xC02080"});
    Process preparation({"/proc/self/exe", "--gtest_filter=Preparation.*", "store"}, {.cameras = true});
    ASSERT_EQ(preparation.wait(), 0);

    std::vector<double> windows, paints, pictures;
    for (int i = 0; i < starts; ++i) {
        const Start start;
        windows.push_back(start.until(hasWindow, "no window"));
        paints.push_back(start.until([] { return hasContent(toolRow); }, "the window stays empty"));
        pictures.push_back(start.until(showsCamera, "no picture from the camera"));
        std::printf("window %.0f ms, painted %.0f ms, picture %.0f ms\n", windows.back(), paints.back(),
                    pictures.back());
        std::fflush(stdout);
    }
    std::printf("ten scenes, median: window %.0f ms, painted %.0f ms, picture %.0f ms (limit 2000)\n",
                median(windows), median(paints), median(pictures));
}

// Nothing is stored yet, not even the registry of the media plug-ins.
TEST(Start, NewUser)
{
    const Folder home;
    std::map<std::string, std::string> environment;
    for (const char* name : {"XDG_CONFIG_HOME", "XDG_STATE_HOME", "XDG_CACHE_HOME", "XDG_DATA_HOME"})
        environment[name] = home / name;
    const Start start(environment);
    const double splash = start.until(hasWindow, "no window");
    const auto asksForLayout = [] {
        return std::ranges::any_of(vc::screen::windows(),
                                   [](const auto& window) { return window.owner == "Vireocast"; });
    };
    const double question = start.until(asksForLayout, "no question for the layout");
    std::printf("new user: splash %.0f ms, question for the layout %.0f ms\n", splash, question);
}
