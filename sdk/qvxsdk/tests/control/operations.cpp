// The controllers as their callers use them, against the simulated devices.
#include "fixture.h"
#include "platform/products/products.h"
#include "tests/harness/process.h"
#include "tests/harness/virtualclock.h"
#include <fcntl.h>
#include <fstream>
#include <gmock/gmock.h>
#include <linux/videodev2.h>
#include <qvxsdk/Device/Controller/QvxDeviceController.h>
#include <qvxsdk/QvxCore.h>
#include <set>
#include <sys/ioctl.h>
#include <unistd.h>

using testing::HasSubstr;
using vc::harness::VirtualClock;
using vc::products::Capability;

namespace {

// An argument that every model with the operation accepts.
template <class T>
T plausible()
{
    static unsigned char edid[256];
    T value{};
    if constexpr (std::is_same_v<T, unsigned long long>)
        value = sizeof edid;
    else if constexpr (std::is_pointer_v<T>)
        value = edid;
    else if constexpr (std::is_same_v<T, QvxLEDPattern>)
        value = T(11);
    else if constexpr (std::is_scalar_v<T>)
        value = T(1);
    else if constexpr (std::is_same_v<T, QvxString>)
        value.setString("AB");
    else if constexpr (std::is_same_v<T, QvxU16String>)
        value.setString(u"AB");
    else if constexpr (std::is_same_v<T, QvxEDIDDetailedTiming>)
        value = timing(1920, 1080, 60);
    return value;
}

template <class... Arguments>
QvxResult call(Controller& controller, QvxResult (Controller::*operation)(Arguments...))
{
    return [&](std::decay_t<Arguments>... values) {
        return (controller.*operation)(values...);
    }(plausible<std::decay_t<Arguments>>()...);
}

struct Operation {
    const char* name;
    Capability capability;
    QvxResult (*run)(Controller&);
};

const Operation operations[] = {
#define OPERATION(name, parameters, arguments, capability, ...)                                              \
    {#name, Capability::capability, [](Controller& c) { return call(c, &Controller::name); }},
#include "sdk/qvxsdk/Device/Controller/Operations.def"
    OPERATION(getMainVersion, , , hasMainVersion)    //
    OPERATION(getSubVersion, , , hasSubVersion)      //
    OPERATION(getThirdVersion, , , hasVersionDetail) //
    OPERATION(getAPVersion, , , hasAPVersion)        //
    OPERATION(getDriverVersion, , , supportsDriverVersion)};

std::string decode(const std::string& hex)
{
    const vc::harness::Folder folder;
    std::ofstream(folder / "edid") << hex;
    // It exits with an error for any complaint; violationsIn() judges them.
    return vc::harness::outputOf(
        {"sh", "-c", "edid-decode --skip-hex-dump --check $0 || true", folder / "edid"});
}

// The decoder's complaints, without those that no driver can avoid: descriptors are copied from tables
// with their own image size, and the chip's DisplayID block holds nothing but timings.
std::string violationsIn(const std::string& report)
{
    const std::size_t start = report.find("Failures:");
    std::string lines;
    for (const std::string& line : vc::text::split(report.substr(std::min(start, report.size())), "\n")) {
        const auto has = [&](const char* text) { return line.find(text) != line.npos; };
        if (line.starts_with("  ") && !has("image size") && !has("DisplayID: Missing") && !has("Block Map"))
            lines += line + "\n";
    }
    return lines;
}

int readControl(const char* node, std::uint32_t id)
{
    const int fd = open(node, O_RDWR);
    v4l2_control control{id, 0};
    EXPECT_EQ(ioctl(fd, VIDIOC_G_CTRL, &control), 0);
    close(fd);
    return control.value;
}

} // namespace

TEST(Operations, EachWorksOnAModelThatHasItAndIsRefusedByOneThatHasNot)
{
    const VirtualClock clock(false);
    std::set<std::string> worked;
    for (const int model : {11, 24, 25, 17, 8, 16, 10, 22, 4, 14, 32, 33, 15, 12}) {
        const auto product = std::ranges::find(vc::products::all(), model, &vc::products::Product::model);
        Plugged device(std::to_string(model));
        if (product->can(Capability::supportsVideoInfo)) device.run("control 18 010268");
        // An EDID with two timings, as the forced timing needs it.
        if (model == 4) device.run("value edid0 " + device.run("value edid0").substr(0, 256));
        Controller controller(device.path());
        for (const Operation& one : operations) EXPECT_EQ(one.run(controller), DEVICE_NOT_OPENED) << one.name;
        ASSERT_EQ(controller.open(), SUCCESS) << model;
        for (const Operation& one : operations) {
            const std::string edid = device.run("value edid0");
            const QvxResult result = one.run(controller);
            if (model == 4) device.run("value edid0 " + edid);
            if (result == SUCCESS) worked.insert(one.name);
            const bool lacking = model == 22 && std::string_view(one.name).ends_with("TimingForce");
            EXPECT_EQ(result == NOT_SUPPORTED, lacking || !product->can(one.capability))
                << one.name << " on " << model;
            EXPECT_NE(result, DEVICE_IO_FAILED) << one.name << " on " << model;
        }
        EXPECT_EQ(call(controller, &Controller::getFourthVersion), NOT_SUPPORTED);
    }
    Plugged plain("28");
    Controller controller(plain.path());
    ASSERT_EQ(controller.open(), SUCCESS);
    for (const Operation& one : operations) {
        EXPECT_EQ(one.run(controller), NOT_SUPPORTED) << one.name;
        EXPECT_TRUE(worked.contains(one.name)) << one.name;
    }
    EXPECT_EQ(plain.transcript(), "");

    QvxTK382LED led{};
    int n = 0;
    for (const QvxResult result :
         {call(controller, &Controller::getTK382DriverVersion),
          call(controller, &Controller::getTK382FirmwareVersion), call(controller, &Controller::getTK382LED),
          call(controller, &Controller::getTK382LEDCapability),
          call(controller, &Controller::getTK382LEDSpeedRange),
          call(controller, &Controller::getTK382StartUpLED),
          call(controller, &Controller::setTK382StartUpLED), controller.setTK382LED(led),
          controller.setTK382LED(led, n, n, n, n)})
        EXPECT_EQ(result, MODULE_NOT_LOADED);
}

TEST(Operations, OpeningAndClosing)
{
    for (const char* path : {static_cast<const char*>(nullptr), "USB#VID_3A9F&PID_1806#",
                             "usb#vid_1234&pid_5678#", "usb#vid_3a9f pci#"})
        EXPECT_EQ(Controller(path).open(), NOT_SUPPORTED);
    EXPECT_EQ(Controller("usb#vid_3a9f&pid_1806#").open(), PORT_OPEN_FAILED);
    EXPECT_EQ(Controller("pci#ven_1c7f&dev_0054#").open(), INVALID_DEVICE_KEY);

    Plugged device("11");
    Controller controller(device.path());
    QvxString version;
    ASSERT_EQ(controller.open(), SUCCESS);
    EXPECT_EQ(controller.open(), WRONG_STATE);
    EXPECT_EQ(controller.getAPVersion(version), SUCCESS);
    controller.close();
    EXPECT_EQ(controller.getAPVersion(version), DEVICE_NOT_OPENED);
    EXPECT_TRUE(version.isEmpty());
    ASSERT_EQ(controller.open(), SUCCESS);
    EXPECT_EQ(controller.getMainVersion(version), SUCCESS);
    EXPECT_STREQ(version.getString(), "5.6.7.8");
    EXPECT_EQ(device.transcript(), "XU R 12");
}

TEST(Operations, APressSeenByAnotherReaderStillReachesThePollOnce)
{
    Plugged device("11");
    Controller poll(device.path()), other(device.path());
    ASSERT_FALSE(poll.open() || other.open());
    QvxDeviceStateInfo state;
    const auto polled = [&] { return !poll.pollHotButton(state) && state.hotButtonShortPress; };
    device.run("press short");
    ASSERT_EQ(other.getDeviceState(state), SUCCESS);
    EXPECT_TRUE(polled());
    EXPECT_FALSE(polled());

    device.run("press short");
    ASSERT_FALSE(other.getDeviceState(state) || poll.setAPControl(true));
    EXPECT_FALSE(polled()) << "it happened before the application took control";
}

TEST(Operations, WrittenTimingsPassAnIndependentDecoder)
{
    const VirtualClock clock(false);
    const auto four = listOf(
        {timing(3840, 2160, 60), timing(2560, 1440, 60), timing(1920, 1080, 60), timing(3840, 2160, 60)});
    const struct {
        const char *model, *stored;
        QvxEDIDTimingList timings, displayId;
    } cases[] = {{"11", "edid", listOf({timing(3840, 2160, 60)})},
                 {"24", "edid", four},
                 {"16", "edid", four},
                 {"22", "edid", four},
                 {"8", "edid0", four},
                 {"17", "edid0", four, listOf({timing(2560, 1440, 144)})}};
    for (auto [model, stored, timings, displayId] : cases) {
        SCOPED_TRACE(model);
        Plugged device(model);
        Controller controller(device.path());
        ASSERT_EQ(controller.open(), SUCCESS);
        ASSERT_EQ(controller.setEDIDDetailedTimings(timings, 70, 40, displayId), SUCCESS);

        const std::string text = decode(device.run(std::string("value ") + stored));
        EXPECT_THAT(text, HasSubstr("EDID conformity:"));
        EXPECT_EQ(violationsIn(text), "");
        EXPECT_THAT(text, HasSubstr("70 cm x 40 cm"));
        EXPECT_THAT(text, HasSubstr("'Simulated'"));
        int number = 0;
        for (const auto& [size, rate] : timings)
            EXPECT_THAT(text, testing::ContainsRegex("DTD +" + std::to_string(++number) + ": +" +
                                                     std::to_string(size.mWidth) + "x" +
                                                     std::to_string(size.mHeight) + " +(60\\.0|59\\.9)"));
        if (displayId.size()) {
            EXPECT_THAT(text, testing::ContainsRegex("2560x1440 +14[34]\\.[^\n]*preferred"));
        }

        QvxEDIDTimingList read, readDisplayId;
        int width = 0, height = 0;
        bool vrr = true;
        ASSERT_EQ(controller.getEDIDDetailedTimings(read, width, height, vrr, readDisplayId), SUCCESS);
        EXPECT_TRUE(std::ranges::equal(read, timings) && std::ranges::equal(readDisplayId, displayId));
    }
}

TEST(Operations, AnUnpluggedDeviceFailsAtItsNextExchange)
{
    const VirtualClock clock(false);
    for (const char* model : {"11", "24", "16", "22", "17"}) {
        // At every exchange of a long operation, or every seventh of the longest.
        for (int after = 0;; after += after < 24 ? 1 : 7) {
            Plugged device(model);
            Controller controller(device.path());
            ASSERT_EQ(controller.open(), SUCCESS);
            device.run("drop " + std::to_string(after));
            auto timings = listOf({timing(3840, 2160, 60), timing(2560, 1440, 60), timing(1920, 1080, 60),
                                   timing(3840, 2160, 60)});
            const QvxResult result = controller.setEDIDDetailedTimings(timings, -1, -1, {});
            const bool dropped = device.transcript().ends_with("FAILED");
            ASSERT_EQ(result != SUCCESS, dropped) << model << " after " << after;
            if (!dropped) break;
            EXPECT_NE(call(controller, &Controller::getHDCPMode), SUCCESS);
        }
    }
}

TEST(Operations, ALostReportLeavesTheEdidMemoryWholeAndItsBusFree)
{
    const VirtualClock clock(false);
    Plugged device("16");
    Controller controller(device.path());
    ASSERT_EQ(controller.open(), SUCCESS);
    const std::string before = device.run("value edid");
    for (int after = 0;; ++after) {
        SCOPED_TRACE(after);
        device.run("value edid " + before + "; fail " + std::to_string(after));
        std::vector<unsigned char> edid(256, 0x11);
        const QvxResult result = controller.importEDID(edid.data(), edid.size());
        const std::string stored = device.run("value edid");
        EXPECT_TRUE(stored == std::string(512, '1') || (result != SUCCESS && stored == before));
        EXPECT_EQ(device.run("value registers").substr(2 * 0x17, 2), "00") << "the bus is still requested";
        if (device.transcript().find("FAILED") == std::string::npos) break;
    }
}

TEST(Operations, BoxesOfOneKindAreKeptApartAndARestartedOneReturns)
{
    const VirtualClock clock(false);
    Plugged first("17,away=50"), second("17", "4"), boxA("24", "5.1"), boxB("24", "6.1");
    Controller one(first.path()), other(second.path()), box(boxB.path());
    ASSERT_FALSE(one.open() || other.open() || box.open());
    EXPECT_FALSE(one.setHDCPMode(true) || other.setHDCPMode(false) ||
                 other.setLEDPattern(QvxLEDPattern(14)) || box.setHDCPMode(true));
    EXPECT_EQ(first.run("value hdcp") + first.run("value pattern") + boxA.run("value setting9"), "01");
    EXPECT_EQ(second.run("value pattern") + boxB.run("value setting9"), "0102010001");

    EXPECT_EQ(one.set4K144(true), SUCCESS);
    bool on = false;
    EXPECT_TRUE(vc::harness::eventually([&] {
        Controller again(first.path());
        return !again.open() && !again.get4K144(on);
    }));
    EXPECT_TRUE(on);
}

TEST(CameraControls, ReachTheDriverInItsUnits)
{
    Plugged device("25");
    QvxDeviceController camera(device.path());
    int value = 0;
    EXPECT_EQ(camera.getValue(DEVICE_SETTING_ZOOM, value), DEVICE_NOT_OPENED);
    ASSERT_EQ(camera.open(), SUCCESS);
    const struct {
        QvxDeviceSetting setting;
        std::uint32_t id;
        int value, driver, min, max;
    } cases[] = {{DEVICE_SETTING_BRIGHTNESS, V4L2_CID_BRIGHTNESS, 200, 200, 0, 255},
                 {DEVICE_SETTING_EXPOSURE, V4L2_CID_EXPOSURE_ABSOLUTE, -5, 313, -12, -2},
                 {DEVICE_SETTING_EXPOSURE, V4L2_CID_EXPOSURE_ABSOLUTE, -12, 3, -12, -2},
                 {DEVICE_SETTING_PAN, V4L2_CID_PAN_ABSOLUTE, -7, -25200, -10, 10}};
    for (const auto& one : cases) {
        QvxDeviceControlRange range;
        ASSERT_FALSE(camera.setValue(one.setting, one.value) || camera.getValue(one.setting, value) ||
                     camera.getRange(one.setting, range));
        EXPECT_EQ(readControl(device.node(), one.id), one.driver);
        EXPECT_EQ(std::tuple(value, range.min, range.max, range.step),
                  std::tuple(one.value, one.min, one.max, 1));
    }
    EXPECT_EQ(device.transcript(),
              "CONTROL brightness 200 | CONTROL exposure_automatic 1 | CONTROL exposure 313 | "
              "CONTROL exposure 3 | CONTROL pan -25200");

    ControlFlag mode = CONTROL_FLAG_BOTH;
    EXPECT_FALSE(camera.setControlMode(DEVICE_SETTING_EXPOSURE, CONTROL_FLAG_AUTO) ||
                 camera.getControlMode(DEVICE_SETTING_EXPOSURE, mode));
    EXPECT_EQ(mode, CONTROL_FLAG_AUTO);
    EXPECT_EQ(camera.setControlMode(DEVICE_SETTING_BRIGHTNESS, CONTROL_FLAG_AUTO), FAILED);
    EXPECT_EQ(camera.getValue(QvxDeviceSetting(16), value), NOT_SUPPORTED);
}

TEST(CameraControls, NeedAListedDeviceThatIsPresent)
{
    EXPECT_EQ(QvxDeviceController(vc::devices::captureNode("/dev/video0")->path.c_str()).open(),
              NOT_SUPPORTED);

    QvxDeviceController camera(Plugged("7").path());
    EXPECT_EQ(camera.open(), PORT_OPEN_FAILED);
    const Plugged again("7");
    ASSERT_EQ(camera.open(), SUCCESS);
    bool focus = true, contrast = false;
    EXPECT_FALSE(camera.isSupported(DEVICE_SETTING_FOCUS, focus) ||
                 camera.isSupported(DEVICE_SETTING_CONTRAST, contrast));
    EXPECT_TRUE(contrast && !focus);
}

TEST(Operations, AFailureIsLoggedUnlessTheOperationExpectsIt)
{
    const vc::harness::Folder folder;
    ASSERT_EQ(QvxCore::init(Log::LOG_LEVEL_ERROR, Log::LOG_TYPE_REALTIME, (folder / "log").c_str()), SUCCESS);
    {
        Plugged device("25");
        Controller controller(device.path());
        ASSERT_EQ(controller.open(), SUCCESS);
        EXPECT_EQ(call(controller, &Controller::getHDCPMode), NOT_SUPPORTED);
        EXPECT_EQ(call(controller, &Controller::setHDCPMode), NOT_SUPPORTED);
        EXPECT_EQ(call(controller, &Controller::getVideoInfo), NO_INPUT_VIDEO);
    }
    QvxCore::uninit();
    const std::string log = vc::harness::contents(folder / "log");
    EXPECT_THAT(log, HasSubstr("Failed to set hdcp mode."));
    EXPECT_THAT(log, testing::Not(HasSubstr("Failed to get")));
}
