#include "platform/paths/paths.h"
#include "tests/harness/process.h"
#include <gmock/gmock.h>
#include <gtest/gtest.h>

using namespace vc::harness;
using testing::HasSubstr;
namespace fs = std::filesystem;

namespace {

// The tool in a program folder of its own, so that it sees no Vireocast but the one that a test starts.
class RemoveFilesTool : public testing::Test {
protected:
    RemoveFilesTool()
    {
        fs::create_directories(root / "program");
        for (const char* file : {"QuorvaneRemoveFilesTool", "libvcplatform.so"})
            fs::copy_file(vc::paths::program() / file, root / "program" / file);
        fs::create_directories(root / "users/home/kept");
        fs::create_directories(root / "elsewhere/kept");
        fs::create_directories(root / "module/deep/er");
        fs::create_directory_symlink(root / "elsewhere", root / "module/deep/link");
        fs::create_directory_symlink(root / "elsewhere", root / "link");
        fs::create_directory_symlink(root / "users/home", root / "home-link");
    }

    Process start(std::vector<std::string> arguments) const
    {
        arguments.insert(arguments.begin(), root / "program/QuorvaneRemoveFilesTool");
        return Process(arguments, {.environment = {{"HOME", root / "users/home"}},
                                   .output = root / "output",
                                   .folder = root.path()});
    }

    const Folder root;
};

TEST_F(RemoveFilesTool, RemovesOnlyTheFolderItself)
{
    const std::string module = root / "module", link = root / "link", file = root / "output";
    const struct {
        std::vector<std::string> arguments;
        int exitCode;
        const char* output;
    } cases[] = {
        {{}, 255, "Usage: "},
        {{module, link}, 255, "<directory_path>"},
        {{""}, 253, "must be absolute"},
        {{"module"}, 253, "must be absolute"},
        {{root / "users/home"}, 253, "must not be removed"},
        {{root / "users/home/kept/../"}, 253, "must not be removed"},
        {{root / "users"}, 253, "must not be removed"},
        {{root / "home-link"}, 253, "must not be removed"},
        {{file}, 0, "is not a directory or does not exist."},
        {{root / "nothing"}, 0, "is not a directory or does not exist."},
        {{link + "/."}, 0, ""},
        {{module + "/"}, 0, ""},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(testing::PrintToString(row.arguments));
        EXPECT_TRUE(fs::exists(module));
        EXPECT_EQ(start(row.arguments).wait(), row.exitCode);
        EXPECT_THAT(contents(file), HasSubstr(row.output));
    }
    EXPECT_FALSE(fs::exists(module));
    EXPECT_FALSE(fs::is_symlink(link));
    EXPECT_TRUE(fs::exists(root / "users/home/kept"));
    EXPECT_TRUE(fs::exists(root / "elsewhere/kept"));
}

TEST_F(RemoveFilesTool, ReportsWhatItCannotRemove)
{
    // Nobody, root included, can remove the folder of a process in /proc.
    Process tool = start({"/proc/self/task"});
    EXPECT_EQ(tool.wait(), 253);
    EXPECT_THAT(contents(root / "output"), HasSubstr("Filesystem error: "));
}

TEST_F(RemoveFilesTool, WaitsUntilVireocastHasEnded)
{
    fs::copy_file("/bin/sleep", root / "program/Vireocast");
    Process vireocast({root / "program/Vireocast", "1000"});
    ASSERT_TRUE(eventually([&] {
        return fs::read_symlink("/proc/" + std::to_string(vireocast.pid()) + "/exe").filename() ==
               "Vireocast";
    }));
    Process tool = start({root / "module"});
    ASSERT_TRUE(eventually([&] { return !contents(root / "output").empty(); }));
    EXPECT_TRUE(fs::exists(root / "module"));
    vireocast.stop();
    EXPECT_EQ(tool.wait(), 0);
    EXPECT_FALSE(fs::exists(root / "module"));
}

} // namespace
