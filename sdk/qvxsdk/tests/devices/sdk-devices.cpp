// The device manager with cameras and microphones that are plugged, unplugged and used elsewhere.
#include "platform/paths/paths.h"
#include "platform/products/products.h"
#include "platform/settings/settings.h"
#include "qvxsdk/Device/DeviceId.h"
#include "qvxsdk/Device/DeviceRecord.h"
#include "qvxsdk/Source/SourceHelper.h"
#include "qvxsdk/Util/Text.h"
#include "qvxsdk/Util/ToString.h"
#include "tests/harness/camera.h"
#include "tests/harness/sound.h"
#include <csignal>
#include <filesystem>
#include <fstream>
#include <future>
#include <gmock/gmock.h>
#include <linux/capability.h>
#include <mutex>
#include <qvxsdk/Device/Manager/QvxDeviceManager.h>
#include <qvxsdk/QvxCore.h>
#include <set>
#include <sys/syscall.h>
#include <thread>
#include <unistd.h>

using namespace QVXSDK;
using namespace QVXSDK::Device;
using Manager::QvxDeviceManager;
using namespace std::chrono_literals;
using testing::ElementsAre;
using vc::harness::Cameras;
using vc::harness::eventually;
using vc::harness::Sound;

namespace {

using Clock = std::chrono::steady_clock;

QvxList<QvxVideoSourceDevice> cameraList()
{
    QvxList<QvxVideoSourceDevice> devices;
    QvxDeviceManager::getVideoSourceDeviceList(devices);
    return devices;
}

std::string idAt(const std::string& node)
{
    for (const QvxVideoSourceDevice& device : cameraList()) {
        std::string element;
        if (!findElementDevice(device, element) && element == "/dev/" + node) return device.mId.getString();
    }
    return {};
}

QvxAudioSourceDevice microphone(const std::string& name)
{
    QvxList<QvxAudioSourceDevice> devices;
    QvxDeviceManager::getAudioSourceDeviceList(devices);
    for (const QvxAudioSourceDevice& device : devices)
        if (device.mDisplayName.getString() == name) return device;
    return {};
}

// Records callbacks: "+1 ID" for a camera that arrived, "-2 ID" for a microphone that was removed.
class Events {
public:
    Events() : mRegistration(QvxDeviceManager::registerHotplugCallback(onChange, this)) {}
    ~Events() { end(); }
    void end() { QvxDeviceManager::deregisterHotplugCallback(mRegistration); }

    std::vector<std::string> all() const
    {
        std::lock_guard lock(mLock);
        return mAll;
    }
    bool reach(size_t count) const
    {
        return eventually([&] { return all().size() >= count; });
    }
    bool reach(const std::string& event) const
    {
        return eventually([&] { return std::ranges::count(all(), event) > 0; });
    }

private:
    static void onChange(QvxDeviceType type, QvxDeviceEvent event, const char* id, void* user)
    {
        QvxVideoSourceDevice camera; // an announced device can be queried
        if (type == DEVICE_TYPE_VIDEO_SOURCE) {
            EXPECT_EQ(QvxDeviceManager::getVideoSourceDevice(id, camera) == SUCCESS,
                      event == DEVICE_EVENT_ARRIVED);
        }
        auto& self = *static_cast<Events*>(user);
        std::lock_guard lock(self.mLock);
        self.mAll.push_back((event == DEVICE_EVENT_ARRIVED ? "+" : "-") + std::to_string(type) + " " + id);
    }

    mutable std::mutex mLock;
    std::vector<std::string> mAll;
    const int mRegistration;
};

// The camera of a model that restarts after it was plugged in, as events name it.
std::string reenumerating(const std::string& serial)
{
    return "1 " + base64Encode("15007-31262-v4l2-&&" + serial);
}

// Drops root's permission override for this thread and those that it starts.
void obeyPermissions()
{
    __user_cap_header_struct header{_LINUX_CAPABILITY_VERSION_3, 0};
    __user_cap_data_struct rights[2]{};
    syscall(SYS_capget, &header, rights);
    rights[0].permitted &= ~(1u << CAP_DAC_OVERRIDE | 1u << CAP_DAC_READ_SEARCH);
    rights[0].effective &= rights[0].permitted;
    syscall(SYS_capset, &header, rights);
}

class Devices : public testing::Test {
protected:
    static void SetUpTestSuite()
    {
        obeyPermissions();
        EXPECT_EQ(QvxCore::init(Log::LOG_LEVEL_WARNING, Log::LOG_TYPE_REALTIME, nullptr), QVXSDK::SUCCESS);
    }
    static void TearDownTestSuite() { QvxCore::uninit(); }

