#include "platform/secrets/secrets.h"
#include "platform/paths/paths.h"
#include <cstdlib>
#include <fstream>
#include <gtest/gtest.h>
#include <sstream>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

namespace fs = std::filesystem;
namespace secrets = vc::secrets;
using vc::settings::store;

namespace {

const std::string streamKey = "live_4711-geheim-\xC3\xBC";
const std::string base64OfIt = "bGl2ZV80NzExLWdlaGVpbS3DvA==";

std::string contents(const fs::path& path)
{
    std::stringstream text;
    text << std::ifstream(path).rdbuf();
    return text.str();
}

// Runs this program again for one of the steps below, in a new process with the same folders.
int inNewProcess(const std::string& step)
{
    const pid_t child = fork();
    if (child == 0) {
        const std::string filter = "--gtest_filter=Step." + step;
        execl("/proc/self/exe", "secrets", filter.c_str(), "--gtest_also_run_disabled_tests", nullptr);
        _exit(127);
    }
    int status = -1;
    waitpid(child, &status, 0);
    return status;
}

class Secrets : public testing::Test {
protected:
    Secrets()
    {
        char folder[] = "/tmp/vc-secrets-XXXXXX";
        home_ = mkdtemp(folder);
        setenv("XDG_CONFIG_HOME", (home_ / "config").c_str(), 1);
        setenv("XDG_STATE_HOME", (home_ / "state").c_str(), 1);
    }
    ~Secrets() override { fs::remove_all(home_); }

    fs::path home_;
};

} // namespace

TEST(Step, DISABLED_Write)
{
    EXPECT_TRUE(secrets::set(store(), "StreamProfile/1/Key", streamKey));
    EXPECT_TRUE(secrets::set(store(), "StreamProfile/1/Token", ""));
    store().set("StreamProfile/2/Key", streamKey); // written by hand
}

TEST(Step, DISABLED_Read)
{
    EXPECT_EQ(secrets::get(store(), "StreamProfile/1/Key"), streamKey);
    EXPECT_EQ(secrets::get(store(), "StreamProfile/2/Key"), streamKey);
    EXPECT_EQ(secrets::get(store(), "StreamProfile/1/Token"), "");
    EXPECT_EQ(secrets::get(store(), "StreamProfile/3/Key"), "");
}

TEST(Step, DISABLED_ReadWithoutTheKey)
{
    const std::string before = store().get("StreamProfile/1/Key", "");
    EXPECT_TRUE(secrets::isProtected(before));
    EXPECT_EQ(secrets::get(store(), "StreamProfile/1/Key"), "");
    EXPECT_EQ(store().get("StreamProfile/1/Key", ""), before);
    EXPECT_TRUE(secrets::set(store(), "StreamProfile/4/Key", streamKey));
    EXPECT_EQ(secrets::get(store(), "StreamProfile/4/Key"), streamKey);
}

TEST_F(Secrets, AreReadableToLaterProcessesAndNowhereInTheSettings)
{
    ASSERT_EQ(inNewProcess("*Write"), 0);
    ASSERT_EQ(inNewProcess("*Read"), 0); // protects the plain one as well
    int files = 0;
    for (const auto& entry : fs::recursive_directory_iterator(home_ / "config")) {
        if (!entry.is_regular_file()) continue;
        ++files;
        const std::string text = contents(entry.path());
        EXPECT_EQ(text.find("geheim"), text.npos) << text;
        // Without the ends, which depend on what stands around the text.
        EXPECT_EQ(text.find(base64OfIt.substr(0, 20)), text.npos) << text;
        EXPECT_NE(text.find("protected:"), text.npos);
    }
    EXPECT_EQ(files, 2); // the settings and their last good copy
    ASSERT_EQ(inNewProcess("*Read"), 0);

    const fs::path key = home_ / "state/Quorvane/secrets.key";
    struct stat info {};
    ASSERT_EQ(stat(key.c_str(), &info), 0);
    EXPECT_EQ(info.st_mode & 0777, 0600u);
}

TEST_F(Secrets, ALostOrDamagedKeyCostsNothingButTheSecret)
{
    const fs::path key = home_ / "state/Quorvane/secrets.key";
    ASSERT_EQ(inNewProcess("*Write"), 0);
    const std::string right = contents(key);
    fs::remove(key);
    EXPECT_EQ(inNewProcess("*ReadWithoutTheKey"), 0);
    for (const std::size_t size : {7, 32}) {
        std::ofstream(key) << std::string(size, '\0');
        EXPECT_EQ(inNewProcess("*ReadWithoutTheKey"), 0);
        EXPECT_NE(contents(key), std::string(size, '\0'));
    }
    std::ofstream(key) << right; // from a backup
    EXPECT_EQ(inNewProcess("*Read"), 0);
}

TEST_F(Secrets, EachTimeAnotherCipherTextAndNoForgery)
{
    const std::string once = secrets::protect(streamKey).value(), again = secrets::protect(streamKey).value();
    EXPECT_NE(once, again);
    EXPECT_EQ(secrets::reveal(once), streamKey);
    std::string forged = once;
    forged[20] = forged[20] == 'A' ? 'B' : 'A';
    for (const std::string& text : {forged, std::string("protected:1:"), std::string("protected:1:AAAA"),
                                    once.substr(0, once.size() - 3), streamKey})
        EXPECT_FALSE(secrets::reveal(text)) << text;
}
