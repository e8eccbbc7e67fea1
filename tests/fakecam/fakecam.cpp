// The fake camera as programs meet it: through the stock v4l2src, device provider and ioctls.
#include "tests/harness/camera.h"
#include "tests/harness/process.h"
#include <cerrno>
#include <fcntl.h>
#include <gst/app/gstappsink.h>
#include <gst/gst.h>
#include <gtest/gtest.h>
#include <linux/usb/video.h>
#include <linux/uvcvideo.h>
#include <sys/ioctl.h>
#include <unistd.h>

using vc::harness::Cameras;
using vc::harness::eventually;

namespace {

struct Pipeline {
    explicit Pipeline(const std::string& line)
    {
        gst_init(nullptr, nullptr);
        element = gst_parse_launch(line.c_str(), nullptr);
        sink = gst_bin_get_by_name(GST_BIN(element), "sink");
        gst_element_set_state(element, GST_STATE_PLAYING);
    }
    ~Pipeline()
    {
        gst_element_set_state(element, GST_STATE_NULL);
        gst_object_unref(sink);
        gst_object_unref(element);
    }
    int pictureNumber(unsigned bytesPerPixel) // -1: no frame arrived
    {
        GstSample* sample = gst_app_sink_try_pull_sample(GST_APP_SINK(sink), 5 * GST_SECOND);
        if (!sample) return -1;
        GstMapInfo map;
        gst_buffer_map(gst_sample_get_buffer(sample), &map, GST_MAP_READ);
        const int number = vc::harness::pictureNumber(map.data, 1280 * bytesPerPixel, 1280, bytesPerPixel);
        gst_buffer_unmap(gst_sample_get_buffer(sample), &map);
        gst_sample_unref(sample);
        return number;
    }
    bool failed() const
    {
        GstBus* bus = gst_element_get_bus(element);
        GstMessage* message = gst_bus_timed_pop_filtered(bus, 5 * GST_SECOND, GST_MESSAGE_ERROR);
        gst_object_unref(bus);
        if (message) gst_message_unref(message);
        return message != nullptr;
    }
    GstElement *element, *sink;
};

const std::string size = "width=1280,height=720,framerate=60/1 ! ";
const std::string raw =
    "v4l2src device=/dev/video0 ! video/x-raw,format=YUY2," + size + "appsink sync=false name=sink";

} // namespace

TEST(FakeCamera, SendsEveryFrameInEachFormat)
{
    Cameras cameras;
    const std::pair<std::string, unsigned> cases[] = {
        {raw, 2},
        {"v4l2src ! video/x-raw,format=NV12,width=1920,height=1080,framerate=30/1 ! "
         "videoscale method=nearest-neighbour ! video/x-raw,width=1280,height=720 ! appsink sync=false "
         "name=sink",
         1},
        {"v4l2src ! image/jpeg," + size + "jpegdec ! appsink sync=false name=sink", 1}};
    for (const auto& [line, bytesPerPixel] : cases) {
        Pipeline pipeline(line);
        // On a busy machine a client may miss a frame, but every drop is counted.
        int last = -1;
        for (int count = 1; count <= 40; ++count) {
            const int number = pipeline.pictureNumber(bytesPerPixel);
            ASSERT_GT(number, last) << line;
            ASSERT_LE(number + 1, count + int(cameras.state("2").dropped)) << line;
            last = number;
        }
    }
}

TEST(FakeCamera, IsBusyWhileAnotherProgramHoldsIt)
{
    Cameras cameras;
    const std::vector<std::string> other = {"ffmpeg",      "-v",      "error", "-f", "v4l2", "-i",
                                            "/dev/video0", "-frames", "5",     "-f", "null", "-"};
    const vc::harness::Options options{.environment = {}, .output = "/dev/null", .cameras = true};
    {
        Pipeline pipeline(raw);
        ASSERT_EQ(pipeline.pictureNumber(2), 0);
        EXPECT_TRUE(cameras.state("2").busy);
        EXPECT_NE(vc::harness::Process(other, options).wait(), 0);
        EXPECT_GE(pipeline.pictureNumber(2), 1);
        EXPECT_TRUE(Pipeline(raw).failed()) << "a second open file of the same program";
    }
    EXPECT_FALSE(cameras.state("2").busy);
    EXPECT_EQ(vc::harness::Process(other, options).wait(), 0);
}

TEST(FakeCamera, AnnouncesHotplug)
{
    gst_init(nullptr, nullptr);
    Cameras cameras;
    GstDeviceMonitor* monitor = gst_device_monitor_new();
    gst_device_monitor_add_filter(monitor, "Video/Source", nullptr);
    gst_device_monitor_start(monitor);
    const auto count = [monitor] {
        GList* devices = gst_device_monitor_get_devices(monitor);
        const guint length = g_list_length(devices);
        g_list_free_full(devices, gst_object_unref);
        return length;
    };
    EXPECT_EQ(count(), 1u);
    EXPECT_EQ(cameras.plug("port=3,serial="), "video1");
    EXPECT_EQ(cameras.plug("port=4,serial="), "video2");
    EXPECT_TRUE(eventually([&] { return count() == 3; }));
    cameras.unplug("3");
    EXPECT_TRUE(eventually([&] { return count() == 2; }));
    EXPECT_EQ(cameras.plug("port=5"), "video1") << "the lowest free number";
    gst_device_monitor_stop(monitor);
    gst_object_unref(monitor);

    Pipeline pipeline("v4l2src device=/dev/video1 ! " + raw.substr(raw.find("video/x-raw")));
    ASSERT_EQ(pipeline.pictureNumber(2), 0);
    cameras.unplug("5");
    EXPECT_TRUE(pipeline.failed());
    EXPECT_EQ(cameras.plug("port=5"), "video3") << "a program still holds the old one";
}

TEST(FakeCamera, HandlesExtensionUnitRequests)
{
    Cameras cameras;
    const int fd = open("/dev/video0", O_RDWR);
    std::uint8_t value[4] = {1, 2, 3, 4};
    uvc_xu_control_query query{.unit = 3, .selector = 11, .query = UVC_SET_CUR, .size = 4, .data = value};
    EXPECT_EQ(ioctl(fd, UVCIOC_CTRL_QUERY, &query), 0);
    EXPECT_EQ(cameras.control("2", 11), (std::vector<std::uint8_t>{1, 2, 3, 4}));
    cameras.setControl("2", 11, {9, 8, 7, 6});
    query.query = UVC_GET_CUR;
    EXPECT_EQ(ioctl(fd, UVCIOC_CTRL_QUERY, &query), 0);
    EXPECT_EQ(value[0], 9);
    query.unit = 4;
    EXPECT_EQ(ioctl(fd, UVCIOC_CTRL_QUERY, &query), -1);
    EXPECT_EQ(errno, ENOENT);
    close(fd);
}
