#include "platform/devices/capture.h"
#include "tests/harness/camera.h"
#include "tests/harness/process.h"
#include <clocale>
#include <filesystem>
#include <fstream>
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

// Qt programs adopt the user's locale, in which the decimal separator may be a comma.
class GermanNumbers {
public:
    GermanNumbers()
    {
        vc::harness::outputOf({"localedef", "-i", "de_DE", "-f", "ISO-8859-1", folder_ / "de_DE"});
        setenv("LOCPATH", folder_.path().c_str(), 1);
        EXPECT_TRUE(std::setlocale(LC_NUMERIC, "de_DE"));
        unsetenv("LOCPATH");
    }
    ~GermanNumbers() { std::setlocale(LC_NUMERIC, "C"); }

private:
    const vc::harness::Folder folder_;
};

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
    EXPECT_EQ(third.substr(0, third.rfind('#')), "\\\\?\\usb#vid_3a9f&pid_4d24#0000:00:14.0-ss3");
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
    EXPECT_FALSE(findCaptureNode("\\\\?\\usb#vid_3a9f&pid_4d24#0000:00:14.0-ss9#" + nodeAt(cameras, "3")));
}

TEST(CaptureNodes, ACardIsKnownByItsSlot)
{
    const GermanNumbers locale;
    const vc::harness::Folder root;
    const std::filesystem::path card = root / "pci0000:00/0000:03:00.0",
                                video = root / "class/video4linux/video7";
    std::filesystem::create_directories(card);
    std::filesystem::create_directories(video);
    std::filesystem::create_symlink(card, video / "device");
    const std::pair<const char*, const char*> files[] = {{"vendor", "0x1c7f"},
                                                         {"device", "0x0054"},
                                                         {"subsystem_vendor", "0x1c7f"},
                                                         {"subsystem_device", "0x5700"},
                                                         {"current_link_speed", "2.5 GT/s PCIe"},
                                                         {"current_link_width", "4"}};
    for (const auto& [name, text] : files) std::ofstream(card / name) << text << "\n";

    const auto nodes = captureNodes(root.path());
    ASSERT_EQ(nodes.size(), 1u);
    EXPECT_EQ(nodes[0].path, "\\\\?\\pci#ven_1c7f&dev_0054&subsys_57001c7f#0000:03:00.0#/dev/video7");
    const PciLink link = pciLink(nodes[0].hardware);
    EXPECT_EQ(std::pair(link.speed, link.width), std::pair(1, 4));
    EXPECT_EQ(link.maxSpeed, 0);
}

// A laptop's camera and its infrared sensor share a device, and each has nodes that the kernel counts from 0.
TEST(CaptureNodes, EachCameraOfADeviceHasItsOwnPath)
{
    const vc::harness::Folder root;
    const std::filesystem::path device = root / "usb1/1-2";
    const struct {
        const char *interface, *node;
        int index;
    } nodes[] = {{"1-2:1.0", "video0", 0},
                 {"1-2:1.0", "video1", 1},
                 {"1-2:1.2", "video2", 0},
                 {"1-2:1.2", "video3", 1}};
    for (const auto& [interface, node, index] : nodes) {
        const std::filesystem::path entry = root / "class/video4linux" / node;
        std::filesystem::create_directories(device / interface / "video4linux");
        std::filesystem::create_directories(entry);
        std::filesystem::create_symlink(device / interface, entry / "device");
        std::ofstream(entry / "index") << index << "\n";
    }
    for (const auto& [name, text] : {std::pair("idVendor", "3a9f"), {"idProduct", "4d24"}, {"serial", "X"}})
        std::ofstream(device / name) << text << "\n";
    std::vector<std::string> ids;
    for (const CaptureNode& found : captureNodes(root.path())) ids.push_back(found.unique);
    EXPECT_EQ(ids, (std::vector<std::string>{"X", "X&1", "X&1.2", "X&1.2&1"}))
        << "stored scenes know the first two";
}