    // Each test begins without cameras.
    void SetUp() override
    {
        for (const char* port : {"2", "3", "4", "5", "6"}) {
            try {
                cameras.unplug(port);
            } catch (const std::runtime_error&) {
            }
        }
        ASSERT_TRUE(eventually([] { return cameraList().size() == 0; }));
    }

    std::string plug(const std::string& description)
    {
        const std::string node = cameras.plug(description);
        std::string id;
        EXPECT_TRUE(eventually([&] { return !(id = idAt(node)).empty(); })) << description;
        return id;
    }

    std::filesystem::path nodeOf(const std::string& port)
    {
        return std::filesystem::path(std::getenv("UMOCKDEV_DIR")) / "dev" / cameras.state(port).node;
    }

    Cameras cameras;
    Sound sound{Sound::around};
};

} // namespace

TEST(Capabilities, AreWhatCanBeChosen)
{
    gst_init(nullptr, nullptr);
    const std::pair<const char*, const char*> cases[] = {
        {"video/x-raw,format=YUY2,width=1920,height=1080,framerate={60/1,30/1}", "YUY2 1920x1080 60/1 30/1"},
        {"image/jpeg,width=3840,height=2160,framerate=[1/1,30/1]", "JPEG 3840x2160 1/1..30/1"},
        // A driver that scales.
        {"video/x-raw,format=NV12,width=[16,1280,16],height=[16,960],framerate=25/1",
         "NV12 1280x720 25/1, NV12 720x576 25/1, NV12 720x480 25/1, NV12 640x480 25/1, NV12 640x360 25/1"},
        // GStreamer 1.26 merges modes that differ in one field.
        {"video/x-raw,format={YUY2,NV12},width=640,height=480,framerate=30/1",
         "YUY2 640x480 30/1, NV12 640x480 30/1"},
        {"video/x-raw,format=YUY2,width=800,height={480,600},framerate=30/1",
         "YUY2 800x480 30/1, YUY2 800x600 30/1"},
        {"video/x-raw,format=ARGB,width=640,height=480,framerate=30/1", ""},
        {"video/x-h264,width=640,height=480", ""},
        {"video/x-h264,width=640,height=480,framerate=30/1", "H.264 640x480 30/1"},
    };
    for (const auto& [text, expected] : cases) {
        GstCaps* const caps = gst_caps_from_string(text);
        QvxList<QvxVideoDeviceCapability> capabilities;
        readCapabilities(caps, capabilities);
        gst_caps_unref(caps);
        std::string found;
        for (const QvxVideoDeviceCapability& capability : capabilities) {
            found += (found.empty() ? "" : ", ") + toString(capability.mFormat) + " " +
                     toString(capability.mResolution);
            for (const QvxVideoDeviceFrameRate& rate : capability.mFrameRates)
                found +=
                    " " + toString(rate.mMin) + (rate.mMin == rate.mMax ? "" : ".." + toString(rate.mMax));
        }
        EXPECT_EQ(found, expected) << text;
    }
}

