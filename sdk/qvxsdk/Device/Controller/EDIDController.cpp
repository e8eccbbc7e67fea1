// The driver of an EDID memory on the I2C bus of a device's HDMI receiver. The firmware tunnels each I2C
// transfer through HID reports.
#include "qvxsdk/Device/Controller/Drivers.h"
#include "qvxsdk/Device/Controller/StandardEdidDriver.h"
#include <algorithm>

namespace QVXSDK::Device::Controller {
namespace {

using vc::link::wait;

constexpr char logTag[] = "EDIDController";

// The receiver's registers.
enum Register : std::uint8_t {
    Access = 0x0E,
    Address = 0x11,
    Data = 0x12,
    Commit = 0x15,
    Arbitration = 0x17,
    Hotplug = 0x1F,
    Reload = 0x20,
};

// The tunnel. Every function returns false when a transfer fails.
class I2CTunnel {
public:
    using Header = std::array<std::uint8_t, 6>;

    explicit I2CTunnel(LinkPtr hid) : mHid(std::move(hid)) {}

    bool isUnplugged() const { return mHid->isUnplugged(); }

    // Sends a request and fetches the first `reply.size()` bytes of its reply.
    bool ask(Header header, Buffer reply)
    {
        if (!writePage256Bytes(header)) return false;
        wait(10);
        header[0] = fetchReply;
        if (!writePage256Bytes(header)) return false;
        wait(10);
        Bytes report(512);
        if (mHid->read(vc::link::InputReport, {}, report) < int(dataAt + reply.size())) {
            QVX_LOG(WARNING, "Read page failed");
            return false;
        }
        std::copy_n(&report[dataAt], reply.size(), reply.begin());
        return true;
    }

    bool readI2CData(Register where, std::uint8_t& value)
    {
        return ask({transfer, receiverBus, receiver + 1, where, 0, 1}, {&value, 1});
    }

    bool writeI2CData(Register where, int value)
    {
        return writePage256Bytes({transfer, receiverBus, receiver, where, 0, 1}, Bytes{lowByte(value)});
    }

    bool writeI2CDataLocked(Register where, int value)
    {
        return waitI2CAccess() && (writeI2CData(where, value) || abandon()) && waitI2CAccess() && release();
    }

    bool readBlock(std::uint8_t offset, Buffer block)
    {
        return ask({transfer, memoryBus, memory + 1, offset, 0, 0x80}, block);
    }
    bool writeBlock(std::uint8_t offset, View block)
    {
        return writePage256Bytes({transfer, memoryBus, memory, offset, 0, 0x80}, block);
    }

    // The firmware uses the bus too and has to grant it.
    bool waitI2CAccess()
    {
        constexpr std::uint8_t granted = 0x04;
        const auto deadline = vc::link::clock().now() + std::chrono::seconds(2);
        do {
            std::uint8_t state = 0;
            if (!writeI2CData(Arbitration, 1)) return abandon();
            wait(3);
            if (!readI2CData(Arbitration, state)) return abandon();
            wait(3);
            if (state & granted) return true;
        } while (vc::link::clock().now() < deadline);
        QVX_LOG(WARNING, "The device does not grant its I2C bus");
        return abandon();
    }

    bool release() { return writeI2CData(Arbitration, 0) || abandon(); }

    // Returns the bus after a failure, or the firmware could no longer reach its receiver. Always false.
    bool abandon()
    {
        if (!isUnplugged()) writeI2CData(Arbitration, 0);
        return false;
    }

private:
    static constexpr std::uint8_t transfer = 0xAA, fetchReply = 0xA6;
    static constexpr std::uint8_t receiverBus = 9, receiver = 0x2A, memoryBus = 6, memory = 0xA0; // + 1 reads
    static constexpr std::size_t dataAt = 7;

    bool writePage256Bytes(const Header& header, View data = {})
    {
        Bytes report(dataAt + 256);
        std::ranges::copy(header, &report[1]);
        std::ranges::copy(data, &report[dataAt]);
        if (mHid->write(vc::link::OutputReport, report) >= 0) return true;
        QVX_LOG(WARNING, "Write page failed");
        return false;
    }

    const LinkPtr mHid;
};

class EDIDController final : public StandardEdidDriver {
public:
    EDIDController(LinkPtr hid, bool hasRefreshStep)
        : mTunnel(std::move(hid)), mHasRefreshStep(hasRefreshStep)
    {
    }

    QvxResult setEDIDDetailedTimings(QvxEDIDTimingList& timings, int width, int height,
                                     QvxEDIDTimingList) override
    {
        if (mSupportedTimings.empty())
            if (const QvxResult result = getSupportedDTDs()) return result;
        for (const Edid::Timing& timing : timings)
            if (!Edid::find(mSupportedTimings, timing))
                return QVX_FAIL(INVALID_PARAMETER, "Unspported detailed timing");
        Bytes edid(Edid::standardSize);
        if (const QvxResult result = readEdid(edid)) return result;
        if (!Edid::replaceTimings(edid, {timings.begin(), timings.end()}, mSupportedTimings))
            return QVX_FAIL(INVALID_PARAMETER, "EDID count is wrong");
        Edid::setScreenSize(edid, width, height);
        Edid::fixEDIDChecksums(edid);
        return writeEdid(edid);
    }

