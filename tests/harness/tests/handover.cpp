// ./test --tsan finds a race here when it does not see GStreamer's locks (tests/tsan).
#include <gst/app/gstappsrc.h>
#include <gst/gst.h>
#include <gtest/gtest.h>

namespace {

struct Item {
    int value = 0;
};

// Runs on a thread that was there before the item.
void onHandoff(GstElement*, GstBuffer* buffer, GstPad*, gpointer)
{
    GstMapInfo map;
    gst_buffer_map(buffer, &map, GST_MAP_READ);
    reinterpret_cast<Item*>(map.data)->value *= 2;
    gst_buffer_unmap(buffer, &map);
}

} // namespace

TEST(HandOver, OfABufferIsNoRace)
{
    gst_init(nullptr, nullptr);
    GstElement* pipeline =
        gst_parse_launch("appsrc name=source ! fakesink name=sink signal-handoffs=true async=false", nullptr);
    GstElement* source = gst_bin_get_by_name(GST_BIN(pipeline), "source");
    GstElement* sink = gst_bin_get_by_name(GST_BIN(pipeline), "sink");
    g_signal_connect(sink, "handoff", G_CALLBACK(onHandoff), nullptr);
    gst_element_set_state(pipeline, GST_STATE_PLAYING);
    g_usleep(50000);

    std::vector<Item> items(50);
    for (int i = 0; i < 50; ++i) {
        items[i].value = i;
        gst_app_src_push_buffer(GST_APP_SRC(source),
                                gst_buffer_new_wrapped_full(GstMemoryFlags(0), &items[i], sizeof(Item), 0,
                                                            sizeof(Item), nullptr, nullptr));
    }
    gst_app_src_end_of_stream(GST_APP_SRC(source));
    GstBus* bus = gst_element_get_bus(pipeline);
    GstMessage* end = gst_bus_timed_pop_filtered(bus, 10 * GST_SECOND, GST_MESSAGE_EOS);
    EXPECT_TRUE(end);
    if (end) gst_message_unref(end);
    gst_object_unref(bus);
    gst_element_set_state(pipeline, GST_STATE_NULL);
    for (int i = 0; i < 50; ++i) EXPECT_EQ(items[i].value, 2 * i);
    gst_object_unref(sink);
    gst_object_unref(source);
    gst_object_unref(pipeline);
}
