#include "VideoDeviceStateProbe.h"
#include "platform/process/process.h"
#include "platform/settings/settings.h"
#include "tests/harness/camera.h"
#include "tests/harness/process.h"
#include <cstdlib>
#include <fstream>
#include <gtest/gtest.h>

namespace fs = std::filesystem;
using namespace vc::harness;

namespace {

class CameraHolders : public testing::Test {
protected:
    CameraHolders()
    {
        static const Folder settings;
        setenv("XDG_CONFIG_HOME", settings.path().c_str(), 1);
        initializeVideoDeviceChecker();
    }
    ~CameraHolders() override { unInitializeVideoDeviceChecker(); }

    bool occupied(int index = 0) { return isDeviceOccupied(index, package, program); }

    char name[260] = {}, path[260] = {}, package[260] = "old", program[260] = "old";
};

Process watching(std::vector<std::string> command)
{
    return Process(command, {.environment = {}, .output = "/dev/null", .folder = {}, .cameras = true});
}

} // namespace

TEST_F(CameraHolders, ABusyCameraNamesTheProgramThatStreams)
{
    ASSERT_EQ(getDeviceCount(), 1);
    ASSERT_TRUE(getDeviceNameByIndex(0, name, path));
    EXPECT_NE(std::string(path).find("usb#vid_3a9f"), std::string::npos) << path;
    EXPECT_FALSE(occupied());

    const Folder folder;
    const fs::path picture = folder / "picture.bmp", application = folder / "Vireocast";
    // The application has the controls of the camera open, also while another program shows it.
    fs::copy_file("/bin/sleep", application);
    const Process controls =
        watching({"sh", "-c", "exec " + application.string() + " infinity </dev/video0"});
    ASSERT_TRUE(eventually([] { return !vc::process::holders("/dev/video0").empty(); }));
    Process ffmpeg =
        watching({"ffmpeg", "-v", "error", "-f", "v4l2", "-i", "/dev/video0", "-update", "1", picture});
    // Each check starts the camera for a moment, which would keep ffmpeg from opening it.
    ASSERT_TRUE(eventually([&] { return fs::exists(picture); }, 30));
    EXPECT_TRUE(occupied());
    EXPECT_STREQ(program, "ffmpeg");
    EXPECT_STREQ(package, "");
    ffmpeg.stop();
    EXPECT_TRUE(eventually([&] { return !occupied(); }));

    // A process that only opened it for its controls does not block streaming.
    EXPECT_FALSE(vc::process::holders("/dev/video0").empty());
    EXPECT_FALSE(occupied());

    // Cameras of other makers are not checked.
    Cameras().plug("port=3,vendor=046d,product=0825");
    EXPECT_EQ(getDeviceCount(), 1);
}

TEST_F(CameraHolders, UsesTheConfiguredRoots)
{
    const Folder root;
    const fs::path usb = root / "usb1/1-4", video = root / "class/video4linux/video7";
    std::string longName(258, 'x');
    longName += "ü";
    const auto file = [](const fs::path& path, const std::string& text) {
        fs::create_directories(path.parent_path());
        std::ofstream(path) << text << "\n";
    };
    file(usb / "idVendor", "3a9f");
    file(usb / "idProduct", "0456");
    file(video / "name", longName);
    file(video / "index", "0");
    file(root / "dev/video7", "");
    fs::create_directory(usb / "1-4:1.0");
    fs::create_symlink(usb / "1-4:1.0", video / "device");
    vc::settings::store().set("VideoDeviceStateProbe/Sysfs", root.path().string());
    vc::settings::store().set("VideoDeviceStateProbe/Dev", (root / "dev").string());

    ASSERT_EQ(getDeviceCount(), 1);
    ASSERT_TRUE(getDeviceNameByIndex(0, name, path));
    EXPECT_EQ(name, std::string(258, 'x')); // truncated at a character boundary
    EXPECT_FALSE(getDeviceNameByIndex(1, nullptr, nullptr) || getDeviceNameByIndex(-1, nullptr, nullptr));
    EXPECT_FALSE(occupied());
    {
        const Process tail({"tail", "-f", root / "dev/video7"});
        EXPECT_TRUE(eventually([&] { return occupied(); }));
        EXPECT_STREQ(program, "tail");
        EXPECT_TRUE(isDeviceOccupied(0, nullptr, nullptr));
        EXPECT_FALSE(occupied(1));
    }
    EXPECT_FALSE(occupied());
    vc::settings::store().remove("VideoDeviceStateProbe");
    unInitializeVideoDeviceChecker();
    EXPECT_EQ(getDeviceCount(), 0);
}
