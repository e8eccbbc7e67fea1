#include "Doldraven/mainwindow/tests/RunningApp.h"
#include "Doldraven/Util/Settings/GlobalSettingController.h"
#include "Doldraven/mainwindow/Scenes/SceneList.h"
#include "Doldraven/mainwindow/Startup/Application.h"
#include "platform/settings/settings.h"
#include "tests/harness/media.h"
#include <QDir>

namespace {

constexpr int mode720p30 = 13;

struct ApplicationOwner : testing::Environment {
    void TearDown() override { application.reset(); }
    std::optional<Application> application;
};
auto* const owner = static_cast<ApplicationOwner*>(testing::AddGlobalTestEnvironment(new ApplicationOwner));

} // namespace

RunningApp::RunningApp(const std::function<void()>& configure)
{
    if (!qEnvironmentVariable("XDG_CONFIG_HOME").contains("/vireocast-"))
        throw std::runtime_error("This test erases the settings: run it through `build/env --fresh`");
    for (const std::string& group : vc::settings::store().groups("")) vc::settings::store().remove(group);

    auto* settings = GlobalSettingController::getInstance();
    settings->ensureBuiltInProfiles();
    settings->setCurrentProfile(BUILT_IN_PROFILES[PROFILE_LANDSCAPE]);
    settings->setRecordResolutionFpsIndex(mode720p30);
    settings->setSnapshotPath(folder());
    if (configure) configure();

    if (owner->application) {
        reload();
    } else {
        owner->application.emplace();
        uitest::require([this] { return window().areScenesLoaded(); }, "the application's scenes");
    }
    if (!QTest::qWaitForWindowExposed(&window(), 60'000))
        throw std::runtime_error("The window did not appear");
}

RunningApp::~RunningApp()
{
    const auto unloaded = std::make_shared<bool>(false);
    window().unloadScenes([unloaded] { *unloaded = true; });
    EXPECT_TRUE(uitest::waitFor([&] { return *unloaded; }, std::chrono::seconds(60)));
}

CGraphManager& RunningApp::scene() const
{
    CGraphManager* scene = CSceneManager::singleton()->getMainGraph();
    if (!scene) throw std::runtime_error("No scene is on air");
    return *scene;
}

QStringList RunningApp::sceneIds() const
{
    QStringList ids;
    for (const CGraphManager* graph : window().getAllSceneGraph()) ids << graph->graphId();
    return ids;
}

void RunningApp::reload() const
{
    const auto loaded = std::make_shared<bool>(false);
    window().loadSceneSetting([loaded] { *loaded = true; });
    uitest::require([&] { return *loaded; }, "the scenes");
}

QStringList RunningApp::recordings() const
{
    QStringList paths;
    const QDir saved(m_folder.filePath("Vireocast"));
    for (const QFileInfo& file : saved.entryInfoList({"*.mp4"}, QDir::Files, QDir::Time | QDir::Reversed))
        paths << file.filePath();
    return paths;
}

QString RunningApp::picture(const QColor& colour, QSize size) const
{
    QImage image(size, QImage::Format_RGB32);
    image.fill(colour);
    const QString path = m_folder.filePath(
        QString("%1-%2x%3.png").arg(colour.name().mid(1)).arg(size.width()).arg(size.height()));
    if (!image.save(path)) throw std::runtime_error("Cannot write " + path.toStdString());
    return path;
}

void RunningApp::addScenes(const QList<QColor>& colours) const
{
    for (const QColor& colour : colours) {
        if (!scene().videoSources().isEmpty()) window().createSceneBySceneName(SceneList::newSceneId());
        ASSERT_TRUE(scene().addImageToGraph("ImageCapture_0", colour.name(), picture(colour)));
    }
}

bool shows(QWidget& screen, const QColor& colour, QPointF point)
{
    return uitest::waitFor([&] {
        const QImage image = uitest::grab(screen);
        const QRgb pixel = image.pixel(int(point.x() * image.width()), int(point.y() * image.height()));
        return vc::harness::near(pixel & 0xffffff, colour.rgb() & 0xffffff);
    });
}
