#include "Doldraven/Manager/Audio/Uq195.h"
#include "platform/link/link.h"
#include "platform/products/special.h"
#include "ui/AutoLogger.h"
#include <mutex>

using namespace vc::link;

namespace Uq195 {
namespace {

constexpr auto Kind = vc::products::Special::hidMicrophone;
constexpr std::uint8_t ReadCommand = 0x81, WriteCommand = 0x01, ShieldOn = 2;
constexpr int ReplyDelayMs = 10;
using Report = std::array<std::uint8_t, 17>;

// Sends the report and, after a read command, replaces it by the reply.
bool exchange(const AudioDeviceInfo& device, Report& report)
{
    static std::mutex mutex; // nothing may come between a read command and its reply
    const std::lock_guard lock(mutex);
    // A USB microphone's path is "usb#<product key>#<serial number or port>:<profile>&&<endpoint>".
    const QString unique = device.strPath.section("&&", 0, 0).section('#', 2).section(':', 0, -2);
    const vc::products::UsbId id = usbIdOf(Kind);
    const auto hid =
        openHid({.vendor = int(id.vendor), .product = int(id.product), .unique = unique.toStdString()}).link;
    if (!hid) {
        UI_LOG(Error) << "get UQ195 HID handle fail";
        return false;
    }
    if (hid->write(FeatureReport, report) <= 0) return false;
    if (report[1] != ReadCommand) return true;
    wait(ReplyDelayMs);
    return hid->read(FeatureReport, {}, report) > 3;
}

} // namespace

bool is(const AudioDeviceInfo& device)
{
    return device.nTransportType == QVXSDK::Device::TRANSPORT_TYPE_USB &&
           (vc::products::is(Kind, vc::products::UsbId{device.nVid, device.nPid}) ||
            device.strName.contains("Castelle MIC 195", Qt::CaseInsensitive));
}

std::optional<int> read(const AudioDeviceInfo& device, Control control)
{
    Report report{0, ReadCommand, std::uint8_t(control)};
    return exchange(device, report) ? std::optional<int>(report[3]) : std::nullopt;
}

bool setClippingShield(const AudioDeviceInfo& device, bool on)
{
    Report report{0, WriteCommand, ClippingShield, on ? ShieldOn : std::uint8_t(0)};
    return exchange(device, report);
}

} // namespace Uq195
