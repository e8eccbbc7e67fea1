// In real time: a full picture, frame by frame, for less than one core.
#include "qvxsdk/Graph/GraphImpl.h"
#include "test-source.h"
#include <chrono>
#include <sys/resource.h>
#include <thread>

using namespace tests;
using namespace std::chrono_literals;

namespace {

double cpuSeconds()
{
    rusage usage{};
    getrusage(RUSAGE_SELF, &usage);
    const auto seconds = [](const timeval& time) { return double(time.tv_sec) + double(time.tv_usec) / 1e6; };
    return seconds(usage.ru_utime) + seconds(usage.ru_stime);
}

} // namespace

TEST(GraphLive, MixesEveryFrameForLessThanACore)
{
    QvxGraph graph(makeFeature({1920, 1080}));
    ASSERT_EQ(graph.createGraph(), SUCCESS);
    ASSERT_EQ(graph.runGraph(), SUCCESS);
    GraphImpl& impl = *GraphImpl::of(&graph);
    std::this_thread::sleep_for(300ms);
    const double before = cpuSeconds();
    const Flow picture(impl.getVideoTee(), "sink");
    const Flow sound(impl.getAudioTee(), "sink");
    std::this_thread::sleep_for(10s);
    const int pictures = picture.count(), sounds = sound.count();
    const double cores = (cpuSeconds() - before) / 10;
    std::printf("%d pictures, %d sounds, %.2f cores\n", pictures, sounds, cores);
    EXPECT_NEAR(pictures, 600, 2);
    EXPECT_NEAR(sounds, 1000, 4);
    EXPECT_LT(cores, 1);
}