TEST_F(Devices, CameraAndItsMicrophoneBelongTogether)
{
    const std::string id = plug(
        "port=3,product=4d24,endpoint=0,serial=A-1,formats=YUY2:1920x1080@60/30+MJPG:1280x720@60000:1001");
    sound.plugMicrophone("cam", "Cam Mic", cameras.microphone("3"));
    ASSERT_TRUE(eventually([] { return microphone("Cam Mic").mType != DEVICE_TYPE_UNKNOWN; }));

    QvxVideoSourceDevice camera;
    ASSERT_EQ(QvxDeviceManager::getVideoSourceDevice(id.c_str(), camera), SUCCESS);
    ASSERT_EQ(camera.mCapabilities.size(), 2u);
    const bool rawFirst = camera.mCapabilities.at(0).mFormat == VIDEO_FORMAT_YUY2; // up to GStreamer
    const QvxVideoDeviceCapability raw = camera.mCapabilities.at(rawFirst ? 0 : 1),
                                   coded = camera.mCapabilities.at(rawFirst ? 1 : 0);
    EXPECT_EQ(raw.mFormat, VIDEO_FORMAT_YUY2);
    EXPECT_EQ(raw.mResolution, QvxResolution(1920, 1080));
    ASSERT_EQ(raw.mFrameRates.size(), 2u);
    EXPECT_EQ(raw.mFrameRates.at(1).mMax, QvxFrameRate(30, 1));
    EXPECT_EQ(coded.mFormat, VIDEO_FORMAT_JPEG);
    EXPECT_EQ(coded.mFrameRates.at(0).mMin, QvxFrameRate(60000, 1001));

    const QvxAudioSourceDevice heard = microphone("Cam Mic");
    EXPECT_STREQ(heard.mContainerId.getString(), camera.mContainerId.getString());
    EXPECT_EQ(heard.mTransport, TRANSPORT_TYPE_USB);
    ASSERT_EQ(heard.mCapabilities.size(), 1u);
    EXPECT_EQ(heard.mCapabilities.at(0).mSampleRate, 48000);
    EXPECT_EQ(heard.mCapabilities.at(0).mChannels.at(0), 2);
    std::string element;
    EXPECT_EQ(findElementDevice(heard, element), SUCCESS);
    EXPECT_EQ(element, "cam");
    // A speaker's monitor source is not a microphone.
    EXPECT_EQ(microphone("Monitor of Test Speaker").mType, DEVICE_TYPE_UNKNOWN);

    QvxUSBDeviceInfo usb;
    ASSERT_EQ(QvxDeviceManager::getUSBDeviceInfo(id.c_str(), DEVICE_TYPE_VIDEO_SOURCE, usb), SUCCESS);
    EXPECT_EQ(usb.productId, 0x4d24);
    EXPECT_STREQ(usb.serialNumber.getString(), "A-1");
    EXPECT_STREQ(usb.version.getString(), "0.1.0.5");
    EXPECT_EQ(usb.speed, 4);
    QvxPCIDeviceInfo pci;
    ASSERT_EQ(QvxDeviceManager::getPCIDeviceInfo(id.c_str(), DEVICE_TYPE_VIDEO_SOURCE, pci), SUCCESS);
    EXPECT_EQ(std::vector({pci.vendorId, pci.currentLinkSpeed, pci.currentLinkWidth, pci.maxLinkSpeed}),
              std::vector({0x3a9f, 3, 4, 4}));

    const QvxAudioSourceDevice other = microphone("Test Microphone");
    EXPECT_EQ(QvxDeviceManager::getUSBDeviceInfo(other.mId.getString(), DEVICE_TYPE_AUDIO_SOURCE, usb),
              INVALID_PARAMETER);
    EXPECT_EQ(QvxDeviceManager::getVideoSourceDevice("?", camera), DEVICE_NOT_FOUND);
    EXPECT_EQ(QvxDeviceManager::getVideoSourceDevice(nullptr, camera), INVALID_PARAMETER);
    sound.unplug("cam");
}

