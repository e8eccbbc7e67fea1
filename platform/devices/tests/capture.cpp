#include "platform/devices/capture.h"
#include "tests/harness/camera.h"
#include <gtest/gtest.h>

using namespace vc::devices;
using vc::harness::Cameras;

namespace {

std::string nodeAt(Cameras& cameras, const char* port)
{
    return "/dev/" + cameras.state(port).node;
}

std::string pathOf(const std::string& node)
{
    for (const CaptureNode& found : captureNodes())
        if (found.node == node) return found.path;
    return {};
}

} // namespace

TEST(CaptureNodes, PathsSurviveReplugging)
{
    Cameras cameras;
    cameras.unplug("2");
    ASSERT_TRUE(captureNodes().empty());

    // Two equal cameras without a serial number, and one with.
    const std::string twin = ",vendor=3a9f,product=4d24,serial=",
                      other = "port=5,vendor=3a9f,product=6d10,serial=A#1 x";
    cameras.plug("port=3" + twin);
    cameras.plug("port=4" + twin);
    cameras.plug(other);
    const std::string third = pathOf(nodeAt(cameras, "3")), fourth = pathOf(nodeAt(cameras, "4")),
                      fifth = pathOf(nodeAt(cameras, "5"));
    EXPECT_EQ(third.substr(0, 30), "\\\\?\\usb#vid_3a9f&pid_4d24#1-3#") << third;
    EXPECT_EQ(fifth, "\\\\?\\usb#vid_3a9f&pid_6d10#A_1_x#" + nodeAt(cameras, "5"));

    const std::string before = nodeAt(cameras, "3");
    for (const char* port : {"3", "4", "5"}) cameras.unplug(port);
    EXPECT_FALSE(findCaptureNode(third));
    cameras.plug(other);
    cameras.plug("port=4" + twin);
    cameras.plug("port=3" + twin);
    EXPECT_NE(nodeAt(cameras, "3"), before);
    EXPECT_EQ(findCaptureNode(third), nodeAt(cameras, "3"));
    EXPECT_EQ(findCaptureNode(fourth), nodeAt(cameras, "4"));
    EXPECT_EQ(findCaptureNode(fifth), nodeAt(cameras, "5"));
    EXPECT_FALSE(findCaptureNode(""));
    EXPECT_FALSE(findCaptureNode("\\\\?\\usb#vid_3a9f&pid_4d24#1-9#" + nodeAt(cameras, "3")));
}
