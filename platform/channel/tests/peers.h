// Peer processes for channel tests, and a private runtime folder.
#pragma once
#include "platform/paths/paths.h"
#include <csignal>
#include <cstdlib>
#include <filesystem>
#include <functional>
#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

class ChannelTest : public testing::Test {
protected:
    ChannelTest()
    {
        char folder[] = "/tmp/vc-channel-XXXXXX";
        root_ = mkdtemp(folder);
        setenv("XDG_RUNTIME_DIR", folder, 1);
    }
    ~ChannelTest() override { std::filesystem::remove_all(root_); }

    static size_t files()
    {
        const auto folder = vc::paths::runtime() / "channels";
        return size_t(std::distance(std::filesystem::directory_iterator(folder), {}));
    }

private:
    std::filesystem::path root_;
};

// Runs `work` in a process of its own and returns to the test once that process has called ready().
class Peer {
public:
    explicit Peer(const std::function<void(const std::function<void(char)>& ready)>& work)
    {
        int ends[2];
        if (pipe(ends) != 0) std::abort();
        id_ = fork();
        if (id_ == 0) {
            close(ends[0]);
            work([&](char answer) { (void)!write(ends[1], &answer, 1); });
            _exit(0);
        }
        close(ends[1]);
        if (read(ends[0], &answer_, 1) != 1) answer_ = 0;
        close(ends[0]);
    }
    Peer(Peer&& other) noexcept : id_(std::exchange(other.id_, 0)), answer_(other.answer_) {}
    ~Peer() { end(SIGKILL); }
    char answer() const { return answer_; }
    pid_t id() const { return id_; }

    void end(int signal)
    {
        if (id_ > 0 && kill(id_, signal) == 0) waitpid(id_, nullptr, 0);
        id_ = 0;
    }

private:
    pid_t id_ = 0;
    char answer_ = 0;
};

[[noreturn]] inline void stay()
{
    for (;;) pause();
}
