// Clicks and types at random in the real program while it records. It must neither crash nor hang, and each
// file that it leaves must play.
//
//   INPUTS=10000 SEED=1 build/asan/alone 7200 --fresh with-sound with-display with-camera random-input
//
// The program sees a read-only file system apart from the test's folder, because anything may be clicked in
// its file choosers.
#include "Doldraven/Manager/GraphTypes.h"
#include "Doldraven/Util/Settings/GlobalSettingController.h"
#include "platform/settings/settings.h"
#include "tests/harness/camera.h"
#include "tests/harness/display.h"
#include "tests/harness/media.h"
#include <QRect>
#include <csignal>
#include <gtest/gtest.h>
#include <random>
#include <set>
#include <sstream>

using namespace vc::harness;
namespace fs = std::filesystem;

namespace {

constexpr double patience = 90;
constexpr QRect screen(0, 0, 1920, 1080);
constexpr int inputsPerBatch = 10;
constexpr int inputsPerStart = 1000; // then it is ended and started again

const std::vector<std::string> keys{
    "Tab",   "Tab",    "Tab",    "shift+Tab", "Return",    "Return",  "space",    "Escape", "Escape", "Up",
    "Down",  "Left",   "Right",  "Delete",    "BackSpace", "Home",    "End",      "F1",     "F2",     "F5",
    "F11",   "ctrl+a", "ctrl+c", "ctrl+v",    "ctrl+z",    "ctrl+s",  "alt+F1",   "menu",   "7",      "0",
    "minus", "a",      "Z",      "percent",   "slash",     "Page_Up", "Page_Down"};

// The tools need no sanitizer, which makes them slow.
std::string run(const std::vector<std::string>& command)
{
    return outputOf(command, {.environment = {{"LD_PRELOAD", ""}}});
}

// The folder that `build/env --fresh` made for this test.
fs::path home()
{
    return fs::path(qEnvironmentVariable("XDG_CONFIG_HOME").toStdString()).parent_path();
}

void storeFirstScene(const fs::path& folder)
{
    auto* settings = GlobalSettingController::getInstance();
    settings->setCurrentProfile(BUILT_IN_PROFILES[PROFILE_LANDSCAPE]);
    settings->setRecordResolutionFpsIndex(13); // 1280 x 720 at 30
    settings->setSnapshotPath(folder.c_str());
    settings->setShowInstructionsDialog(false);
    ASSERT_TRUE(vc::settings::flushAll());
}

// Leaves dialogs and clicks the record button.
void addRecordingStart(const std::vector<QRect>& windows, std::vector<std::string>& command)
{
    const QRect window =
        std::ranges::max(windows, {}, [](const QRect& place) { return place.width() * place.height(); });
    for (const std::string word : {"key", "Escape", "Escape", "Escape", "mousemove"}) command.push_back(word);
    command.push_back(std::to_string(window.right() - 142));
    command.push_back(std::to_string(window.top() + 56));
    for (const std::string word : {"click", "1", "sleep", "1"}) command.push_back(word);
}

class Monkey {
public:
    explicit Monkey(unsigned seed) : m_random(seed) {}

    int below(int limit) { return std::uniform_int_distribution(0, std::max(0, limit - 1))(m_random); }

    // One input as arguments of xdotool.
    void addInput(const QRect& window, std::vector<std::string>& command)
    {
        const auto add = [&](std::initializer_list<std::string> words) {
            command.insert(command.end(), words);
        };
        const auto moveInto = [&] {
            add({"mousemove", std::to_string(window.x() + below(window.width())),
                 std::to_string(window.y() + below(window.height()))});
        };
        const int kind = below(100);
        if (kind < 20) return add({"key", keys[std::size_t(below(int(keys.size())))]});
        moveInto();
        if (kind < 75) return add({"click", "1"});
        if (kind < 82) return add({"click", "--repeat", "2", "1"});
        if (kind < 88) return add({"click", "3"});
        if (kind < 94) return add({"click", below(2) ? "4" : "5"});
        add({"mousedown", "1"});
        moveInto();
        add({"mouseup", "1"});
    }

private:
    std::mt19937 m_random;
};

class Studio {
public:
    void start()
    {
        m_program = Process(
            {"unshare", "-rm", "sh", "-c",
             "mount --bind \"$0\" \"$0\" && mount -o remount,bind,ro / && cd \"$0\" && exec Vireocast",
             home()},
            {.environment = {{"HOME", home()}, {"TMPDIR", home()}}, .cameras = true});
        if (!eventually([&] { return !windows().empty() || !m_program.running(); }, patience) ||
            !m_program.running())
            throw std::runtime_error("the program does not start");
    }