    // The receiver reloads its own default EDID.
    QvxResult restoreEDIDDetailedTimings() override
    {
        std::uint8_t count = 0;
        if (const QvxResult result = getSupportedEDIDCount(count)) return result;
        const bool done = mHasRefreshStep ? reloadWithRefresh() : flipReloadBit() && flipReloadBit();
        return done ? SUCCESS : QVX_FAIL(DEVICE_IO_FAILED, "Failed to write I2C data");
    }

private:
    QvxResult getSupportedEDIDCount(std::uint8_t& count)
    {
        return mTunnel.ask({0xC0, 0x20}, {&count, 1})
                   ? SUCCESS
                   : QVX_FAIL(DEVICE_IO_FAILED, "Failed to get EDID count");
    }

    QvxResult readSupportedTimings(std::vector<Edid::DetailedTimingEntry>& table) override
    {
        const QvxResult result = getSupportedDTDs();
        table = mSupportedTimings;
        return result;
    }

    QvxResult getSupportedDTDs()
    {
        mSupportedTimings.clear();
        std::uint8_t count = 0;
        if (const QvxResult result = getSupportedEDIDCount(count)) return result;
        for (std::uint8_t index = 0; index < count; ++index) {
            Bytes descriptor(Edid::descriptorSize);
            if (!mTunnel.ask({0xC0, 0x21, index}, descriptor)) {
                QVX_LOG(WARNING, "Failed to get EDID data. [Index: %d]", index);
                // One unreadable timing is skipped, but a device that is gone must not yield a short list.
                if (mTunnel.isUnplugged()) {
                    mSupportedTimings.clear();
                    return DEVICE_IO_FAILED;
                }
            } else if (const auto entry = Edid::readEntry(descriptor)) {
                mSupportedTimings.push_back(*entry);
            } else {
                QVX_LOG(WARNING, "Failed to parse EDID data. [Index: %d]", index);
            }
        }
        return SUCCESS;
    }

    QvxResult readEdid(Buffer edid) override
    {
        const auto failed = [] {
            return fail(DEVICE_IO_FAILED, logTag, "readEdid", __LINE__, "Failed to get EDID binary");
        };
        std::uint8_t access = 0;
        if (!mTunnel.readI2CData(Access, access)) return failed();
        wait(10);
        if (!mTunnel.writeI2CData(Access, (access & 0x7C) | 0x01)) return failed();
        wait(10);
        const bool done = mTunnel.readBlock(0x00, edid.first(Edid::blockSize)) &&
                          mTunnel.readBlock(0x80, edid.last(Edid::blockSize));
        return done ? SUCCESS : failed();
    }

    QvxResult writeEdid(View edid) override
    {
        edid = edid.first(Edid::standardSize);
        const bool done =
            enableWriting() && writeAndVerify(edid) && mTunnel.writeI2CDataLocked(Hotplug, 0x08) &&
            mTunnel.writeI2CDataLocked(Hotplug, 0x20) && mTunnel.writeI2CDataLocked(Commit, 0x04);
        return done ? SUCCESS : QVX_FAIL(DEVICE_IO_FAILED, "Failed to set EDID binary");
    }

    bool enableWriting()
    {
        std::uint8_t access = 0;
        if (!mTunnel.readI2CData(Access, access)) return false;
        wait(1);
        return mTunnel.writeI2CDataLocked(Access, access | 0x81);
    }

    bool writeAndVerify(View edid)
    {
        for (int attempt = 0; attempt < 5; ++attempt) {
            // A lost block is repeated with the next attempt; giving up would leave half of the old EDID.
            bool matches = mTunnel.writeBlock(0x00, edid.first(Edid::blockSize)) &&
                           mTunnel.writeBlock(0x80, edid.last(Edid::blockSize));
            if (mTunnel.isUnplugged() || !verifyEdidBinary(edid, matches)) return false;
            if (matches) return true;
        }
        QVX_LOG(WARNING, "Failed to write EDID");
        return false;
    }

    // Reads back the first two bytes and the checksum of each block.
    bool verifyEdidBinary(View edid, bool& matches)
    {
        if (!mTunnel.waitI2CAccess()) return false;
        if (!mTunnel.writeI2CData(Access, 0x01)) return mTunnel.abandon();
        wait(1);
        for (const std::uint8_t offset : {0, 1, 127, 128, 129, 255}) {
            std::uint8_t value = 0;
            bool read = mTunnel.writeI2CData(Address, offset);
            if (read) wait(1);
            read = read && mTunnel.readI2CData(Data, value);
            if (!read && mTunnel.isUnplugged()) return false;
            wait(1);
            matches &= value == edid[offset];
        }
        return mTunnel.release();
    }

    bool reloadWithRefresh()
    {
        constexpr int reloadBits = 0x24;
        std::uint8_t value = 0;
        if (!mTunnel.readI2CData(Reload, value) || !mTunnel.writeI2CDataLocked(Reload, value & ~reloadBits))
            return false;
        wait(200);
        if (!mTunnel.writeI2CDataLocked(Reload, value | reloadBits)) return false;
        wait(1000);
        return mTunnel.writeI2CDataLocked(Hotplug, 0x20);
    }

    bool flipReloadBit()
    {
        std::uint8_t value = 0;
        if (!mTunnel.readI2CData(Reload, value)) return false;
        wait(10);
        return mTunnel.writeI2CData(Reload, value ^ 0x20);
    }

    I2CTunnel mTunnel;
    const bool mHasRefreshStep;
    std::vector<Edid::DetailedTimingEntry> mSupportedTimings; // as the device last listed them
};

} // namespace

Driver makeEDIDController(LinkPtr hid, bool hasRefreshStep)
{
    return std::make_unique<EDIDController>(std::move(hid), hasRefreshStep);
}

} // namespace QVXSDK::Device::Controller
