// What tests that run graphs share: the SDK's start, features, and a look at what flows.
#pragma once
#include "qvxsdk/Source/BaseSource.h"
#include <atomic>
#include <cstdint>
#include <gtest/gtest.h>
#include <map>
#include <qvxsdk/Graph/QvxGraph.h>
#include <qvxsdk/Source/QvxCaptureSourceProperty.h>
#include <string>
#include <sys/resource.h>
#include <vector>

namespace tests {

using namespace QVXSDK;
using namespace QVXSDK::Graph;

QvxGraphFeature makeFeature(QvxResolution size = {640, 360}, unsigned rate = 60);

Source::QvxReferenceSourceProperty reference(QvxGraph& graph, int sourceId);
Source::QvxGraphSourceProperty graphSource(QvxGraph& shown, bool video = true, bool audio = true);

// Counts what passes a pad of an element, and notes the longest pause.
class Flow {
public:
    Flow(GstElement* element, const char* pad);
    ~Flow();
    int count() const { return mCount; }
    int pauseMs() const { return mPauseMs; }

private:
    std::atomic<int> mCount = 0;
    std::atomic<int> mPauseMs = 0;
    std::atomic<gint64> mLast = 0;
    GstPad* mPad;
    gulong mProbe;
};

// The next frame that enters an element.
struct Picture {
    int width = 0, height = 0;
    std::vector<std::uint32_t> pixels; // 0xAARRGGBB
    std::uint32_t at(int x, int y) const { return pixels.at(std::size_t(y) * width + x); }
};
Picture grab(GstElement* element);
Picture readPicture(const std::string& path); // a JPEG or PNG file
// Until the picture has this colour there, for at most 2 s; answers the last one that it saw.
std::uint32_t waitForColour(GstElement* element, int x, int y, std::uint32_t colour);

// Everything that GStreamer has not freed, by type. For tests that run with GST_TRACERS=leaks.
std::map<std::string, int> liveObjects();

#ifdef __SANITIZE_THREAD__
constexpr int slower = 10; // than a real build
#else
constexpr int slower = 1;
#endif

constexpr std::uint32_t red = 0xffff0000, blue = 0xff0000ff;

// What this process has used of the processor so far.
inline double cpuSeconds()
{
    rusage usage{};
    getrusage(RUSAGE_SELF, &usage);
    const auto seconds = [](const timeval& time) { return double(time.tv_sec) + double(time.tv_usec) / 1e6; };
    return seconds(usage.ru_utime) + seconds(usage.ru_stime);
}

} // namespace tests
