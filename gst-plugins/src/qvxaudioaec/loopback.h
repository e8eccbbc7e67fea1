// Loopback: captures the default output as one channel at 48000 Hz, from construction on. It follows changes
// of the default output and reconnects when the sound server restarts.
#pragma once
#include "platform/devices/soundcapture.h"
#include "platform/tasks/queue.h"
#include <atomic>
#include <memory>
#include <mutex>
#include <span>
#include <string>
#include <vector>

class Loopback {
public:
    Loopback();

    /// Returns the next block. What has not arrived yet is silent and comes later.
    void take(std::span<float> block);

private:
    void follow();
    void open(const std::string& speaker);
    void add(std::span<const float> samples);

    std::mutex mutex_; // guards the members up to `taken_`
    std::vector<float> waiting_;
    bool running_ = false; // somebody takes blocks
    size_t spare_ = 0;     // the smallest backlog since `taken_` was 0
    int taken_ = 0;

    std::string speaker_; // empty without a default output
    std::atomic<bool> lost_ = false;
    std::unique_ptr<vc::devices::SoundCapture> capture_;
    vc::tasks::Queue watcher_; // the last, because it uses the others
};
