// The HDMI input of a box with the capture chip. Its flash holds several EDID tables, of which one is active;
// the HDMI version and the Dolby setting together select it.
#include "qvxsdk/Device/Controller/Chip/ChipDrivers.h"
#include "qvxsdk/Device/Controller/Edid.h"
#include <algorithm>

namespace QVXSDK::Device::Controller {
namespace {

using enum vc::vendor::Function;
using Edid::timing;
using Timings = std::span<const Edid::Timing>;

constexpr char logTag[] = "RTKDeviceController";
constexpr std::uint8_t setDolbyOffCommand = 8, getDolbyOffCommand = 9;
constexpr int versionWithDisplayId = 3;

// The EDID table of each HDMI version, from the highest version down.
struct Tables {
    Codes withDolby, withoutDolby;
};
constexpr Tables fourVersions{Codes({{3, 0}, {2, 1}, {1, 2}, {0, 3}}),
                              Codes({{3, 4}, {2, 5}, {1, 6}, {0, 3}})};
constexpr Tables twoVersions{Codes({{1, 0}, {0, 1}}), Codes({{1, 2}, {0, 3}})};

constexpr Codes splitterCodes({{0, 4}, {1, 1}, {2, 0}}, -1);

constexpr Edid::Timing offeredBy0[] = {
    timing(1920, 1080, 60), timing(1920, 1080, 120), timing(1920, 1080, 144), timing(2560, 1080, 59),
    timing(2560, 1080, 60), timing(2560, 1440, 60),  timing(3440, 1440, 60)};
constexpr Edid::Timing offeredBy1And2[] = {
    timing(1920, 1080, 120), timing(1920, 1080, 144), timing(1920, 1080, 240), timing(2560, 1080, 144),
    timing(2560, 1440, 60),  timing(2560, 1440, 100), timing(2560, 1440, 120), timing(2560, 1440, 144),
    timing(3440, 1440, 60),  timing(3440, 1440, 100), timing(3840, 2160, 60)};
constexpr Edid::Timing offeredBy3[] = {
    timing(1920, 1080, 120), timing(1920, 1080, 240), timing(2560, 1080, 144),
    timing(2560, 1440, 60),  timing(2560, 1440, 100), timing(3440, 1440, 60),
    timing(3440, 1440, 100), timing(2560, 1440, 120), timing(3840, 2160, 60)};
constexpr Timings offeredTimings[] = {offeredBy0, offeredBy1And2, offeredBy1And2, offeredBy3};
constexpr Edid::Timing offeredDisplayIdTimings[] = {timing(1920, 1080, 144), timing(1920, 1080, 360),
                                                    timing(2560, 1440, 144), timing(2560, 1440, 240),
                                                    timing(3440, 1440, 120), timing(3840, 2160, 144)};

constexpr Edid::Timing defaultsOf0[] = {timing(1920, 1080, 60), timing(2560, 1440, 60),
                                        timing(2560, 1080, 60), timing(1920, 1080, 144)};
constexpr Edid::Timing defaultsOfOthers[] = {timing(3840, 2160, 60), timing(2560, 1440, 60),
                                             timing(1920, 1080, 240), timing(2560, 1440, 120)};
constexpr Edid::Timing defaultDisplayIdTiming[] = {timing(2560, 1440, 144)};

class ChipHdmi final : public QVXDeviceControllerBase {
public:
    ChipHdmi(const Product& product, ChipSession& chip)
        : mProduct(product), mChip(chip),
          mTables(product.can(Capability::extendedEdidTableModes) ? fourVersions : twoVersions)
    {
    }

    // The signal.

    QvxResult getHDCPMode(bool& on) override { return mChip.get(AT_Hdmi_Get_HDCP_Mode, onUnlessZero, on); }
    QvxResult setHDCPMode(const bool& on) override { return mChip.set(AT_SetHDMI_HDCP_OnOff, on); }
    QvxResult getHDRToSDR(bool& on) override { return mChip.get(AT_HDR2SDR_Status, onUnlessZero, on); }
    QvxResult setHDRToSDR(const bool& on) override { return mChip.set(AT_HDR2SDR_OnOff, on); }
    QvxResult setVRRFollowMode(const bool& on) override { return mChip.set(AT_Set_VRR_follow_mode, on); }