// Two without a serial number, two that share one, all of the same product.
TEST_F(Devices, KeepTheirIdsInAnyOrder)
{
    const auto equal = [](int port, const char* serial) {
        return "port=" + std::to_string(port) + ",product=4d24,endpoint=0,serial=" + serial;
    };
    const std::string first = plug(equal(2, "")), second = plug(equal(3, "")), third = plug(equal(4, "0001")),
                      fourth = plug(equal(5, "0001"));
    EXPECT_EQ((std::set{first, second, third, fourth}.size()), 4u);
    for (const char* port : {"2", "3", "4", "5"}) cameras.unplug(port);
    ASSERT_TRUE(eventually([] { return cameraList().size() == 0; }));
    EXPECT_EQ(plug(equal(5, "0001")), fourth);
    EXPECT_EQ(plug(equal(3, "")), second);
    EXPECT_EQ(plug(equal(2, "")), first);
    EXPECT_EQ(plug(equal(4, "0001")), third);

    // The later one can still be opened when the owner of the serial number leaves, which gets its id back.
    cameras.unplug("4");
    ASSERT_TRUE(eventually([] { return cameraList().size() == 3; }));
    QvxVideoSourceDevice remaining;
    ASSERT_EQ(QvxDeviceManager::getVideoSourceDevice(fourth.c_str(), remaining), SUCCESS);
    std::string node;
    EXPECT_EQ(findCaptureFilter(remaining.mPath.getString(), node), SUCCESS);
    EXPECT_EQ(node, "/dev/" + cameras.state("5").node);
    EXPECT_EQ(plug(equal(4, "0001")), third);

    // The later one moves to another port, and the owner to the one that has become free.
    cameras.unplug("5");
    ASSERT_TRUE(eventually([] { return cameraList().size() == 3; }));
    EXPECT_NE(plug(equal(6, "0001")), third);
    cameras.unplug("4");
    ASSERT_TRUE(eventually([] { return cameraList().size() == 3; }));
    EXPECT_EQ(plug(equal(5, "0001")), third);
}

// The other one, on the lower port, would take the serial number if the next program only looked at both.
TEST_F(Devices, KeepTheirIdsAfterARestart)
{
    const std::string owner = plug("port=3,serial=0002"), other = plug("port=2,serial=0002");
    ASSERT_TRUE(vc::settings::flushAll());
    const std::string listed =
        vc::harness::outputOf({vc::paths::program() / "qvx-devices"}, {.cameras = true});
    EXPECT_THAT(listed, AllOf(testing::HasSubstr(owner + " "), testing::HasSubstr(other + " ")));
}

TEST_F(Devices, AudioOfAPciCaptureCardHasThePciTransport)
{
    const vc::products::Product& card =
        *std::ranges::find(vc::products::all(), 22, &vc::products::Product::model);
    const auto plugCard = [&](const std::string& name, const std::string& address, int device) {
        const std::string path = "/devices/pci0000:00/" + address;
        const std::string folder = std::getenv("UMOCKDEV_DIR") + ("/sys" + path);
        std::filesystem::create_directories(folder);
        std::ofstream(folder + "/vendor") << std::hex << card.vendor;
        std::ofstream(folder + "/device") << std::hex << device;
        std::ofstream(folder + "/subsystem_device") << std::hex << (card.pciSubsystem >> 16);
        std::ofstream(folder + "/subsystem_vendor") << std::hex << (card.pciSubsystem & 0xffff);
        sound.plugMicrophone(name, name, "sysfs.path=" + path);
        EXPECT_TRUE(eventually([&] { return microphone(name).mType != DEVICE_TYPE_UNKNOWN; }));
        const QvxAudioSourceDevice found = microphone(name);
        sound.unplug(name);
        return found;
    };
    const QvxAudioSourceDevice hdmi = plugCard("hdmi", "0000:03:00.0", card.ids[0]);
    EXPECT_EQ(hdmi.mTransport, TRANSPORT_TYPE_PCI);
    EXPECT_EQ(SupportedDeviceTable::getModelId(hdmi), card.model);
    EXPECT_EQ(plugCard("onboard", "0000:00:1f.3", 0x1234).mTransport, TRANSPORT_TYPE_UNKNOWN);
}

