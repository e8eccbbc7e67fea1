#include "platform/settings/settings.h"
#include "platform/paths/paths.h"
#include <QSettings>
#include <atomic>
#include <chrono>
#include <csignal>
#include <cstdlib>
#include <fstream>
#include <gtest/gtest.h>
#include <spawn.h>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>

using namespace std::chrono_literals;
using vc::settings::List;
using vc::settings::store;

namespace {

// A folder of its own for this run; every test uses a store of its own in it.
const std::filesystem::path home = [] {
    char folder[] = "/tmp/vc-settings-XXXXXX";
    setenv("XDG_CONFIG_HOME", mkdtemp(folder), 1);
    return std::filesystem::path(folder);
}();

struct RemoveHome : testing::Environment {
    void TearDown() override { std::filesystem::remove_all(home); }
};
const auto* const removeHome = testing::AddGlobalTestEnvironment(new RemoveHome);

std::string fileOf(const std::string& application)
{
    return vc::paths::config() / (application + ".conf");
}

pid_t startChild(std::vector<std::string> arguments)
{
    const std::string program = std::filesystem::canonical("/proc/self/exe").parent_path() / "settings-child";
    arguments.insert(arguments.begin(), program);
    std::vector<char*> pointers;
    for (std::string& argument : arguments) pointers.push_back(argument.data());
    pointers.push_back(nullptr);
    pid_t child = -1;
    EXPECT_EQ(posix_spawn(&child, program.c_str(), nullptr, nullptr, pointers.data(), environ), 0);
    return child;
}

} // namespace

TEST(Settings, KeysAndTypes)
{
    auto& settings = store("Keys");
    settings.set("Global/AutoUpdate", false);
    settings.set("/global//LANGUAGE/", "de-DE");
    settings.set("Global/Port", 43668u);
    settings.set("Global/Gain", 0.1);
    settings.set("Global/Names", List{"a, b", "", "@c"});
    settings.set("Top", "@home");
    settings.set("", "nowhere");

    EXPECT_FALSE(settings.get("GLOBAL/autoupdate", true));
    EXPECT_EQ(settings.get("Global/Language", "Unknown"), "de-DE");
    EXPECT_EQ(settings.get("Global/Port", 0), 43668);
    EXPECT_EQ(settings.get("Global/Gain", 0.0), 0.1);
    EXPECT_EQ(settings.get("Global/Names", List{}), (List{"a, b", "", "@c"}));
    EXPECT_EQ(settings.get("Top", ""), "@home");
    EXPECT_EQ(settings.get("Global/Missing", 7), 7);
    EXPECT_EQ(settings.get("Global/Language", 7), 0) << "a value that is no number";
    EXPECT_EQ(settings.all(""), (List{"Global/AutoUpdate", "Global/Gain", "Global/LANGUAGE", "Global/Names",
                                      "Global/Port", "Top"}));
    EXPECT_FALSE(settings.contains("Global"));
}

TEST(Settings, GroupsAreCopiedAndRemoved)
{
    auto& settings = store("Groups");
    const std::string device = "aGk/+8=%";
    const std::string key = "Profile 1/Video/" + vc::settings::segment(device) + "/Gain";
    settings.set(key, 3);
    settings.set("Profile 1/Mode", 1);
    settings.set("Profile 10/Mode", 2);
    settings.set("Profile 1", "both a value and a group");

    const List devices = settings.groups("profile 1/video");
    ASSERT_EQ(devices.size(), 1u);
    EXPECT_EQ(vc::settings::unsegment(devices[0]), device);
    EXPECT_EQ(settings.groups(""), (List{"Profile 1", "Profile 10"}));
    EXPECT_EQ(settings.values("Profile 1"), (List{"Mode"}));

    settings.copy("Profile 1", "Profile 2");
    settings.copy("Profile 1/Mode", "Profile 1/Mode/Before");
    settings.remove("profile 1");
    settings.remove("Profile 2/"); // a group joined with an empty id must not empty the group
    settings.remove("");
    EXPECT_EQ(settings.all(""), (List{"Profile 10/Mode", "Profile 2", "Profile 2/Mode",
                                      "Profile 2/Video/" + vc::settings::segment(device) + "/Gain"}));
    ASSERT_TRUE(settings.flush());
    EXPECT_EQ(QSettings(fileOf("Groups").c_str(), QSettings::IniFormat).allKeys().size(), 4);
}

