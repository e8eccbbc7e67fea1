#include <gst/app/gstappsink.h>
#include <gtest/gtest.h>

// Audio with wrong timestamps gets continuous ones from its arrival time.
TEST(AudioRate, TimestampsFollowTheClockWithoutGaps)
{
    gst_init(nullptr, nullptr);
    GstElement* const pipeline = gst_parse_launch(
        "audiotestsrc is-live=true num-buffers=50 samplesperbuffer=480 timestamp-offset=7000000000 ! "
        "audio/x-raw,format=F32LE,rate=48000,channels=6 ! qvxaudiorate ! "
        "appsink name=sink sync=false",
        nullptr);
    ASSERT_TRUE(pipeline);
    GstElement* const sink = gst_bin_get_by_name(GST_BIN(pipeline), "sink");
    gst_element_set_state(pipeline, GST_STATE_PLAYING);
    constexpr double frame = 6 * sizeof(float), second = 1e9;
    double next = -1;
    int frames = 0;
    while (GstSample* const sample = gst_app_sink_pull_sample(GST_APP_SINK(sink))) {
        GstBuffer* const buffer = gst_sample_get_buffer(sample);
        const double time = double(GST_BUFFER_PTS(buffer)),
                     count = double(gst_buffer_get_size(buffer)) / frame;
        if (next >= 0)
            EXPECT_NEAR(time, next, 2);
        else
            EXPECT_LT(time, second);
        next = time + count * second / 48000;
        frames += int(count);
        gst_sample_unref(sample);
    }
    // A backlog at the start is dropped, and its size depends on how busy the machine is.
    EXPECT_GT(frames, 0);
    EXPECT_LE(frames, 50 * 480 + 16);
    gst_element_set_state(pipeline, GST_STATE_NULL);
    gst_object_unref(sink);
    gst_object_unref(pipeline);
}
