#include "platform/paths/paths.h"
#include <cstdlib>
#include <fstream>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

namespace fs = std::filesystem;

namespace {

constexpr uid_t user = 54321; // nobody has this id, so the folders of real users are left alone

// What runtime() returns to a process of that user without a login session.
fs::path runtimeOf(const fs::path& home)
{
    int result[2];
    EXPECT_EQ(pipe(result), 0);
    const pid_t child = fork();
    if (child == 0) {
        unsetenv("XDG_RUNTIME_DIR");
        unsetenv("XDG_CACHE_HOME");
        setenv("HOME", home.c_str(), 1);
        if (setuid(user) != 0) _exit(1);
        const std::string folder = vc::paths::runtime();
        _exit(write(result[1], folder.data(), folder.size()) < 0);
    }
    close(result[1]);
    char folder[256] = {};
    EXPECT_GT(read(result[0], folder, sizeof folder - 1), 0);
    close(result[0]);
    int status = -1;
    waitpid(child, &status, 0);
    EXPECT_EQ(status, 0);
    struct stat info {};
    EXPECT_EQ(lstat(folder, &info), 0);
    EXPECT_EQ(info.st_uid, user);
    EXPECT_EQ(info.st_mode, S_IFDIR | 0700u);
    return folder;
}

} // namespace

TEST(Paths, AnotherUserCannotTakeTheRuntimeFolder)
{
    if (getuid() != 0) GTEST_SKIP() << "only root can act for two users";
    char home[] = "/tmp/vc-paths-XXXXXX";
    ASSERT_TRUE(mkdtemp(home));
    ASSERT_EQ(chown(home, user, user), 0);
    const fs::path usual = "/tmp/vireocast-" + std::to_string(user);
    fs::remove_all(usual);

    EXPECT_EQ(runtimeOf(home), usual);
    fs::remove_all(usual);
    fs::create_directory(usual); // by root
    const fs::path own = runtimeOf(home);
    EXPECT_NE(own, usual);
    EXPECT_EQ(runtimeOf(home), own) << "all programs of the user must agree";
    fs::remove_all(usual);
    EXPECT_EQ(runtimeOf(home), own) << "also when the name is free again";
    fs::remove_all(own);
    EXPECT_EQ(runtimeOf(home), usual) << "/tmp was emptied";

    fs::remove_all(usual);
    fs::remove_all(home);
}