// The same values, written by one and read by the other, in both directions.
TEST(Settings, QSettingsReadsAndWritesTheSameFile)
{
    const std::vector<std::pair<std::string, std::string>> texts = {
        {"plain", "abc"},
        {"Group/empty", ""},
        {"Group/spaces", "  two  "},
        {"Group/signs", "a;b,c=d\"e\\f%#[x]"},
        {"Group/lines", "one\ntwo\r\n\tthree\x01"
                        "f"},
        {"Group/at", "@Variant(x)"},
        {"Group/path", "C:\\new\\x41"},
        {"Group/\xC3\x9C"
         "ber \xE6\x97\xA5\xF0\x9F\x8E\xA5/Key",
         "\xC3\xBC \xE6\x97\xA5 \xF0\x9F\x8E\xA5"},
        {"General/x", "y"},
        {"General", "z"},
    };
    {
        QSettings theirs(fileOf("Qt").c_str(), QSettings::IniFormat);
        for (const auto& [key, text] : texts) theirs.setValue(key.c_str(), QString::fromStdString(text));
        theirs.setValue("List/many", QStringList{"a", "b, c", ""});
        theirs.setValue("List/none", QStringList());
        theirs.setValue("List/bytes", QByteArray("raw"));
        theirs.setValue("List/number", 42);
        theirs.setValue("List/flag", true);
    }
    auto& ours = store("Qt");
    for (const auto& [key, text] : texts) EXPECT_EQ(ours.get(key, "missing"), text) << key;
    EXPECT_EQ(ours.get("List/many", List{}), (List{"a", "b, c", ""}));
    EXPECT_EQ(ours.get("List/none", List{"x"}), List{});
    EXPECT_EQ(ours.get("List/bytes", ""), "raw");
    EXPECT_EQ(ours.get("List/number", 0), 42);
    EXPECT_TRUE(ours.get("List/flag", false));

    ours.set("List/more", List{"", " x"});
    ASSERT_TRUE(ours.flush());
    const QSettings theirs(fileOf("Qt").c_str(), QSettings::IniFormat);
    for (const auto& [key, text] : texts)
        EXPECT_EQ(theirs.value(key.c_str(), "missing").toString().toStdString(), text) << key;
    EXPECT_EQ(theirs.value("List/many").toStringList(), (QStringList{"a", "b, c", ""}));
    EXPECT_EQ(theirs.value("List/more").toStringList(), (QStringList{"", " x"}));
    EXPECT_EQ(theirs.value("List/bytes").toByteArray(), "raw");
    EXPECT_EQ(theirs.value("List/number").toInt(), 42);
    EXPECT_EQ(theirs.allKeys().size(), static_cast<int>(texts.size()) + 6);
}

TEST(Settings, TwoProcessesKeepEachOthersValues)
{
    auto& settings = store("Shared");
    settings.set("Ours/a", 1);
    settings.set("Ours/b", 1);
    ASSERT_TRUE(settings.flush());
    {
        QSettings other(fileOf("Shared").c_str(), QSettings::IniFormat);
        other.setValue("Theirs/a", 2);
        other.setValue("Ours/b", 2);
    }
    settings.set("Ours/c", 1);
    EXPECT_TRUE(settings.flush());
    EXPECT_EQ(settings.get("Theirs/a", 0), 2);
    EXPECT_EQ(settings.get("Ours/b", 0), 2);
    const QSettings file(fileOf("Shared").c_str(), QSettings::IniFormat);
    EXPECT_EQ(file.value("Theirs/a").toInt(), 2);
    EXPECT_EQ(file.value("Ours/c").toInt(), 1);
}

TEST(Settings, AFileThatCannotBeWrittenLosesNothing)
{
    auto& settings = store("Blocked");
    settings.set("a", 1);
    ASSERT_TRUE(settings.flush());
    const std::string next = fileOf("Blocked") + ".new";
    std::filesystem::create_directory(next);
    settings.set("b", 2);
    EXPECT_FALSE(settings.flush());
    EXPECT_EQ(settings.get("b", 0), 2);
    EXPECT_FALSE(QSettings(fileOf("Blocked").c_str(), QSettings::IniFormat).contains("b"));
    std::filesystem::remove(next);
    EXPECT_TRUE(settings.flush());
    EXPECT_EQ(QSettings(fileOf("Blocked").c_str(), QSettings::IniFormat).value("b").toInt(), 2);
}

TEST(Settings, ThreadsShareOneStore)
{
    auto& settings = store("Threads");
    std::vector<std::thread> threads;
    for (int thread = 0; thread < 4; ++thread)
        threads.emplace_back([&settings, thread] {
            const std::string group = "Thread" + std::to_string(thread) + "/";
            for (int i = 0; i < 2000; ++i) {
                settings.set(group + std::to_string(i % 100), i);
                EXPECT_EQ(settings.get(group + std::to_string(i % 100), -1), i);
                if (i % 500 == 0) settings.copy(group + "1", "Copies/" + std::to_string(thread));
                if (i % 700 == 0) settings.flush();
            }
        });
    for (std::thread& thread : threads) thread.join();
    ASSERT_TRUE(settings.flush());
    const QSettings file(fileOf("Threads").c_str(), QSettings::IniFormat);
    for (int i = 0; i < 100; ++i) EXPECT_EQ(file.value("Thread3/" + QString::number(i)).toInt(), 1900 + i);
}

