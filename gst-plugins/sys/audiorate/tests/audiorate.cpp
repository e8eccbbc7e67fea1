#include "platform/gst/ptr.h"
#include <gst/check/gstharness.h>
#include <gtest/gtest.h>

// A device delivers 10 ms blocks with wrong timestamps, the first three at once. The clock is simulated. What
// a Bluetooth speaker has yet to play has timestamps in the future.
TEST(AudioRate, SamplesAreStampedWithTheTimeAtWhichTheyAreHeard)
{
    gst_init(nullptr, nullptr);
    for (const GstClockTime delay : {GstClockTime(0), GstClockTime(250 * GST_MSECOND)}) {
        const std::unique_ptr<GstHarness, void (*)(GstHarness*)> harness(gst_harness_new("qvxaudiorate"),
                                                                         gst_harness_teardown);
        gst_harness_set_src_caps_str(harness.get(),
                                     "audio/x-raw,format=F32LE,layout=interleaved,rate=48000,channels=6,"
                                     "channel-mask=(bitmask)0x3F");
        constexpr std::size_t frameSize = 6 * sizeof(float);
        constexpr GstClockTime start = GST_SECOND, block = 10 * GST_MSECOND;
        double next = double(start + 2 * block + delay); // two blocks of the backlog are dropped
        std::size_t frames = 0;
        for (int index = 0; index < 50; ++index) {
            const GstClockTime now = start + std::max(index + 1, 3) * block;
            gst_harness_set_time(harness.get(), now);
            GstBuffer* const input = gst_harness_create_buffer(harness.get(), 480 * frameSize);
            gst_buffer_memset(input, 0, 0, 480 * frameSize);
            GST_BUFFER_PTS(input) = delay ? now - block + delay : GST_MSECOND;
            ASSERT_EQ(gst_harness_push(harness.get(), input), GST_FLOW_OK);
            const GstPtr<GstBuffer> output(gst_harness_try_pull(harness.get()));
            if (!output) continue;
            EXPECT_NEAR(double(GST_BUFFER_PTS(output.get())), next, 50);
            const std::size_t count = gst_buffer_get_size(output.get()) / frameSize;
            next += double(count) * GST_SECOND / 48000;
            frames += count;
        }
        EXPECT_NEAR(double(frames), 48 * 480, 16); // the resampler holds a few back
    }
}