TEST_F(Devices, ReportHotplugInOrder)
{
    EXPECT_EQ(QvxDeviceManager::registerHotplugCallback(nullptr, nullptr), FAILED);
    Events events, ended;
    const std::string first = plug("port=2,serial=A");
    ASSERT_TRUE(ended.reach(1));
    ended.end();
    const std::string second = plug("port=3,serial=B");
    cameras.unplug("2");
    sound.plugMicrophone("late", "Late Mic");
    ASSERT_TRUE(events.reach(5));
    const std::string late = microphone("Late Mic").mId.getString();
    // The feed of the harness' microphone is a loudspeaker.
    EXPECT_THAT(events.all(), ElementsAre("+1 " + first, "+1 " + second, "-1 " + first,
                                          testing::StartsWith("+3 "), "+2 " + late));
    EXPECT_THAT(ended.all(), ElementsAre("+1 " + first));
    sound.unplug("late");
    ASSERT_TRUE(events.reach(7));
    EXPECT_EQ(events.all()[5], "-2 " + late);
}

// A callback that runs while it is deregistered has ended afterwards.
TEST_F(Devices, HotplugSurvivesACameraThatLeavesWhileItIsOpened)
{
    cameras.plug("port=3,loose=1");
    ASSERT_TRUE(eventually([&] { return cameras.command("list").empty(); }));
    const std::string node = cameras.plug("port=4,serial=NEXT");
    EXPECT_TRUE(eventually([&] { return !idAt(node).empty() && cameraList().size() == 1; }));
}

TEST_F(Devices, NoCallbackAfterItsEnd)
{
    struct Slow {
        std::atomic<bool> begun{false}, ended{false};
    } slow;
    const int registration = QvxDeviceManager::registerHotplugCallback(
        [](QvxDeviceType, QvxDeviceEvent, const char*, void* user) {
            auto& self = *static_cast<Slow*>(user);
            self.begun = true;
            std::this_thread::sleep_for(200ms);
            self.ended = true;
        },
        &slow);
    cameras.plug("port=2");
    ASSERT_TRUE(eventually([&] { return slow.begun.load(); }));
    QvxDeviceManager::deregisterHotplugCallback(registration);
    EXPECT_TRUE(slow.ended);
}

TEST_F(Devices, WaitForAModelThatReenumerates)
{
    Events events;
    cameras.plug("port=2,product=7a1e,endpoint=0,serial=gone");
    std::this_thread::sleep_for(200ms);
    cameras.unplug("2");
    const auto start = Clock::now();
    cameras.plug("port=2,product=7a1e,endpoint=0,serial=stays");
    ASSERT_TRUE(events.reach("+" + reenumerating("stays")));
    EXPECT_GE(Clock::now() - start, 800ms);
    // A busy machine may have needed longer than that to unplug the first one.
    const std::string gone = reenumerating("gone");
    EXPECT_THAT(events.all(),
                testing::AnyOf(ElementsAre("+" + reenumerating("stays")),
                               ElementsAre("+" + gone, "-" + gone, "+" + reenumerating("stays"))));
}

// A change of permissions enumerates all cameras again, also the one that is still waited for.
TEST_F(Devices, EnumerateAgainWhileAModelReenumerates)
{
    const std::string other = plug("port=3");
    const auto node = nodeOf("3");
    Events events;
    const auto start = Clock::now();
    cameras.plug("port=2,product=7a1e,endpoint=0,serial=A");
    std::filesystem::permissions(node, std::filesystem::perms::none);
    ASSERT_TRUE(events.reach("-1 " + other));
    ASSERT_TRUE(events.reach("+" + reenumerating("A")));
    EXPECT_GE(Clock::now() - start, 800ms);
    std::filesystem::permissions(node, std::filesystem::perms::owner_all);
    ASSERT_TRUE(events.reach("+1 " + other));
    cameras.unplug("2");
    EXPECT_TRUE(events.reach("-" + reenumerating("A")));
    EXPECT_EQ(cameraList().size(), 1u);
}