    QvxResult getVRRFollowMode(bool& on) override
    {
        const ChipSession::Guard guard(mChip);
        bool cable = false, stable = true;
        if (const QvxResult result = mChip.get(AT_HdmiRX_Get_Cable_Connect, onWhenOne, cable)) return result;
        if (cable)
            if (const QvxResult result = mChip.get(AT_HdmiRX_Get_VideoStable, onWhenOne, stable))
                return result;
        if (stable) return mChip.get(AT_Get_VRR_follow_mode, onWhenOne, on);
        mChip.pace(ChipSession::AfterRead);
        on = false;
        return SUCCESS;
    }

    QvxResult getHDRMetadata(Graph::HDR::QvxHDRMetadata& metadata) override
    {
        Bytes answer(32);
        if (const QvxResult result = mChip.read(AT_System_Get_HDRmetadata_cmd, {}, answer, FAILED))
            return result;
        const auto at = [&](std::size_t index) { return int(littleEndian(answer, 5 + 2 * index, 2)); };
        metadata = {at(0), at(1), at(2), at(3), at(4), at(5), at(6), at(7), at(8), at(9), at(10), at(11)};
        return SUCCESS;
    }

    QvxResult getEDIDSplitterMode(QvxEDIDSplitterMode& mode) override
    {
        return mChip.get(AT_EDID_Get_EDID_mode, splitterCodes, mode, DEVICE_IO_FAILED);
    }

    QvxResult setEDIDSplitterMode(const QvxEDIDSplitterMode& mode) override
    {
        const auto code = splitterCodes.encode(mode);
        return code ? mChip.set(AT_EDID_Set_EDID_mode, *code, DEVICE_IO_FAILED) : INVALID_PARAMETER;
    }

    // The choice of the table.

    QvxResult getSupportedHDMIVersion(QvxList<QvxHDMIVersion>& versions) override
    {
        for (const Codes::Pair& pair : mTables.withDolby.pairs())
            versions.pushBack(QvxHDMIVersion(pair.value));
        return SUCCESS;
    }

    QvxResult getHDMIVersion(QvxHDMIVersion& version) override
    {
        int table = 0;
        if (const QvxResult result = mChip.get(AT_EDID_Flash_Get_Default_table, table)) return result;
        mTables.withDolby.decode(table, version);
        mTables.withoutDolby.decode(table, version);
        return SUCCESS;
    }

    // Models without the Dolby setting refuse its query and use its tables.
    QvxResult setHDMIVersion(QvxHDMIVersion version) override { return selectTable(version, true); }

    QvxResult getDolbyDevice(bool& on) override
    {
        std::uint8_t off = 0;
        if (const QvxResult result = mChip.getRaw(getDolbyOffCommand, off))
            return QVX_FAIL(result, "Failed to get dolby device.");
        on = !off;
        return SUCCESS;
    }

    QvxResult setDolbyDevice(const bool& on) override
    {
        const ChipSession::Guard guard(mChip);
        QvxHDMIVersion version{};
        if (const QvxResult result = getHDMIVersion(version)) return result;
        mChip.pace(ChipSession::AfterRead);
        if (const QvxResult result = mChip.setRaw(setDolbyOffCommand, !on))
            return QVX_FAIL(result, "Failed to set dolby device.");
        if (const QvxResult result = selectTable(version, on)) return result;
        mChip.pace(ChipSession::AfterWrite);
        return SUCCESS;
    }

    // The active table.

    QvxResult getEDIDSize(unsigned long long& size) override
    {
        QvxHDMIVersion version{};
        const QvxResult result = getHDMIVersion(version);
        if (!result) size = version == versionWithDisplayId ? Edid::extendedSize : Edid::standardSize;
        return result;
    }

