// Loopback: what the computer plays on its default loudspeaker, as one channel at 48000 Hz. Recording starts
// with the object. It follows the user to another loudspeaker, and comes back when the sound server does.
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

    /// The next block; silence when nothing new has come.
    void take(std::span<float> block);

private:
    void record();
    void add(std::span<const float> samples);

    GstElement* pipeline_;
    std::atomic<bool> ending_ = false;
    std::thread thread_; // keeps the pipeline going

    std::mutex mutex_; // guards the rest
    std::vector<float> waiting_;
    size_t spare_ = 0; // the least that lay waiting since `taken_` was 0
    int taken_ = 0;
};
