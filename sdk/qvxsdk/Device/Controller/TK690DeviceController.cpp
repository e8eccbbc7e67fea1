// The driver of the TK690's HID interface, which its four USB video devices share. Every exchange is one
// feature report: the report id 0, a command and its arguments.
#include "qvxsdk/Device/Controller/Drivers.h"
#include "qvxsdk/Device/Controller/Edid.h"
#include <algorithm>

namespace QVXSDK::Device::Controller {
namespace {

using Edid::timing;

constexpr char logTag[] = "TK690DeviceController";
constexpr std::size_t reportSize = 65, valueAt = 2, edidDataAt = 5;

enum Command : std::uint8_t {
    FirmwareVersion = 0x02,
    SourceMode = 0x03,
    Hdcp = 0x09,
    DebugState = 0x0A,
    HdmiVersion = 0x10,
    SplitterMode = 0x11,
    ReadEdid = 0x12,
    WriteEdid = 0xA0,
};
constexpr std::uint8_t setFlag = 0x80;

constexpr Codes sourceCodes = Codes::upTo(2, {}, 0), switchCodes = Codes::upTo(1);
constexpr Codes versionCodes({{0, 1}, {1, 0}}, {}, 0), splitterCodes({{0, 2}, {1, 1}, {2, 0}}, -1, 0);

// By HDMI version. The first four are the defaults.
constexpr Edid::Timing timingsOfVersion0[] = {timing(1920, 1080, 60),  timing(2560, 1440, 60),
                                              timing(2560, 1080, 60),  timing(1280, 800, 60),
                                              timing(1920, 1080, 120), timing(3840, 2160, 30)};
constexpr Edid::Timing timingsOfVersion1[] = {
    timing(3840, 2160, 60),  timing(2560, 1440, 60),  timing(1920, 1080, 240), timing(2560, 1440, 120),
    timing(2560, 1440, 144), timing(2560, 1440, 100), timing(2560, 1080, 144), timing(1920, 1080, 144),
    timing(1920, 1080, 120), timing(3840, 2160, 30)};
constexpr std::span<const Edid::Timing> supportedTimings[] = {timingsOfVersion0, timingsOfVersion1};
constexpr std::size_t slotCount = 4;

class TK690DeviceController final : public QVXDeviceControllerBase {
public:
    explicit TK690DeviceController(LinkPtr hid) : mHid(std::move(hid)) {}

    QvxResult getTK690SourceMode(QvxTK690SourceMode& mode) override
    {
        return get(SourceMode, sourceCodes, mode);
    }
    QvxResult setTK690SourceMode(const QvxTK690SourceMode& mode) override
    {
        return set(SourceMode, sourceCodes, mode);
    }
    QvxResult getHDMIVersion(QvxHDMIVersion& version) override
    {
        return get(HdmiVersion, versionCodes, version);
    }
    QvxResult setHDMIVersion(QvxHDMIVersion version) override
    {
        return set(HdmiVersion, versionCodes, version);
    }
    QvxResult getEDIDSplitterMode(QvxEDIDSplitterMode& mode) override
    {
        return get(SplitterMode, splitterCodes, mode);
    }
    QvxResult setEDIDSplitterMode(const QvxEDIDSplitterMode& mode) override
    {
        return set(SplitterMode, splitterCodes, mode);
    }
    QvxResult getHDCPMode(bool& on) override { return get(Hdcp, switchCodes, on); }
    QvxResult setHDCPMode(const bool& on) override { return sendHidCommand({0, Hdcp | setFlag, on, on}); }
    QvxResult setDebugState(const bool& on) override { return set(DebugState, switchCodes, on); }

    QvxResult getTK690SourceEngineMode(QvxTK690SourceMode& mode, bool& engine) override
    {
        const QvxResult result = getTK690SourceMode(mode);
        if (!result) engine = false;
        return result;
    }

    // The version of the box's microcontroller, which is the device's third.
    QvxResult readVersion(Version which, Versions& versions) override
    {
        Bytes report{0, FirmwareVersion};
        const QvxResult result = getHidCommand(report, valueAt + 4);
        if (!result) versions[which] = joinNumbers(View(report).subspan(valueAt, 4));
        return result;
    }

    QvxResult getSupportedEDIDDetailedTimings(QvxEDIDTimingList& timings,
                                              QvxEDIDTimingList& displayIdTimings) override
    {
        QvxHDMIVersion version{};
        if (const QvxResult result = getHDMIVersion(version)) return result;
        timings.clear();
        displayIdTimings.clear();
        for (const Edid::Timing& one : supportedTimings[version]) timings.pushBack(one);
        return SUCCESS;
    }