TEST_F(Devices, SomeModelsSayThemselvesWhetherTheyAreFree)
{
    const struct {
        const char *model, *busy;
        bool available;
    } cases[] = {{"25", "18 010000", false},
                 {"11", "10 0e4000000000000000000000000000", false},
                 {"16", "10 104000000000000000", true}}; // not conclusive, so the driver decides
    int port = 2;
    for (const auto& [model, busy, expected] : cases) {
        const std::string at = std::to_string(++port), id = plug("endpoint=0,port=" + at + ",model=" + model);
        bool available = false;
        EXPECT_EQ(QvxDeviceManager::isDeviceAvailable(id.c_str(), DEVICE_TYPE_VIDEO_SOURCE, available),
                  SUCCESS);
        EXPECT_TRUE(available) << model;
        cameras.command("control " + at + " " + busy);
        EXPECT_EQ(QvxDeviceManager::isDeviceAvailable(id.c_str(), DEVICE_TYPE_VIDEO_SOURCE, available),
                  SUCCESS);
        EXPECT_EQ(available, expected) << model;
    }
}

TEST_F(Devices, BusyCamerasAreReportedWithoutBlockingLists)
{
    const std::string id = plug("port=2");
    const auto available = [&id] {
        bool result = false;
        EXPECT_EQ(QvxDeviceManager::isDeviceAvailable(id.c_str(), DEVICE_TYPE_VIDEO_SOURCE, result), SUCCESS);
        return result;
    };
    EXPECT_TRUE(available());
    {
        const vc::harness::Process other(
            {"gst-launch-1.0", "-q", "v4l2src", "device=/dev/" + cameras.state("2").node, "!", "fakesink"},
            {.cameras = true});
        ASSERT_TRUE(eventually([&] { return cameras.state("2").streaming; }));
        EXPECT_FALSE(available());
    }
    EXPECT_TRUE(eventually(available));

    // The camera hangs in the middle of a probe: stop with-camera, our parent, which serves all of them.
    kill(getppid(), SIGSTOP);
    auto probe = std::async(std::launch::async, available);
    for (int i = 0; i < 20; ++i) {
        EXPECT_EQ(cameraList().size(), 1u);
        std::this_thread::sleep_for(10ms);
    }
    EXPECT_EQ(probe.wait_for(0s), std::future_status::timeout);
    kill(getppid(), SIGCONT);
    EXPECT_TRUE(probe.get());
}

// As when another user takes the seat at the screen.
TEST_F(Devices, FollowAccessPermissions)
{
    const std::string id = plug("port=2"), other = plug("port=3,serial=B");
    const auto node = nodeOf("2");
    Events events;
    std::filesystem::permissions(node, std::filesystem::perms::none);
    ASSERT_TRUE(events.reach(1));
    std::filesystem::permissions(node, std::filesystem::perms::owner_all);
    ASSERT_TRUE(events.reach(2));
    EXPECT_THAT(events.all(), ElementsAre("-1 " + id, "+1 " + id));
    EXPECT_EQ(cameraList().size(), 2u);
}

TEST_F(Devices, TheDefaultOutputIsTheCurrentOne)
{
    const auto defaults = [] {
        QvxList<QvxAudioSinkDevice> devices;
        QvxDeviceManager::getAudioSinkDeviceList(devices);
        std::vector<std::string> names;
        for (const QvxAudioSinkDevice& device : devices)
            if (device.mIsDefault) names.push_back(device.mPath.getString());
        return names;
    };
    int channels = 0;
    std::uint64_t mask = 0;
    EXPECT_THAT(defaults(), ElementsAre("speaker"));
    EXPECT_TRUE(Source::SourceHelper::getDefaultRenderChannels(channels, mask));
    EXPECT_EQ(channels, 2);
    EXPECT_EQ(mask, 0x3u);

    vc::harness::outputOf({"pactl", "load-module", "module-null-sink", "sink_name=cinema",
                           "channel_map=front-left,front-right,rear-left,rear-right,front-center,lfe",
                           "channels=6"});
    vc::harness::outputOf({"pactl", "set-default-sink", "cinema"});
    EXPECT_TRUE(eventually([&] { return defaults() == std::vector<std::string>{"cinema"}; }));
    EXPECT_TRUE(Source::SourceHelper::getDefaultRenderChannels(channels, mask));
    EXPECT_EQ(channels, 6);
    EXPECT_EQ(mask, 0x3fu);
    sound.unplug("cinema");
    EXPECT_TRUE(eventually([&] { return defaults() == std::vector<std::string>{"speaker"}; }));
}
