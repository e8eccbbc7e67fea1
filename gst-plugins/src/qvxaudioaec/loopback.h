// Loopback: captures the default output as one channel at 48000 Hz, from construction on. It follows changes
// of the default output and reconnects when the sound server restarts.
#pragma once
#include <atomic>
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

    /// Returns the next block. What has not arrived yet is silent and comes later.
    void take(std::span<float> block);

private:
    void record();
    void add(std::span<const float> samples);

    GstElement* pipeline_;
    std::atomic<bool> ending_ = false;
    std::thread thread_; // keeps the pipeline going

    std::mutex mutex_; // guards the rest
    std::vector<float> waiting_;
    bool running_ = false; // somebody takes blocks
    size_t spare_ = 0;     // the smallest backlog since `taken_` was 0
    int taken_ = 0;
};
