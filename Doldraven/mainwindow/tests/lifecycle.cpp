// Starts and ends the real program from outside, by clicks, keys and signals.
#include "Doldraven/Manager/GraphTypes.h"
#include "Doldraven/Util/Settings/DeviceSettingController.h"
#include "Doldraven/Util/Settings/GlobalSettingController.h"
#include "platform/paths/paths.h"
#include "platform/process/process.h"
#include "platform/settings/settings.h"
#include "tests/harness/cloud.h"
#include "tests/harness/display.h"
#include "tests/harness/media.h"
#include <QImage>
#include <QUuid>
#include <csignal>
#include <gtest/gtest.h>
#include <optional>
#include <sstream>
#include <thread>

using namespace vc::harness;
using namespace std::chrono_literals;
namespace fs = std::filesystem;

namespace {

constexpr double patience = 60;
constexpr std::uint32_t red = 0xff0000, green = 0x00ff00, black = 0;

// Places on the screen, for the window of 1419 x 650 in the middle of 1920 x 1080.
constexpr QPoint origin(250, 215);
constexpr QPoint closeButton = origin + QPoint(1390, 19);
constexpr QPoint minimizeButton = origin + QPoint(1310, 19);
constexpr QPoint recordButton = origin + QPoint(1133, 56);
constexpr QPoint accountButton = origin + QPoint(27, 535);
constexpr QPoint googleButton = origin + QPoint(570, 223); // in the login dialog
constexpr QPoint preview = origin + QPoint(872, 300);
constexpr QPoint sceneTile(int index)
{
    return origin + QPoint(462 + 172 * index, 582);
}

class Lifecycle : public testing::Test {
protected:
    void SetUp() override
    {
        ASSERT_TRUE(qEnvironmentVariable("XDG_CONFIG_HOME").contains("/vireocast-"))
            << "needs build/env --fresh";
        auto& store = vc::settings::store();
        store.flush();
        for (const std::string& group : store.groups("")) store.remove(group);
        store.flush();
    }

    void storeScenes(std::initializer_list<std::uint32_t> colours)
    {
        auto* settings = GlobalSettingController::getInstance();
        settings->setCurrentProfile(profile);
        settings->setRecordResolutionFpsIndex(13); // 1280 x 720 at 30
        settings->setSnapshotPath(folder.path().c_str());
        int order = 0;
        for (const std::uint32_t colour : colours) {
            const QString path = (folder / (std::to_string(colour) + ".png")).c_str();
            QImage image(1280, 720, QImage::Format_RGB32);
            image.fill(QColor(colour));
            ASSERT_TRUE(image.save(path));
            DeviceSettingController source("Video", profile, QUuid::createUuid().toString(),
                                           "ImageCapture_0");
            source.setSceneChildType(GRAPH_SOURCE_IMAGE);
            source.setDevicePath(path);
            source.setGraphOrder(++order);
        }
        ASSERT_TRUE(vc::settings::flushAll());
    }

    static Process start() { return Process({"Vireocast"}); }
    static int exitStatus(Process& program)
    {
        return eventually([&] { return !program.running(); }, patience) ? program.wait() : -1;
    }

    void click(QPoint place) const { display.click(place.x(), place.y()); }
    bool shows(QPoint place, std::uint32_t colour) const
    {
        return eventually([&] { return near(display.colour(place.x(), place.y()), colour); }, patience);
    }

    // The ids of the windows that the window manager knows.
    static std::vector<std::string> windows()
    {
        std::istringstream words(outputOf({"xprop", "-root", "_NET_CLIENT_LIST"}));
        std::vector<std::string> ids;
        for (std::string word; words >> word;)
            if (word.starts_with("0x")) ids.push_back(word.substr(0, word.find(',')));
        return ids;
    }
    static bool isActive(const std::string& window)
    {
        return outputOf({"xprop", "-root", "_NET_ACTIVE_WINDOW"}).find(window) != std::string::npos;
    }
    static bool dialogIsActive(std::size_t windowCount)
    {
        const auto ids = windows();
        return ids.size() == windowCount && isActive(ids.back());
    }

    static bool hasMicrophone(bool expected)
    {
        const auto count = [] {
            return outputOf({"sh", "-c", "pactl list short sources | grep vireocast_ | wc -l"});
        };
        return eventually([&] { return std::stoi(count()) == int(expected); }, patience);
    }

