#include "platform/log/log.h"
#include "platform/log/writer.h"
#include <algorithm>
#include <chrono>
#include <cstdlib>
#include <fstream>
#include <gtest/gtest.h>
#include <map>
#include <set>
#include <sstream>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>

namespace fs = std::filesystem;
using namespace vc;
using std::chrono::steady_clock;

namespace {

class Log : public testing::Test {
protected:
    Log()
    {
        char folder[] = "/tmp/vc-log-XXXXXX";
        root_ = mkdtemp(folder);
    }
    ~Log() override
    {
        log::stop();
        log::setLevel(log::Level::Info);
        log::setLeastTrace(1);
        fs::remove_all(root_);
    }

    // The files of the current run by their index.
    std::map<int, fs::path> files() const
    {
        std::map<int, fs::path> found;
        for (const auto& entry : fs::directory_iterator(log::folder())) {
            int run = 0, index = 0;
            if (std::sscanf(entry.path().filename().c_str(), "VireocastLog_%d_%d.log", &run, &index) == 2)
                found[index] = entry.path();
        }
        return found;
    }

    static std::string contents(const fs::path& path)
    {
        std::stringstream text;
        text << std::ifstream(path).rdbuf();
        return text.str();
    }

    fs::path root_;
};

// Four threads log; the first also switches the file, in the middle of what the others write.
void logFromFourThreads(int linesOfEach, int switches)
{
    std::vector<std::thread> threads;
    for (int thread = 0; thread < 4; ++thread)
        threads.emplace_back([=] {
            for (int i = 0; i < linesOfEach; ++i) {
                VC_LOG(Info, "thread %d line %d", thread, i);
                if (thread == 0 && i % (linesOfEach / switches) == 0) log::rollOver();
            }
        });
    for (std::thread& thread : threads) thread.join();
}

} // namespace

TEST_F(Log, NoLineIsLostWhileFilesSwitch)
{
    constexpr int linesOfEach = 100'000, switches = 50;
    ASSERT_TRUE(log::start({.root = root_, .removeOld = false}));
    logFromFourThreads(linesOfEach, switches);
    log::flush();

    const auto all = files();
    EXPECT_GE(all.size(), switches + 1u); // more if one of them grows too large
    std::array<int, 4> next{};
    std::size_t filesWithLines = 0;
    for (const auto& [index, path] : all) {
        std::ifstream file(path);
        int lines = 0;
        for (std::string line; std::getline(file, line); ++lines) {
            int thread = -1, number = -1;
            const std::size_t text = line.find("]\tthread ");
            ASSERT_NE(text, line.npos) << line;
            ASSERT_EQ(std::sscanf(line.c_str() + text, "]\tthread %d line %d", &thread, &number), 2) << line;
            ASSERT_EQ(number, next.at(thread)++);
        }
        filesWithLines += lines > 0;
    }
    for (const int count : next) EXPECT_EQ(count, linesOfEach);
    EXPECT_GE(filesWithLines, 50u);
}

TEST_F(Log, ARunKeepsItsFirstFileAndTheLastThree)
{
    ASSERT_TRUE(log::start({.root = root_}));
    // Runs whose ids begin or end like this one's.
    const std::string own = files().at(0).filename(), id = own.substr(13, own.find('_', 13) - 13);
    const fs::path longer = log::folder() / ("VireocastLog_" + id + "7_3.log");
    const fs::path other = log::folder() / ("VireocastLog_7" + id + "_3.log");
    for (const fs::path& path : {other, longer}) std::ofstream(path) << "of another run";
    logFromFourThreads(1000, 50);
    log::flush();
    std::vector<int> indexes;
    for (const auto& [index, path] : files())
        if (path != other && path != longer) indexes.push_back(index);
    EXPECT_EQ(indexes, (std::vector{0, 48, 49, 50}));
    EXPECT_TRUE(fs::exists(other) && fs::exists(longer));
}

TEST_F(Log, AFloodOfLinesStaysWithinItsLimit)
{
    ASSERT_TRUE(log::start({.root = root_}));
    const std::string text(1 << 20, 'x');
    for (int i = 0; i < 100; ++i) VC_LOG(Info, "%s", text.c_str());
    log::flush();
    EXPECT_EQ(files().size(), 4u);
    for (const auto& [index, path] : files()) EXPECT_LE(fs::file_size(path), 17u << 20);
}

