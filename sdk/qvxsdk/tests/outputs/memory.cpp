// Resident memory after many recordings, and new memory during one. The long form is VC_RECORDINGS=40.
#include "fixture.h"
#include <fstream>
#include <malloc.h>
#include <sys/resource.h>
#include <unistd.h>

using namespace tests;

namespace {

double residentMegabytes()
{
    double total = 0, resident = 0;
    std::ifstream("/proc/self/statm") >> total >> resident;
    return resident * double(sysconf(_SC_PAGESIZE)) / 1e6;
}

long pageFaults()
{
    rusage usage{};
    getrusage(RUSAGE_SELF, &usage);
    return usage.ru_minflt;
}

} // namespace

TEST(Memory, RecordingsLeaveNothingResident)
{
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
    GTEST_SKIP() << "sanitizers replace the allocator";
#endif
    const char* const count = std::getenv("VC_RECORDINGS");
    const int recordings = count ? std::atoi(count) : 12;
    const Folder folder;
    // The graph is small, so that its buffer pool, which grows with the load, does not hide the encoders.
    QvxGraph graph(feature());
    ASSERT_EQ(graph.createGraph(), SUCCESS);
    ASSERT_EQ(graph.runGraph(), SUCCESS);
    auto param = encoderParam();
    param.mVideoProfile.mResultion = {1920, 1080};
    double afterFifth = 0;
    for (int i = 1; i <= recordings; ++i) {
        int encoderId = -1, recordId = -1;
        Encoder::QvxEncoderStats stats;
        ASSERT_EQ(graph.createEncoder(param, encoderId), SUCCESS);
        ASSERT_EQ(graph.addRecord(file(folder / "a.mp4"), encoderId, recordId), SUCCESS);
        ASSERT_TRUE(eventually(
            [&] { return graph.getEncoderStats(encoderId, stats) == SUCCESS && stats.mFrameCount >= 20; }));
        ASSERT_EQ(graph.removeRecord(recordId), SUCCESS);
        ASSERT_EQ(graph.destroyEncoder(encoderId), SUCCESS);
        if (i != 5) continue;
        std::this_thread::sleep_for(1s); // the encoder is destroyed in the background
        afterFifth = residentMegabytes();
    }
    EXPECT_TRUE(eventually([&] { return residentMegabytes() < 1.1 * afterFifth; }));
    std::printf("%.0f MB after 5 recordings, %.0f MB after %d\n", afterFifth, residentMegabytes(),
                recordings);
}

// Each frame in new memory would take hundreds of page faults.
TEST(Memory, ARunningRecordingReusesItsFrames)
{
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
    GTEST_SKIP() << "sanitizers replace the allocator";
#endif
    const Folder folder;
    QvxGraph graph(makeFeature({1280, 720}, fps));
    ASSERT_EQ(graph.createGraph(), SUCCESS);
    ASSERT_EQ(graph.runGraph(), SUCCESS);
    auto param = encoderParam();
    param.mVideoProfile.mResultion = {1920, 1080};
    int encoderId = -1, recordId = -1;
    ASSERT_EQ(graph.createEncoder(param, encoderId), SUCCESS);
    ASSERT_EQ(graph.addRecord(file(folder / "a.mp4"), encoderId, recordId), SUCCESS);
    const auto encoded = [&] {
        Encoder::QvxEncoderStats stats;
        return graph.getEncoderStats(encoderId, stats) == SUCCESS ? int(stats.mFrameCount) : 0;
    };
    int frames = 0;
    long faults = 0;
    // The first frames fill the encoder's queues.
    EXPECT_TRUE(eventually(
        [&] {
            frames = -encoded();
            faults = -pageFaults();
            std::this_thread::sleep_for(1s);
            frames += encoded();
            faults += pageFaults();
            return frames >= 10 && faults < 100;
        },
        30));
    std::printf("%ld page faults for %d frames\n", faults, frames);
}

TEST(Memory, WhatIsWrittenLeavesNothingInTheHeap)
{
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
    GTEST_SKIP() << "sanitizers replace the allocator";
#endif
    const Folder folder;
    constexpr unsigned recordings = 160, seconds = 15, packets = 50; // a recording queues up to 20 seconds
    double afterQuarter = 0, afterLast = 0;
    for (unsigned i = 1; i <= recordings; ++i) {
        {
            Sink::RecordSink sink("test", file(folder / "a.mp4"), true, true, [](QvxRecordEvent) {});
            ASSERT_EQ(sink.start(), SUCCESS);
            for (unsigned second = 0; second < seconds; ++second) {
                send(sink, Encoder::Video, second * GST_SECOND, GST_SECOND);
                for (unsigned packet = 0; packet < packets; ++packet)
                    send(sink, Encoder::Audio, second * GST_SECOND + packet * GST_SECOND / packets,
                         GST_SECOND / packets);
            }
            sink.getOutput()->close();
            ASSERT_TRUE(sink.finish());
        }
        const struct mallinfo2 heap = mallinfo2();
        (i <= recordings / 4 ? afterQuarter : afterLast) = double(heap.uordblks + heap.hblkhd) / 1e6;
    }
    EXPECT_LT(afterLast - afterQuarter, 2);
    std::printf("%.1f MB after 10 minutes, %.1f MB after 40\n", afterQuarter, afterLast);
    EXPECT_EQ(Media(folder / "a.mp4").video().frames, int(seconds));
}
