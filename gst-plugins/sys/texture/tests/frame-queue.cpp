// The live compositor's choice of input frames, on simulated time.
#include "../frame-queue.h"
#include <algorithm>
#include <gtest/gtest.h>
#include <random>
#include <utility>

using vc::elements::FrameQueue;

namespace {

constexpr GstClockTime slot = GST_SECOND / 60, start = GST_SECOND;

FrameQueue::Frame frameAt(GstClockTime time, GstClockTime duration, int number)
{
    FrameQueue::Frame frame{nullptr, {}, time, duration};
    frame.info.width = number;
    return frame;
}

} // namespace

// Whatever the phase between source and mixer, jitter may cost one irregular step while the queue settles.
TEST(FrameQueue, JitterNeitherRepeatsNorDropsFrames)
{
    std::mt19937 random(1);
    for (const int rate : {30, 60, 120}) {
        const GstClockTime duration = GST_SECOND / rate;
        for (GstClockTime phase = 0; phase < duration; phase += duration / 16) {
            FrameQueue queue;
            std::vector<int> shown;
            int number = 0;
            for (GstClockTime now = start; now < start + 600 * slot; now += slot) {
                for (; start + number * duration < now + 4 * slot; ++number) {
                    const GstClockTime jitter = random() % (std::min(duration, slot) / 4);
                    queue.push(frameAt(start + number * duration + phase + jitter, duration, number),
                               GST_SECOND);
                }
                if (const auto* frame = queue.select({now, slot})) shown.push_back(frame->info.width);
            }
            // Two slots always advance by the same number of frames. A source at 120 may alternate.
            int irregular = 0;
            for (std::size_t i = 4; i < shown.size(); ++i)
                irregular += rate == 120 ? shown[i] == shown[i - 1] : shown[i] - shown[i - 2] != rate / 30;
            EXPECT_LE(irregular, 2) << rate << " fps at phase " << phase;
            EXPECT_NEAR(shown.back(), rate * 10, 5) << rate << " fps at phase " << phase;
        }
    }
}

// A camera's frame arrives when it is over. The mixer waits only for the frames that the queue expects.
TEST(FrameQueue, FramesAreShownInTheNearestSlotAlsoAfterAStall)
{
    for (const int rate : {30, 60, 120}) {
        const GstClockTime duration = GST_SECOND / rate;
        for (GstClockTime phase = duration / 32; phase < duration; phase += duration / 16) {
            FrameQueue queue;
            int number = 0, shown = -1;
            const auto timeOf = [&](int frame) { return start + phase + frame * duration; };
            for (int index = 0; index < 200; ++index) {
                const FrameQueue::Slot now{start + index * slot, slot};
                const bool stalled = index == 100 || index == 101;
                for (; !stalled && (timeOf(number + 1) <= now.time + slot / 2 || queue.expects(now));
                     ++number)
                    queue.push(frameAt(timeOf(number), duration, number), GST_SECOND);
                const auto* frame = queue.select(now);
                if (!frame || std::exchange(shown, frame->info.width) == frame->info.width) continue;
                const GstClockTimeDiff lag = std::abs(GST_CLOCK_DIFF(frame->time, now.time));
                if (index > 5 && (index < 100 || index > 170)) {
                    ASSERT_LE(lag, index < 100 ? slot / 2 : slot * 3 / 4)
                        << rate << " fps at phase " << phase << ", slot " << index;
                }
            }
        }
    }
}

// Otherwise the video would trail its audio after a scene switch.
TEST(FrameQueue, CatchesUpAfterAPause)
{
    FrameQueue queue;
    for (int index = 0, number = 0; index < 20; ++index) {
        if (index == 10) {
            queue.skipToNewest();
            index += 6;
        }
        const FrameQueue::Slot now{start + index * slot, slot};
        for (; !number || queue.expects(now); ++number)
            queue.push(frameAt(start + number * slot, slot, number), GST_SECOND);
        ASSERT_EQ(queue.select(now)->info.width, index);
    }
}

TEST(FrameQueue, WaitsForAStreamButNotForAStill)
{
    for (const GstClockTime duration : {2 * slot, GstClockTime{0}}) {
        FrameQueue queue;
        queue.push(frameAt(start, duration, 0), GST_SECOND);
        ASSERT_TRUE(queue.select({start, slot}));
        EXPECT_FALSE(queue.expects({start + slot, slot}));
        EXPECT_EQ(queue.expects({start + 2 * slot, slot}), duration != 0);
    }
}

TEST(FrameQueue, ShowsFramesWhoseTimestampsAreFarOff)
{
    FrameQueue queue;
    for (int number = 0; number < 60; ++number)
        queue.push(frameAt(100 * start + number * slot, slot, number), 10 * slot);
    EXPECT_GT(queue.select({start, slot})->info.width, 40);
    queue.push(frameAt(start, slot, 60), 10 * slot);
    EXPECT_EQ(queue.select({start + slot, slot})->info.width, 60);
}
