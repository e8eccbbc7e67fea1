#include <gst/app/gstappsink.h>
#include <gtest/gtest.h>
#include <set>
#include <string>

// A moving ball: every frame differs from the one before.
static std::set<std::string> picturesOf(const std::string& filter, int& frames, GstClockTime& last)
{
    gst_init(nullptr, nullptr);
    const std::string line = "videotestsrc num-buffers=20 pattern=ball ! video/x-raw,width=160,height=120,"
                             "framerate=20/1 ! " +
                             filter + " ! appsink name=sink sync=false";
    GstElement* const pipeline = gst_parse_launch(line.c_str(), nullptr);
    GstElement* const sink = gst_bin_get_by_name(GST_BIN(pipeline), "sink");
    gst_element_set_state(pipeline, GST_STATE_PLAYING);
    std::set<std::string> pictures;
    for (frames = 0; GstSample* const sample = gst_app_sink_pull_sample(GST_APP_SINK(sink)); ++frames) {
        GstBuffer* const buffer = gst_sample_get_buffer(sample);
        last = GST_BUFFER_PTS(buffer);
        GstMapInfo map;
        gst_buffer_map(buffer, &map, GST_MAP_READ);
        pictures.emplace(reinterpret_cast<const char*>(map.data), map.size);
        gst_buffer_unmap(buffer, &map);
        gst_sample_unref(sample);
    }
    gst_element_set_state(pipeline, GST_STATE_NULL);
    gst_object_unref(sink);
    gst_object_unref(pipeline);
    return pictures;
}

TEST(ImageFreeze, RepeatsTheFirstFrameWithEveryTimestamp)
{
    int frames;
    GstClockTime last;
    EXPECT_GT(picturesOf("identity", frames, last).size(), 10u);
    EXPECT_EQ(picturesOf("qvximagefreeze", frames, last).size(), 1u);
    EXPECT_EQ(frames, 20);
    EXPECT_EQ(last, 19 * GST_SECOND / 20);
}