    QvxResult exportEDID(unsigned char* buffer, unsigned long long size) override
    {
        const ChipSession::Guard guard(mChip);
        Image edid;
        if (const QvxResult result = checkBuffer(buffer, size)) return result;
        if (const QvxResult result = readEDID(size, edid)) return result;
        std::ranges::copy(edid.bytes, buffer);
        return SUCCESS;
    }

    QvxResult importEDID(unsigned char* buffer, unsigned long long size) override
    {
        const ChipSession::Guard guard(mChip);
        if (const QvxResult result = checkBuffer(buffer, size)) return result;
        Image edid{0, Bytes(buffer, buffer + size)};
        if (mChip.get(AT_EDID_Flash_Get_Default_table, edid.table))
            return QVX_FAIL(DEVICE_IO_FAILED, "Failed to set EDID");
        return writeEDID(edid);
    }

    QvxResult getSupportedEDIDDetailedTimings(QvxEDIDTimingList& timings,
                                              QvxEDIDTimingList& displayIdTimings) override
    {
        QvxHDMIVersion version{};
        if (getHDMIVersion(version)) return FAILED;
        timings.clear();
        const bool lacks100Hz = mProduct.model == 4 && version == 1;
        for (const Edid::Timing& one : offeredTimings[version])
            if (!lacks100Hz || one.mFrameRate.mNumerator != 100) timings.pushBack(one);
        if (version == versionWithDisplayId)
            for (const Edid::Timing& one : offeredDisplayIdTimings) displayIdTimings.pushBack(one);
        return SUCCESS;
    }

    QvxResult getEDIDDetailedTimings(QvxEDIDTimingList& timings, int& width, int& height, bool& vrr,
                                     QvxEDIDTimingList& displayIdTimings) override
    {
        Image edid;
        if (const QvxResult result = readEDID(edid)) return result;
        describeEDID(edid.bytes, timings, width, height, vrr);
        for (const Edid::Timing& one : Edid::preferredDisplayIDTimings(edid.bytes))
            displayIdTimings.pushBack(one);
        return SUCCESS;
    }

    QvxResult setEDIDDetailedTimings(QvxEDIDTimingList& timings, int width, int height,
                                     QvxEDIDTimingList displayIdTimings) override
    {
        return writeTimings({timings.begin(), timings.end()}, width, height,
                            {displayIdTimings.begin(), displayIdTimings.end()});
    }

    QvxResult restoreEDIDDetailedTimings() override
    {
        const ChipSession::Guard guard(mChip);
        QvxHDMIVersion version{};
        if (const QvxResult result = getHDMIVersion(version)) return result;
        return writeTimings(version == 0 ? defaultsOf0 : defaultsOfOthers, -1, -1,
                            version == versionWithDisplayId ? Timings(defaultDisplayIdTiming) : Timings());
    }

    // An EDID that forces one timing holds it twice and no other.
    QvxResult getEDIDDetailedTimingForce(QvxEDIDDetailedTiming& forced) override
    {
        Image edid;
        if (const QvxResult result = readEDID(edid)) return result;
        const std::vector<std::size_t> slots = Edid::timingSlots(edid.bytes);
        if (slots.size() != 2) return QVX_FAIL(EDID_CHECKSUM_WRONG, "EDID is wrong");
        forced = *Edid::parseDetailedTiming(View(edid.bytes).subspan(slots[0]));
        return SUCCESS;
    }

    QvxResult setEDIDDetailedTimingForce(QvxEDIDDetailedTiming& forced) override
    {
        if (!Edid::find(Edid::RTKDetailedTimings, forced))
            return QVX_FAIL(INVALID_PARAMETER, "Unspported detailed timing");
        const ChipSession::Guard guard(mChip);
        Image edid;
        if (const QvxResult result = readEDID(edid)) return result;
        if (!Edid::replaceTimings(edid.bytes, std::array{forced, forced}, Edid::RTKDetailedTimings))
            return QVX_FAIL(EDID_CHECKSUM_WRONG, "EDID is wrong");
        Edid::fixEDIDChecksums(edid.bytes);
        return writeEDID(edid);
    }

private:
    // It is written back to the table that it came from.
    struct Image {
        int table = 0;
        Bytes bytes;