    // Appends one entry per slot; an empty slot repeats the one before it.
    QvxResult getEDIDDetailedTimings(QvxEDIDTimingList& timings, int& width, int& height, bool& vrr,
                                     QvxEDIDTimingList&) override
    {
        Bytes edid;
        if (const QvxResult result = readEDID(edid)) return result;
        std::optional<Edid::Timing> last;
        for (const std::size_t slot : Edid::fixedSlots(edid)) {
            if (const auto parsed = Edid::parseDetailedTiming(View(edid).subspan(slot))) last = parsed;
            // The box's own 1280x800 runs at 59.91 Hz and is offered as 60.
            if (last == timing(1280, 800, 59)) last = timing(1280, 800, 60);
            if (last) timings.pushBack(*last);
        }
        width = edid[Edid::screenWidth];
        height = edid[Edid::screenHeight];
        vrr = false;
        return SUCCESS;
    }

    QvxResult setEDIDDetailedTimings(QvxEDIDTimingList& timings, int width, int height,
                                     QvxEDIDTimingList) override
    {
        if (timings.size() > slotCount) return QVX_FAIL(INVALID_PARAMETER, "EDID count is wrong");
        return writeTimings({timings.begin(), timings.end()}, width, height);
    }

    QvxResult restoreEDIDDetailedTimings() override
    {
        QvxHDMIVersion version{};
        if (const QvxResult result = getHDMIVersion(version)) return result;
        return writeTimings(supportedTimings[version].first(slotCount), 160, 90);
    }

private:
    QvxResult sendHidCommand(Bytes report)
    {
        report.resize(reportSize);
        if (mHid->write(vc::link::FeatureReport, report) >= 0) return SUCCESS;
        return QVX_FAIL(DEVICE_IO_FAILED, "Failed to send feature report");
    }

    // The answer replaces the request and must have at least `needed` bytes.
    QvxResult getHidCommand(Bytes& report, int needed)
    {
        if (const QvxResult result = sendHidCommand(report)) return result;
        vc::link::wait(250);
        report.resize(reportSize);
        if (mHid->read(vc::link::FeatureReport, {}, report) >= needed) return SUCCESS;
        return QVX_FAIL(DEVICE_IO_FAILED, "Failed to get feature report");
    }

    template <class T>
    QvxResult get(Command command, const Codes& codes, T& value)
    {
        Bytes report{0, command};
        const QvxResult result = getHidCommand(report, valueAt + 1);
        if (!result) codes.decode(report[valueAt], value);
        return result;
    }

    QvxResult set(Command command, const Codes& codes, int value)
    {
        return sendHidCommand({0, lowByte(command | setFlag), lowByte(*codes.encode(value))});
    }

    QvxResult readEDID(Bytes& edid)
    {
        constexpr std::uint8_t chunk = 60;
        for (int offset = 0; offset < int(Edid::standardSize); offset += chunk) {
            const int used = std::min<int>(chunk, int(Edid::standardSize) - offset);
            Bytes report{0, ReadEdid, 0, lowByte(offset), chunk};
            if (const QvxResult result = getHidCommand(report, int(edidDataAt) + used)) return result;
            std::copy_n(&report[edidDataAt], used, std::back_inserter(edid));
        }
        return SUCCESS;
    }

    QvxResult writeEDID(View edid, QvxHDMIVersion version)
    {
        constexpr std::size_t chunk = 59;
        for (std::size_t offset = 0; offset < edid.size(); offset += chunk) {
            if (offset) vc::link::wait(1000);
            const View part = edid.subspan(offset, std::min(chunk, edid.size() - offset));
            Bytes report{0, WriteEdid, lowByte(*versionCodes.encode(version)), lowByte(int(offset)),
                         lowByte(int(part.size()))};
            std::ranges::copy(part, std::back_inserter(report));
            if (const QvxResult result = sendHidCommand(report)) return result;
        }
        return SUCCESS;
    }

    // A slot without a timing, or with one that the table lacks, is emptied.
    QvxResult writeTimings(std::span<const Edid::Timing> timings, int width, int height)
    {
        QvxHDMIVersion version{};
        Bytes edid;
        if (const QvxResult result = getHDMIVersion(version)) return result;
        if (const QvxResult result = readEDID(edid)) return result;
        const std::vector<std::size_t> slots = Edid::fixedSlots(edid);
        if (!Edid::hasHeader(edid) || !Edid::validateEDIDChecksums(edid) || slots.size() < slotCount)
            return QVX_FAIL(EDID_CHECKSUM_WRONG, "EDID invalid.");

        edid[Edid::screenWidth] = lowByte(width);
        edid[Edid::screenHeight] = lowByte(height);
        for (std::size_t k = 0; k < slotCount; ++k) {
            const auto* row =
                k < timings.size() ? Edid::find(Edid::TK690DetailedTimings, timings[k]) : nullptr;
            std::ranges::copy((row ? *row : Edid::DetailedTimingEntry{}).descriptor, &edid[slots[k]]);
        }
        Edid::fixEDIDChecksums(edid);
        return writeEDID(edid, version);
    }

    const LinkPtr mHid;
};

} // namespace

Driver makeTK690DeviceController(LinkPtr hid)
{
    return std::make_unique<TK690DeviceController>(std::move(hid));
}

} // namespace QVXSDK::Device::Controller
