#include "platform/process/process.h"
#include <cstdlib>
#include <fcntl.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

using namespace vc;
using testing::Contains, testing::ElementsAre, testing::IsEmpty, testing::Not;

namespace {

// `tail -f FILE`, a program that keeps its file open.
class Tail {
public:
    explicit Tail(const std::string& file)
    {
        const char* arguments[] = {"tail", "-f", file.c_str(), nullptr};
        posix_spawnp(&id, "tail", nullptr, nullptr, const_cast<char**>(arguments), environ);
    }
    ~Tail()
    {
        kill(id, SIGKILL);
        waitpid(id, nullptr, 0);
    }
    pid_t id = 0;
};

TEST(Process, NamesWhoHoldsAFile)
{
    char path[] = "/tmp/vc-process-XXXXXX";
    const int own = mkstemp(path);
    EXPECT_THAT(process::holders(path), ElementsAre(getpid()));
    close(own);
    EXPECT_THAT(process::holders(path), IsEmpty());
    {
        const Tail tail(path);
        for (int i = 0; i < 500 && process::holders(path).empty(); ++i) usleep(10000);
        EXPECT_THAT(process::holders(path), ElementsAre(tail.id));
        EXPECT_EQ(process::name(tail.id), "tail");
        EXPECT_EQ(process::package(tail.id), "");
        EXPECT_THAT(process::running("tail"), Contains(tail.id));
        EXPECT_THAT(process::running("tai"), Not(Contains(tail.id)));
    }
    EXPECT_THAT(process::holders(path), IsEmpty());
    unlink(path);
    EXPECT_THAT(process::holders(path), IsEmpty());
}

TEST(Process, RunReturnsTheExitCodeOrKills)
{
    using namespace std::chrono_literals;
    EXPECT_EQ(process::run({"sh", "-c", "exit 17"}, 60s), 17);
    EXPECT_EQ(process::run({"sh", "-c", "kill -9 $$"}, 60s), std::nullopt);
    EXPECT_EQ(process::run({"/nowhere"}, 60s), std::nullopt);

    char path[] = "/tmp/vc-process-XXXXXX";
    close(mkstemp(path));
    std::stop_source stopped;
    stopped.request_stop();
    EXPECT_EQ(process::run({"tail", "-f", path}, 1h, stopped.get_token()), std::nullopt);
    EXPECT_EQ(process::run({"tail", "-f", path}, 200ms), std::nullopt);
    for (int i = 0; i < 1000 && !process::holders(path).empty(); ++i) usleep(10000);
    EXPECT_THAT(process::holders(path), IsEmpty());
    unlink(path);
}

TEST(Process, ADeviceIsKnownByItsNumber)
{
    const int own = open("/dev/full", O_RDONLY);
    const std::string link = "/proc/" + std::to_string(getpid()) + "/fd/" + std::to_string(own);
    EXPECT_THAT(process::holders(link), Contains(getpid()));
    close(own);
    EXPECT_THAT(process::holders("/dev/full"), Not(Contains(getpid())));
}

} // namespace