    bool running() { return m_program.running(); }
    int end()
    {
        m_program.signal(SIGTERM);
        return eventually([&] { return !m_program.running(); }, patience) ? m_program.wait() : -1;
    }
    int exitStatus() { return m_program.wait(); }

    std::vector<QRect> windows() const
    {
        std::vector<QRect> found;
        std::istringstream ids(run(
            {"sh", "-c",
             "xdotool search --all --onlyvisible --pid " + std::to_string(m_program.pid()) + " '' || true"}));
        for (std::string id; ids >> id;) {
            if (id.find_first_not_of("0123456789") != std::string::npos) continue; // an error message
            // A window can vanish between the two questions.
            std::istringstream lines(
                run({"sh", "-c", "xdotool getwindowgeometry --shell " + id + " || true"}));
            std::map<std::string, int> values;
            for (std::string line; std::getline(lines, line);)
                if (const auto sign = line.find('='); sign != std::string::npos)
                    values[line.substr(0, sign)] = std::atoi(line.c_str() + sign + 1);
            const QRect place = screen & QRect(values["X"], values["Y"], values["WIDTH"], values["HEIGHT"]);
            if (place.width() > 8 && place.height() > 8) found.push_back(place);
        }
        return found;
    }

    // The recordings that the program has open.
    std::set<fs::path> openRecordings() const
    {
        std::set<fs::path> files;
        std::error_code gone;
        for (const auto& entry :
             fs::directory_iterator("/proc/" + std::to_string(m_program.pid()) + "/fd", gone)) {
            const fs::path file = fs::read_symlink(entry, gone);
            if (file.extension() == ".mp4" || file.extension() == ".mp3") files.insert(file);
        }
        return files;
    }

private:
    Process m_program;
};

} // namespace

TEST(RandomInput, NeitherCrashesNorHangsAndTheRecordingsPlay)
{
    const int inputs = qEnvironmentVariable("INPUTS", "200").toInt();
    const unsigned seed = qEnvironmentVariable("SEED", "1").toUInt();
    std::printf("%d inputs, seed %u\n", inputs, seed);
    const vc::harness::Display display;
    vc::harness::Cameras().plug("port=5,serial=S5,product=c195,name=Presenter");
    const Folder folder(home());
    storeFirstScene(folder.path());

    Monkey monkey(seed);
    Studio studio;
    std::set<fs::path> recordings;
    int starts = 0, startedAt = 0;
    for (int done = 0; done < inputs;) {
        if (!studio.running()) {
            // A click may have closed it.
            if (starts > 0) {
                ASSERT_EQ(studio.exitStatus(), 0) << "after " << done << " inputs";
            }
            studio.start();
            ++starts;
            startedAt = done;
        }
        const std::vector<QRect> windows = studio.windows();
        // Without a window it is minimized, or just closed.
        if (windows.empty() || done - startedAt >= inputsPerStart) {
            ASSERT_EQ(studio.end(), 0) << "after " << done << " inputs";
            continue;
        }
        const std::set<fs::path> open = studio.openRecordings();
        recordings.insert(open.begin(), open.end());
        std::vector<std::string> command{"xdotool"};
        if (open.empty()) addRecordingStart(windows, command);
        for (int i = 0; i < inputsPerBatch; ++i)
            monkey.addInput(windows[std::size_t(monkey.below(int(windows.size())))], command);
        run(command);
        done += inputsPerBatch;
        if (done % 100 == 0) {
            std::printf("%d inputs, %d starts, %zu recordings\n", done, starts, recordings.size());
            std::fflush(stdout);
        }
    }
    if (studio.running()) {
        EXPECT_EQ(studio.end(), 0);
    }

    EXPECT_FALSE(recordings.empty());
    for (const fs::path& file : recordings) {
        if (!fs::exists(file)) continue; // deleted by a click
        EXPECT_NO_THROW(
            std::printf("%s: %.1f s\n", file.filename().c_str(), Media(file).streams().at(0).duration))
            << file;
    }
}