// The file must be either the old or the new one, whenever the process is killed.
TEST(Settings, AWriterThatIsKilledNeverLosesTheFile)
{
    const std::string path = fileOf("Killed");
    {
        QSettings file(path.c_str(), QSettings::IniFormat);
        for (int i = 0; i < 3000; ++i) file.setValue("Kept/" + QString::number(i), i);
    }
    const auto counter = [&] {
        return QSettings(path.c_str(), QSettings::IniFormat).value("First/Counter").toInt();
    };
    int last = 0, killedWhileWriting = 0;
    for (int run = 0; run < 50; ++run) {
        const pid_t child = startChild({"count", "Killed"});
        const auto begin = std::chrono::steady_clock::now();
        while (counter() == last && std::chrono::steady_clock::now() - begin < 20s)
            std::this_thread::sleep_for(1ms);
        std::this_thread::sleep_for(run * 100us);
        kill(child, SIGKILL);
        waitpid(child, nullptr, 0);
        killedWhileWriting += std::filesystem::exists(path + ".new");

        const QSettings file(path.c_str(), QSettings::IniFormat);
        ASSERT_EQ(file.allKeys().size(), 3002) << "run " << run;
        ASSERT_GT(counter(), last);
        ASSERT_EQ(file.value("Last/Counter").toInt(), counter());
        last = counter();
    }
    std::printf("killed 50 times, %d of them in the middle of a file\n", killedWhileWriting);
}

TEST(Settings, AreSavedWithoutAskingAndWhenTheProgramEnds)
{
    const auto stored = [](const char* key) {
        return QSettings(fileOf("Saved").c_str(), QSettings::IniFormat).value(key).toInt();
    };
    waitpid(startChild({"set", "Saved", "1"}), nullptr, 0);
    EXPECT_EQ(stored("a"), 1);
    const pid_t running = startChild({"set", "Saved", "2", "stay"});
    const auto begin = std::chrono::steady_clock::now();
    while (stored("a") != 2 && std::chrono::steady_clock::now() - begin < 10s)
        std::this_thread::sleep_for(5ms);
    kill(running, SIGKILL);
    waitpid(running, nullptr, 0);
    EXPECT_EQ(stored("a"), 2);
}

// As after a failing disk, or a tool that copied half of it.
TEST(Settings, ADamagedFileIsReplacedWithItsLastGoodCopy)
{
    using Text = std::string;
    const struct {
        const char* name;
        Text (*damage)(Text);
        bool restored;
    } cases[] = {
        {"Emptied", [](Text) { return Text(); }, true},
        {"Zeroed", [](Text text) { return Text(text.size(), '\0'); }, true},
        {"Half", [](Text text) { return text.substr(0, text.size() / 2); }, true},
        {"Begun", [](Text text) { return text.substr(0, 5); }, true},
        {"WholeLines", [](Text text) { return text.substr(0, text.find("a=1") + 4); }, true},
        {"TailZeroed", [](Text text) { return text.replace(text.size() / 2, text.size(), 99, '\0'); }, true},
        {"EditedByHand", [](Text text) { return text + "c=3\n"; }, false},
        {"WrittenByOthers", [](Text) { return Text("[General]\na=1\n"); }, false},
    };
    for (const auto& [name, damage, restored] : cases) {
        SCOPED_TRACE(name);
        waitpid(startChild({"set", name, "1"}), nullptr, 0);
        Text text;
        std::getline(std::ifstream(fileOf(name)), text, '\0');
        ASSERT_NE(text.find("a=1"), text.npos);
        std::ofstream(fileOf(name)) << damage(text);

        auto& settings = store(name);
        EXPECT_EQ(settings.get("a", 0), 1);
        EXPECT_EQ(settings.takeRestored(), restored);
        EXPECT_FALSE(settings.takeRestored());
        settings.set("b", 2);
        ASSERT_TRUE(settings.flush());
        const QSettings file(fileOf(name).c_str(), QSettings::IniFormat);
        EXPECT_EQ(file.value("a").toInt(), 1);
        EXPECT_EQ(file.allKeys().size(), damage(text).find("c=3") == text.npos ? 2 : 3);
    }

    waitpid(startChild({"set", "Deleted", "1"}), nullptr, 0);
    std::filesystem::remove(fileOf("Deleted"));
    EXPECT_FALSE(store("Deleted").contains("a")) << "whoever deletes the file wants the defaults";
}