        Bytes address() const
        {
            return {lowByte(table), lowByte(int(bytes.size())), lowByte(int(bytes.size() >> 8))};
        }
    };

    // Restarts the device. `dolby` counts when the device does not report its setting.
    QvxResult selectTable(QvxHDMIVersion version, bool dolby)
    {
        const ChipSession::Guard guard(mChip);
        (void)getDolbyDevice(dolby);
        const auto table = (dolby ? mTables.withDolby : mTables.withoutDolby).encode(version);
        if (!table) return INVALID_PARAMETER;
        if (const QvxResult result = mChip.set(AT_EDID_Flash_Set_Default_table, *table)) return result;
        mChip.reboot();
        return SUCCESS;
    }

    QvxResult checkBuffer(const unsigned char* buffer, unsigned long long size)
    {
        if (!buffer) return QVX_FAIL(INVALID_PARAMETER, "Buffer is nullptr");
        unsigned long long expected = 0;
        if (const QvxResult result = getEDIDSize(expected)) return result;
        return size != expected ? QVX_FAIL(INVALID_PARAMETER, "Buffer size is not enough") : SUCCESS;
    }

    QvxResult readEDID(Image& edid)
    {
        const ChipSession::Guard guard(mChip);
        unsigned long long size = 0;
        const QvxResult result = getEDIDSize(size);
        return result ? result : readEDID(size, edid);
    }

    QvxResult readEDID(std::size_t size, Image& edid)
    {
        edid.bytes.resize(size);
        if (mChip.get(AT_EDID_Flash_Get_Default_table, edid.table) ||
            mChip.read(AT_EDID_Flash_Get_table, edid.address(), edid.bytes, FAILED))
            return QVX_FAIL(DEVICE_IO_FAILED, "Failed to get EDID");
        return SUCCESS;
    }

    QvxResult writeEDID(const Image& edid)
    {
        Bytes arguments = edid.address();
        std::ranges::copy(edid.bytes, std::back_inserter(arguments));
        return mChip.write(AT_EDID_Flash_Set_table, arguments, FAILED)
                   ? QVX_FAIL(DEVICE_IO_FAILED, "Failed to set EDID")
                   : SUCCESS;
    }

    // Empty `timings` keep those of the EDID; an empty `displayId` marks none of the third block as
    // preferred.
    QvxResult writeTimings(Timings timings, int width, int height, Timings displayId)
    {
        if (displayId.size() > 1) return INVALID_PARAMETER;
        for (const Edid::Timing& one : timings)
            if (!Edid::find(Edid::RTKDetailedTimings, one))
                return QVX_FAIL(INVALID_PARAMETER, "Unspported detailed timing");
        const auto* preferred =
            displayId.empty() ? nullptr : Edid::find(Edid::RTKDisplayIDTimings, displayId[0]);
        if (!displayId.empty() && !preferred)
            return QVX_FAIL(INVALID_PARAMETER, "Unspported DID timing detailed");

        const ChipSession::Guard guard(mChip);
        Image edid;
        if (const QvxResult result = readEDID(edid)) return result;
        if (!timings.empty() && !Edid::replaceTimings(edid.bytes, timings, Edid::RTKDetailedTimings))
            return QVX_FAIL(INVALID_PARAMETER, "EDID count is wrong");
        Edid::setScreenSize(edid.bytes, width, height);
        if (edid.bytes.size() > Edid::standardSize) {
            if (!Edid::preferDisplayIDTiming(edid.bytes, preferred))
                return QVX_FAIL(INVALID_PARAMETER, "Failed to get type 1 timing detailed offset");
            Edid::fixDisplayIDChecksum(edid.bytes);
        }
        Edid::fixEDIDChecksums(edid.bytes);
        return writeEDID(edid);
    }

    const Product& mProduct;
    ChipSession& mChip;
    const Tables& mTables;
};

} // namespace

Driver makeChipHdmi(const Product& product, ChipSession& chip)
{
    return std::make_unique<ChipHdmi>(product, chip);
}

} // namespace QVXSDK::Device::Controller