    fs::path recording() const
    {
        std::error_code missing;
        for (const auto& entry : fs::directory_iterator(folder / "Vireocast", missing))
            if (entry.path().extension() == ".mp4") return entry;
        return {};
    }

    // Some players show only what the index covers.
    static bool isIndexComplete(const fs::path& file)
    {
        const std::string counts =
            outputOf({"ffprobe", "-v", "error", "-select_streams", "v", "-count_packets", "-show_entries",
                      "stream=nb_frames,nb_read_packets", "-of", "default=nw=1:nk=1", file});
        std::istringstream numbers(counts);
        int indexed = 0, present = -1;
        numbers >> indexed >> present;
        return indexed == present;
    }

    const QString profile = BUILT_IN_PROFILES[PROFILE_LANDSCAPE];
    vc::harness::Display display;
    Folder folder;
};

enum Ending { CloseButton, Terminate, Kill };
class EndedWhileRecording : public Lifecycle, public testing::WithParamInterface<Ending> {};

TEST_P(EndedWhileRecording, TheFilePlaysAndTheScenesReturn)
{
    storeScenes({red, green});
    Process program = start();
    ASSERT_TRUE(shows(preview, red));
    click(sceneTile(2)); // adds a scene
    ASSERT_TRUE(shows(preview, black));
    click(sceneTile(1));
    ASSERT_TRUE(shows(preview, green));

    click(recordButton);
    ASSERT_TRUE(eventually([&] { return !recording().empty(); }, patience));
    const auto began = std::chrono::steady_clock::now();
    std::this_thread::sleep_for(4s);
    if (GetParam() == CloseButton) {
        click(closeButton);
        ASSERT_TRUE(eventually([] { return dialogIsActive(2); }, patience));
    }
    const std::chrono::duration<double> recorded = std::chrono::steady_clock::now() - began;
    if (GetParam() == CloseButton)
        display.key("Return");
    else
        program.signal(GetParam() == Kill ? SIGKILL : SIGTERM);
    EXPECT_EQ(exitStatus(program), GetParam() == Kill ? 128 + SIGKILL : 0);
    EXPECT_TRUE(hasMicrophone(false));

    const Media file(recording());
    std::printf("recorded %.2f s, the file holds %.2f s\n", recorded.count(), file.video().duration);
    EXPECT_GT(file.video().duration, recorded.count() - 2);
    EXPECT_GT(file.audio().duration, recorded.count() - 2);
    EXPECT_TRUE(near(file.picture(file.video().duration - 0.2).colour(640, 360), green, 40));

    EXPECT_EQ(isIndexComplete(recording()), GetParam() != Kill);
    ASSERT_TRUE(eventually([] { return windows().empty(); }, patience));
    program = start();
    EXPECT_TRUE(shows(preview, green));
    EXPECT_TRUE(eventually([&] { return isIndexComplete(recording()); }, patience));
    EXPECT_TRUE(shows(sceneTile(0), red));
    EXPECT_TRUE(shows(sceneTile(2), black));
    EXPECT_TRUE(hasMicrophone(true));
    click(closeButton); // nothing runs, so nothing is asked
    EXPECT_EQ(exitStatus(program), 0);
}

std::string endingName(const testing::TestParamInfo<Ending>& info)
{
    return std::array{"CloseButton", "Terminate", "Kill"}[info.param];
}
INSTANTIATE_TEST_SUITE_P(, EndedWhileRecording, testing::Values(CloseButton, Terminate, Kill), endingName);

TEST_F(Lifecycle, APictureThatWasSavedInAnotherShapeIsNotSqueezed)
{
    storeScenes({green});
    const QPoint side = preview - QPoint(280, 0);
    for (const bool isSquare : {false, true}) {
        Process program = start();
        ASSERT_TRUE(shows(preview, green));
        EXPECT_TRUE(shows(side, isSquare ? black : green));
        program.signal(SIGTERM);
        EXPECT_EQ(exitStatus(program), 0);

        QImage square(720, 720, QImage::Format_RGB32);
        square.fill(QColor(green));
        ASSERT_TRUE(square.save((folder / (std::to_string(green) + ".png")).c_str()));
    }
}

TEST_F(Lifecycle, DamagedSettingsAreRestoredAndTheUserIsTold)
{
    storeScenes({green});
    const fs::path settings = vc::paths::config() / "Vireocast.conf";
    const auto size = fs::file_size(settings);
    fs::resize_file(settings, 0);
    fs::resize_file(settings, size); // zeros
    Process program = start();
    EXPECT_TRUE(shows(sceneTile(0), green));
    EXPECT_TRUE(eventually([] { return dialogIsActive(2); }, patience));
    program.signal(SIGTERM);
    EXPECT_EQ(exitStatus(program), 0);
}

// As on a full disk, nothing can be written. The user may make room and close the window then.
TEST_F(Lifecycle, ScenesThatCannotBeSavedAreNotLostInSilence)
{
    storeScenes({red});
    Process program = start();
    ASSERT_TRUE(shows(preview, red));
    const fs::path settings = vc::paths::config() / "Vireocast.conf";
    const fs::path kept = settings.string() + ".kept";
    fs::rename(settings, kept);
    fs::create_directories(settings / "in the way");
    click(sceneTile(1)); // adds a scene
    ASSERT_TRUE(shows(preview, black));
    click(closeButton);
    ASSERT_TRUE(eventually([] { return dialogIsActive(2); }, patience));
    display.key("Escape");
    ASSERT_TRUE(eventually([] { return windows().size() == 1; }, patience));
    fs::remove_all(settings);
    fs::rename(kept, settings);
    click(closeButton);
    EXPECT_EQ(exitStatus(program), 0);
    program = start();
    EXPECT_TRUE(shows(sceneTile(0), red));
    EXPECT_TRUE(shows(sceneTile(1), black));
    program.signal(SIGTERM);
    EXPECT_EQ(exitStatus(program), 0);
}

// The X server is the first to go when the user logs out.
TEST_F(Lifecycle, ARecordingIsCompleteWhenTheDesktopSessionEnds)
{
    storeScenes({green});
    std::optional<vc::harness::Display> session(std::in_place);
    Process program = start();
    ASSERT_TRUE(eventually([&] { return near(session->colour(preview.x(), preview.y()), green); }, patience));
    session->click(recordButton.x(), recordButton.y());
    ASSERT_TRUE(eventually([&] { return !recording().empty(); }, patience));
    std::this_thread::sleep_for(4.5s); // the file grows in steps of a second
    session.reset();
    EXPECT_EQ(exitStatus(program), EXIT_FAILURE);

    const Media file(recording());
    EXPECT_GT(file.video().duration, 4.2);
    EXPECT_GT(file.audio().duration, 4.2);
}

TEST_F(Lifecycle, EightStartsGiveOneWindowAndAnotherBringsItToTheFront)
{
    storeScenes({red});
    std::vector<Process> programs;
    for (int i = 0; i < 8; ++i) programs.push_back(start());
    ASSERT_TRUE(
        eventually([&] { return std::ranges::count_if(programs, &Process::running) == 1; }, patience));
    for (Process& program : programs) EXPECT_TRUE(program.running() || program.wait() == 0);
    ASSERT_TRUE(shows(preview, red));
    ASSERT_EQ(windows().size(), 1u);
    const std::string window = windows().front();

    const auto startAgain = [&] {
        Process again = start();
        EXPECT_EQ(exitStatus(again), 0);
        EXPECT_TRUE(shows(preview, red));
        EXPECT_TRUE(eventually([&] { return isActive(window); }, patience));
    };
    const Process cover({"xlogo", "-geometry", "1600x900+100+100", "-bg", "#00ff00", "-fg", "#00ff00"});
    ASSERT_TRUE(shows(preview, green));
    startAgain();

    click(minimizeButton);
    ASSERT_TRUE(shows(preview, green));
    startAgain();
}

TEST_F(Lifecycle, ACameraClientThatWasThereFirstGetsTheScene)
{
    storeScenes({red});
    const fs::path frames = folder / "frames";
    const Process client({"with-virtual-camera", "ffmpeg", "-nostdin", "-v", "error", "-f", "v4l2",
                          "-video_size", "640x360", "-i", "/dev/video42", "-vf",
                          "crop=32:32,format=bgr0,scale=1:1", "-flush_packets", "1", "-f", "rawvideo",
                          frames},
                         {.environment = {{"VIREOCAST_PROGRAM", "/bin/true"}}});
    const auto clientSeesRed = [&](bool expected) {
        const std::string pixels = contents(frames);
        std::uint32_t last = 0;
        if (pixels.size() < sizeof last) return false;
        std::memcpy(&last, &pixels[(pixels.size() / sizeof last - 1) * sizeof last], sizeof last);
        return near(last & 0xffffff, red, 40) == expected;
    };
    for (const int ending : {SIGKILL, SIGTERM}) {
        ASSERT_TRUE(eventually([&] { return clientSeesRed(false); }, patience));
        Process program = start();
        EXPECT_TRUE(eventually([&] { return clientSeesRed(true); }, patience));
        program.signal(ending);
        EXPECT_EQ(exitStatus(program), ending == SIGKILL ? 128 + SIGKILL : 0);
    }
}

TEST_F(Lifecycle, TheUserStaysSignedIn)
{
    const CloudService service;
    service.install(vc::paths::config());
    const Browser browser;
    storeScenes({red});
    for (const bool firstStart : {true, false}) {
        Process program = start();
        ASSERT_TRUE(shows(preview, red));
        click(accountButton);
        if (firstStart) {
            ASSERT_TRUE(display.waitForWindow("Sign In", patience));
            click(googleButton);
        }
        EXPECT_TRUE(display.waitForWindow("Account", patience));
        program.signal(SIGTERM);
        EXPECT_EQ(exitStatus(program), 0);
    }
    EXPECT_EQ(service.requests("/tw/users/social/login").size(), 1u);
    fs::remove(vc::paths::config() / "endpoints.ini");
}

TEST_F(Lifecycle, TheTitleBarMovesTheWindowAndAnEdgeResizesIt)
{
    storeScenes({red});
    const Process program = start();
    ASSERT_TRUE(shows(preview, red));
    const std::string window = windows().front();

    // Wiggles the pointer near its goal until the window manager has taken over and the window follows.
    const auto dragUntil = [&](QPoint from, QPoint by, const char* key, int low, int high) {
        display.move(from.x(), from.y());
        outputOf({"xdotool", "mousedown", "1", "mousemove_relative", "1", "0"});
        int wiggle = 0;
        const bool arrived = eventually(
            [&] {
                display.move(from.x() + by.x() + (wiggle ^= 1), from.y() + by.y());
                const std::string info = outputOf({"xwininfo", "-id", window});
                const int value = std::stoi(info.substr(info.find(key) + std::strlen(key)));
                return value >= low && value <= high;
            },
            patience);
        outputOf({"xdotool", "mouseup", "1"});
        return arrived;
    };
    EXPECT_TRUE(dragUntil(origin + QPoint(1417, 300), {-100, 0}, "Width:", 1316, 1322));
    EXPECT_TRUE(dragUntil(origin + QPoint(600, 19), {-100, 50}, "Absolute upper-left X:", 147, 153));
}

TEST_F(Lifecycle, TheSplashGoesWithTheFirstWindowAndListedFoldersAfterTheEnd)
{
    const fs::path module = folder / "module";
    fs::create_directories(module / "data");
    const SettingsGroup list("Global/RemoveModule");
    list.set("Effects", module.c_str());
    storeScenes({red});

    Process program = start();
    ASSERT_TRUE(shows(preview, red));
    EXPECT_TRUE(vc::process::running((vc::paths::program() / "WelcomeWindow").native()).empty());
    program.signal(SIGTERM);
    EXPECT_EQ(exitStatus(program), 0);
    EXPECT_TRUE(eventually([&] { return !fs::exists(module); }, patience));
    vc::settings::store().flush(); // reads what the program has saved
    EXPECT_TRUE(list.keys().isEmpty());
    EXPECT_FALSE(GlobalSettingController::getInstance()->getFirstTimeOpenAp());
}

TEST_F(Lifecycle, LeavingTheFirstWizardEndsTheProgramWithoutAProfile)
{
    for (const bool bySignal : {false, true}) {
        Process program = start();
        ASSERT_TRUE(eventually([] { return dialogIsActive(1); }, patience));
        bySignal ? program.signal(SIGTERM) : display.key("alt+F4");
        EXPECT_EQ(exitStatus(program), 0);
        ASSERT_TRUE(eventually([] { return windows().empty(); }, patience));
    }
    vc::settings::store().flush(); // reads what the program has saved
    EXPECT_TRUE(GlobalSettingController::getInstance()->getCurrentProfile().isEmpty());
}

} // namespace