TEST_F(Log, OldDaysGoAndEveryRunHasItsOwnId)
{
    const auto day = [](int daysAgo) {
        const std::time_t then = std::time(nullptr) - daysAgo * 24 * 3600;
        char text[16];
        return std::string(text, std::strftime(text, sizeof text, "%Y%m%d", std::localtime(&then)));
    };
    for (const std::string& folder : {day(1), day(2), day(4), std::string("old/.hidden/below")}) {
        fs::create_directories(root_ / folder);
        std::ofstream(root_ / folder / ".file") << "x";
    }
    std::ofstream(root_ / "notes.txt") << "x";
    // A whole day's ids but one are taken.
    fs::create_directories(root_ / day(0));
    for (int id = 0; id < 1000; ++id)
        if (id != 417) std::ofstream(root_ / day(0) / ("VireocastLog_" + std::to_string(id) + "_0.log"));

    ASSERT_TRUE(log::start({.root = root_}));
    log::flush();
    std::set<std::string> left;
    for (const auto& entry : fs::directory_iterator(root_)) left.insert(entry.path().filename());
    EXPECT_EQ(left, (std::set<std::string>{day(0), day(1), day(2), "notes.txt"}));
    EXPECT_EQ(std::distance(fs::directory_iterator(log::folder()), {}), 1000);
}

TEST_F(Log, LevelsAndTraces)
{
    VC_LOG(Error, "before the start");
    ASSERT_TRUE(log::start({.root = root_}));
    VC_LOG(Debug, "debug is off");
    VC_LOG(Warning, "%s", std::string(3000, 'w').c_str());
    log::setLevel(log::Level::Error);
    VC_LOG(Warning, "too mild");
    log::setLevel(log::Level::Info);

    try {
        VC_TRACE("Main::left by an exception", 3);
        throw 1;
    } catch (int) {
    }
    log::setLeastTrace(0);
    {
        VC_TRACE("Main::debug", 0);
    }
    log::setLeastTrace(2);
    {
        VC_TRACE("Main::mild");
    }
    log::stop();
    VC_LOG(Error, "after the end");

    std::string text;
    for (const auto& entry : fs::recursive_directory_iterator(root_))
        if (entry.is_regular_file()) text += contents(entry.path());
    EXPECT_EQ(std::count(text.begin(), text.end(), '\n'), 5) << text;
    EXPECT_NE(text.find("WARNING [log.cpp->TestBody:"), text.npos);
    EXPECT_NE(text.find(std::string(3000, 'w') + "\n"), text.npos);
    const std::size_t entry = text.find("]\t\nAutoLoggerTime => ");
    ASSERT_NE(entry, text.npos) << text;
    int hour = 0, minute = 0, second = 0, millisecond = 0, end = 0;
    std::sscanf(text.c_str() + entry,
                "]\t\nAutoLoggerTime => %2d:%2d:%2d:%3d, EntryFunction => Main::left by an exception, "
                "ThreadId => 0x%*x\n%n",
                &hour, &minute, &second, &millisecond, &end);
    EXPECT_GT(end, 0) << text;
    EXPECT_NE(text.find("LeaveFunction => Main::left by an exception"), text.npos);
}

TEST_F(Log, AWriterOfItsOwnKeepsItsFileWhenTheNextCannotBeOpened)
{
    const fs::path first = root_ / "first", second = root_ / "second";
    {
        log::Writer writer;
        writer.write("nowhere");
        EXPECT_TRUE(writer.open(first).get());
        writer.write("[head] ", "one");
        EXPECT_FALSE(writer.open(root_ / "missing/file").get());
        writer.write("two");
        writer.flush();
        EXPECT_EQ(contents(first), "[head] one\ntwo\n");
        writer.open(second);
        writer.write("three");
    }
    EXPECT_EQ(contents(first), "[head] one\ntwo\n");
    EXPECT_EQ(contents(second), "three\n");
}

// What was logged last tells why a program ended.
TEST_F(Log, TheLastLinesSurviveTheEndOfAProgram)
{
    for (const bool killed : {false, true}) {
        const fs::path root = root_ / (killed ? "killed" : "exit");
        const pid_t child = fork();
        if (child == 0) {
            log::start({.root = root});
            VC_LOG(Error, "the last line");
            if (!killed) std::exit(0);
            std::this_thread::sleep_for(std::chrono::milliseconds(200));
            raise(SIGKILL);
        }
        int status = 0;
        waitpid(child, &status, 0);
        std::string text;
        for (const auto& entry : fs::recursive_directory_iterator(root))
            if (entry.is_regular_file()) text += contents(entry.path());
        EXPECT_NE(text.find("the last line"), text.npos) << (killed ? "killed" : "exit");
    }
}
