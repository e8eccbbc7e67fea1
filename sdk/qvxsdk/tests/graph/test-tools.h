// Helpers for tests that run graphs: SDK start-up, features, and probes on the data flow.
#pragma once
#include "qvxsdk/Source/BaseSource.h"
#include <atomic>
#include <chrono>
#include <cstdint>
#include <filesystem>
#include <gtest/gtest.h>
#include <map>
#include <optional>
#include <qvxsdk/Graph/QvxGraph.h>
#include <qvxsdk/Source/QvxCaptureSourceProperty.h>
#include <string>
#include <sys/resource.h>
#include <vector>

namespace tests {

using namespace QVXSDK;
using namespace QVXSDK::Graph;

QvxGraphFeature makeFeature(QvxResolution size = {640, 360}, unsigned rate = 60);

// A small video of 30 frames per second, and stereo sound.
Encoder::QvxEncoderParam encoderParam(int video = Encoder::VIDEO_ENCODER_H264_SOFTWARE,
                                      int audio = Encoder::AUDIO_ENCODER_AAC);
Sink::QvxRecordParam file(const std::filesystem::path& path, int format = Sink::RECORD_FORMAT_MP4);

Source::QvxReferenceSourceProperty reference(QvxGraph& graph, int sourceId);
Source::QvxGraphSourceProperty graphSource(QvxGraph& shown, bool video = true, bool audio = true);

// An unlinked branch of a tee, which keeps an otherwise idle graph mixing. Other elements are ignored.
class Consumer {
public:
    explicit Consumer(GstElement* tee);
    ~Consumer();

private:
    GstPtr<GstElement> mTee;
    GstPtr<GstPad> mBranch;
};

// Counts the buffers at a pad and records the longest pause. By default it is a Consumer too.
class Flow {
public:
    Flow(GstElement* element, const char* pad, bool consumes = true);
    ~Flow();
    // Waits until this many more buffers have passed; false on a generous time-out.
    bool advances(int buffers) const;
    int count() const { return mCount; }
    int pauseMs() const { return mPauseMs; }

private:
    std::atomic<int> mCount = 0;
    std::atomic<int> mPauseMs = 0;
    std::atomic<gint64> mLast = 0;
    const GstPtr<GstPad> mPad;
    gulong mProbe;
    std::optional<Consumer> mConsumer;
};

// The next frame that enters an element.
struct Picture {
    int width = 0, height = 0;
    std::vector<std::uint32_t> pixels; // 0xAARRGGBB
    std::uint32_t at(int x, int y) const { return pixels.at(std::size_t(y) * width + x); }
};
Picture grab(GstElement* element);
Picture readPicture(const std::string& path); // a JPEG or PNG file
// Waits until the pixel has this colour, and returns the last colour seen.
std::uint32_t waitForColour(GstElement* element, int x, int y, std::uint32_t colour);

template <class Condition>
bool waitFor(Condition condition)
{
    const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(30);
    for (; std::chrono::steady_clock::now() < end; g_usleep(5000))
        if (condition()) return true;
    return false;
}

// Everything that GStreamer has not freed, by type. For tests that run with GST_TRACERS=leaks.
std::map<std::string, int> liveObjects();

#ifdef __SANITIZE_THREAD__
constexpr int slower = 10; // than a real build
#else
constexpr int slower = 1;
#endif

constexpr std::uint32_t red = 0xffff0000, blue = 0xff0000ff;

// The processor time that this process has used.
inline double cpuSeconds()
{
    rusage usage{};
    getrusage(RUSAGE_SELF, &usage);
    const auto seconds = [](const timeval& time) { return double(time.tv_sec) + double(time.tv_usec) / 1e6; };
    return seconds(usage.ru_utime) + seconds(usage.ru_stime);
}

} // namespace tests
