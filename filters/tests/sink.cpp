#include "filters/QorvSource/source.h"
#include "support.h"

namespace {

const std::string orange = "videotestsrc pattern=solid-color foreground-color=0xffe08020 ";

TEST(SharedSink, EveryFormatArrivesInItsColour)
{
    std::vector<std::string> ends;
    for (const std::string format : {"BGRA", "RGBA", "ARGB", "YUY2", "NV12"})
        for (const char* size : {"width=1280,height=720", "width=322,height=181"}) // NV12 pads the second
            ends.push_back("! video/x-raw,format=" + format + "," + size + " ! qvxsharedsink");
    ends.push_back("! video/x-raw,format=BGRA,width=640,height=360 ! d3d11upload ! d3d11sharedsink");

    for (const std::string& end : ends) {
        const Pipeline pipeline(orange + end + " name=sink", "video");
        Source source("video", {{640, 360}});
        ASSERT_TRUE(eventually([&] { return source.poll(); })) << end;
        const auto frame = source.frame();
        EXPECT_TRUE(isOneColour({frame.data, size_t(frame.stride) * frame.height})) << end;
        const int expected[] = {0x20, 0x80, 0xe0, 0xff};
        for (int i = 0; i < 4; ++i) EXPECT_NEAR(frame.data[i], expected[i], 3) << end;
    }
}

TEST(SharedSink, KeepsPublishingAfterAFlushAndRefusesASecondWriter)
{
    const std::string description = orange + "! video/x-raw,framerate=60/1 ! qvxsharedsink name=sink";
    const Pipeline first(description, "video");
    vc::SharedMemoryReader reader;
    ASSERT_TRUE(eventually([&] { return reader.open("video"); }));
    EXPECT_EQ(reader.video()->frameInterval, 166666);

    const Pipeline second(description, "video");
    const GstPtr<GstBus> bus(gst_element_get_bus(second.get()));
    const GstPtr<GstMessage> message(
        gst_bus_timed_pop_filtered(bus.get(), 10 * GST_SECOND, GST_MESSAGE_ERROR));
    ASSERT_TRUE(message);
    GError* error = nullptr;
    gst_message_parse_error(message.get(), &error, nullptr);
    EXPECT_EQ(GstPtr<GError>(error)->code, GST_RESOURCE_ERROR_BUSY);

    gst_element_get_state(first.get(), nullptr, nullptr, 10 * GST_SECOND);
    ASSERT_TRUE(gst_element_seek_simple(first.get(), GST_FORMAT_TIME, GST_SEEK_FLAG_FLUSH, 100 * GST_SECOND));
    vc::SharedMemoryPayload payload;
    EXPECT_TRUE(eventually([&] {
        if (reader.read(payload, 10ms) == vc::SharedMemoryReader::Result::Closed) reader.open("video");
        return payload.start >= 1'000'000'000;
    }));
    EXPECT_NEAR(double(payload.stop - payload.start), 166666, 1);
}

} // namespace
