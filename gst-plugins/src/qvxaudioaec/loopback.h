// Loopback: captures the default output as one channel at 48000 Hz, from construction on. It follows changes
// of the default output and reconnects when the sound server restarts.
#pragma once
#include <atomic>
#include <chrono>
#include <gst/gst.h>
#include <mutex>
#include <span>
#include <thread>
#include <vector>

class Loopback {
public:
    Loopback();
    ~Loopback();
    Loopback(const Loopback&) = delete;

    /// Returns the next block, or silence on underrun.
    void take(std::span<float> block);

private:
    using Clock = std::chrono::steady_clock;

    void record();
    void add(std::span<const float> samples);

    GstElement* pipeline_;
    std::atomic<bool> ending_ = false;
    std::thread thread_; // keeps the pipeline going

    std::mutex mutex_; // guards the rest
    std::vector<float> waiting_;
    Clock::time_point arrival_; // of the last samples
    bool running_ = false;      // false until there is a reserve, also after a gap
    size_t spare_ = 0;          // the smallest backlog since `taken_` was 0
    int taken_ = 0;
};
