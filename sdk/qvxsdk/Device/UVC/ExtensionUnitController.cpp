// The driver of cameras and boxes whose settings are controls of a UVC extension unit.
#include "qvxsdk/Device/Controller/Drivers.h"
#include "qvxsdk/Device/Controller/Edid.h"
#include "qvxsdk/Device/UVC/Fields.h"
#include "qvxsdk/Device/UVC/Reports.h"
#include "qvxsdk/Device/UVC/VolumeBlock.h"
#include <algorithm>
#include <bit>

namespace QVXSDK::Device::Controller {
namespace {

using namespace UVC;

constexpr char logTag[] = "QVXDeviceControllerImpl";

// A request on the item control. The reply has at least `size` bytes; with `setCommand` it is written back.
struct Item {
    std::uint8_t command, item;
    std::size_t size;
    std::uint8_t setCommand = 0;
};
constexpr Item awbParameters{3, 3, 4, 4}, framingWindows{3, 4, 17, 5}, aiNoiseLevel{3, 5, 3, 6},
    whiteBalanceStatus{4, 1, 3}, colorCheckerStatus{4, 2, 3}, colorCheckerStart{5, 0, 2};
constexpr std::size_t pausedWindow = 5, currentWindow = 11;

// The TK208's EDID control.
constexpr std::uint8_t timingRequest = 0x03, readRequest = 0x04;
constexpr std::size_t timingAt = 3, splitterAt = 21, baseBlockAt = 22;

// Presses of the hot button that the poll has not taken yet, in the note of the device's lock.
constexpr std::uint8_t longPress = 1, shortPress = 2;

class ExtensionUnitController final : public QVXDeviceControllerBase {
public:
    ExtensionUnitController(const Product& product, LinkPtr unit, vc::link::Lock& lock,
                            QVXDeviceControllerBase* box)
        : mProduct(product), mUnit(std::move(unit)), mLock(lock), mBox(box)
    {
    }

    QvxResult open()
    {
        if (!mProduct.can(Capability::hasVolumeData)) return SUCCESS;
        Bytes bytes;
        if (const QvxResult result = mUnit.getExtension(VolumeControl, VolumeBlock::minimumSize, bytes))
            return QVX_FAIL(result, "Failed to get volume data");
        mVolumes.emplace(mUnit, mLock, std::move(bytes));
        return SUCCESS;
    }

    // Settings that are one field.

#define GETTER(name, Type, field)                                                                            \
    QvxResult get##name(Type& value) override                                                                \
    {                                                                                                        \
        return get(Fields::field, value);                                                                    \
    }
#define SETTING(name, Type, field)                                                                           \
    GETTER(name, Type, field)                                                                                \
    QvxResult set##name(const Type& value) override                                                          \
    {                                                                                                        \
        return set(Fields::field, value);                                                                    \
    }

    SETTING(3DNRMode, bool, noiseReduction3D)
    SETTING(ActiveNoiseReductionMode, bool, activeNoiseReduction)
    SETTING(AutoFramingMode, bool, framing)
    SETTING(AutoFramingOSDMode, bool, framingDisplay)
    SETTING(AutoFramingStatus, QvxAFStatus, framingRunning)
    SETTING(BeamformingMode, bool, beamforming)
    SETTING(ColorRange, QvxColorRange, colorRange)
    SETTING(DebugConnect, bool, debugConnect)
    SETTING(DebugLevel, QvxDebugLevel, debugLevel)
    SETTING(FaceAutoFocusMode, bool, faceFocus)
    SETTING(H264EncodingQuality, QvxEncodeQuality, h264Quality)
    SETTING(H265EncodingQuality, QvxEncodeQuality, h265Quality)
    SETTING(HDCPMode, bool, hdcp)
    SETTING(HDRMode, bool, hdrMode)
    SETTING(HDRToSDR, bool, hdrToSdr)
    SETTING(HeadphoneVolumeMute, bool, headphoneMute)
    SETTING(HorizontalMirrorMode, bool, horizontalMirror)
    SETTING(HV644NoiseReductionMode, QvxHV644NR, hv644NoiseReduction)
    SETTING(LEDPattern, QvxLEDPattern, ledPattern)
    SETTING(LinkMode, QvxLinkMode, linkMode)
    SETTING(MJPEGEncodingQuality, QvxEncodeQuality, mjpegQuality)
    SETTING(VerticalMirrorMode, bool, verticalMirror)
    GETTER(APControl, bool, apControl)
    GETTER(AutoFramingSensitivity, QvxAFSensitivity, framingSensitivity)
    GETTER(LED, QvxLED, led)
    GETTER(PreviewState, bool, streaming)
    GETTER(RecordCodec, QvxMediaCodec, recordCodec)

    QvxResult startRecording(const bool& start) override
    {
        return set(Fields::recordCommand, start);
    }
    QvxResult factoryReset() override
    {
        return set(Fields::resetRequest, 1);
    }

    QvxResult setLED(const QvxLED& led) override
    {
        return ledCodes.encode(led) ? set(Fields::led, led)
                                    : QVX_FAIL(INVALID_PARAMETER, "Unknown LED value.");
    }

    QvxResult setRecordCodec(const QvxMediaCodec& codec) override
    {
        if (Fields::codecCodes.encode(codec)) return set(Fields::recordCodec, codec);
        return refuseAfterReading(Fields::recordCodec, __func__, "Invalid record codec.");
    }

    QvxResult setAutoFramingSensitivity(const QvxAFSensitivity& sensitivity) override
    {
        if (sensitivity <= AF_SENSITIVITY_LOW || mProduct.can(Capability::supportsJX318Status))
            return set(Fields::framingSensitivity, sensitivity);
        return refuseAfterReading(Fields::framingSensitivity, __func__, "Sensitivity is not supported");
    }

    QvxResult getDebugState(bool& on) override
    {
        return get(mBox ? Fields::boxDebugState : Fields::debugState, on);
    }

    QvxResult setDebugState(const bool& on) override
    {
        if (!mBox) return set(Fields::debugStateSwitch, on);
        if (const QvxResult result = mBox->setDebugState(on))
            return QVX_FAIL(result, "Failed to set mcu debug state.");
        return set(Fields::debugConnect, on);
    }

    QvxResult getEDIDSplitterMode(QvxEDIDSplitterMode& mode) override
    {
        return get(splitterField(), mode);
    }
    QvxResult setEDIDSplitterMode(const QvxEDIDSplitterMode& mode) override
    {
        return set(splitterField(), mode);
    }

    QvxResult getSupportedLEDPattern(QvxList<QvxLEDPattern>& patterns) override
    {
        for (const Codes::Pair& pair : Fields::patternCodes.pairs())
            patterns.pushBack(QvxLEDPattern(pair.value));
        return SUCCESS;
    }

    // State, versions and clock.

    QvxResult getDeviceState(QvxDeviceStateInfo& state) override
    {
        Bytes bytes;
        if (const QvxResult result = mUnit.getExtension(StateControl, deviceStateSize(mProduct), bytes))
            return result;
        parseDeviceState(bytes, mProduct, state);
        if (const int presses = state.hotButtonLongPress * longPress | state.hotButtonShortPress * shortPress)
            mLock.setNote(lowByte(mLock.note() | presses));
        return SUCCESS;
    }

    QvxResult pollHotButton(QvxDeviceStateInfo& state) override
    {
        if (const QvxResult result = getDeviceState(state)) return result;
        const std::uint8_t presses = mLock.note();
        if (presses) mLock.setNote(0);
        state.hotButtonLongPress = presses & longPress;
        state.hotButtonShortPress = presses & shortPress;
        return SUCCESS;
    }

    QvxResult setAPControl(const bool& on) override
    {
        mLock.setNote(0); // a press from before the application took over must not start anything
        return set(Fields::apControl, on);
    }

    QvxResult getVideoInfo(QvxVideoFormat& format, QvxResolution& resolution,
                           QvxFrameRate& frameRate) override
    {
        Bytes bytes;
        if (const QvxResult result = mUnit.getExtension(StreamControl, videoInfoSize, bytes)) return result;
        return parseVideoInfo(bytes, format, resolution, frameRate);
    }

    QvxResult getJX318Status(QvxJX318Status& status) override
    {
        return read(StatusControl, statusSize, [&](View bytes) { parseStatus(bytes, status); });
    }

    QvxResult getHDRMetadata(Graph::HDR::QvxHDRMetadata& metadata) override
    {
        return read(EdidControl, Edid::hdrRecordSize,
                    [&](View bytes) { Edid::parseHDRMetadata(bytes, metadata); });
    }

    QvxResult readVersion(Version which, Versions& versions) override
    {
        const auto parse = [&](View bytes) { parseVersions(bytes, mProduct, versions); };
        if (const QvxResult result = read(versionControl(mProduct), versionSize(mProduct), parse))
            return result;
        if (!mBox || !mProduct.can(Capability::hasVersionDetail)) return SUCCESS;
        // The other versions are valid even if the HID interface does not answer.
        const QvxResult result = mBox->readVersion(ThirdVersion, versions);
        return which == ThirdVersion ? result : SUCCESS;
    }

    QvxResult getRTCDateTime(QvxRTCDateTime& time) override
    {
        return read(SettingsControl, 8, [&](View b) { time = {b[2], b[3], b[4], b[5], b[6], b[7]}; });
    }

    QvxResult setRTCDateTime(const QvxRTCDateTime& time) override
    {
        return mUnit.change(SettingsControl, 8, [&](Bytes& bytes) {
            bytes[0] = 2;
            const int values[] = {time.year, time.month, time.day, time.hour, time.minute, time.second};
            std::ranges::transform(values, &bytes[2], lowByte);
            return true;
        });
    }

    // The item control.

    QvxResult getAWBParameters(int& first, int& second) override
    {
        return query(awbParameters, [&](View reply) {
            first = reply[3];
            second = reply[2];
        });
    }

    QvxResult setAWBParameters(const int& first, const int& second) override
    {
        return changeItem(awbParameters, [&](Buffer reply) {
            reply[3] = lowByte(first);
            reply[2] = lowByte(second);
        });
    }

    QvxResult getWBStatus(QvxWBStatus& status, int& value) override
    {
        return query(whiteBalanceStatus, [&](View reply) {
            status = QvxWBStatus(reply[0] != 0);
            value = int(littleEndian(reply, 1, 2));
        });
    }

    QvxResult getColorCheckerAWBStatus(QvxColorCheckerAWBStatus& status, int& value) override
    {
        return query(colorCheckerStatus, [&](View reply) {
            status = QvxColorCheckerAWBStatus(reply[0] == 1);
            value = reply[0] == 1 ? int(littleEndian(reply, 1, 2)) : 0;
        });
    }

    QvxResult startColorCheckerAWB() override
    {
        return request(colorCheckerStart);
    }

    QvxResult getAutoFramingPosition(QvxRect& window) override
    {
        return getWindow(currentWindow, window);
    }
    QvxResult getAutoFramingLastPausedPosition(QvxRect& window) override
    {
        return getWindow(pausedWindow, window);
    }

    QvxResult setAutoFramingPosition(const QvxRect& window) override
    {
        return changeItem(framingWindows, [&](Buffer reply) {
            packPair(window.x, window.y, reply.subspan(currentWindow));
            packPair(window.width, window.height, reply.subspan(currentWindow + 3));
        });
    }

    QvxResult getAINRLevel(int& level) override
    {
        return query(aiNoiseLevel, [&](View reply) { level = reply[2]; });
    }

    QvxResult setAINRLevel(const int& level) override
    {
        return changeItem(aiNoiseLevel, [&](Buffer reply) { reply[2] = lowByte(level); });
    }

    QvxResult getAINRLevelRange(QvxSettingRange<int>& range) override
    {
        range = {0, 8, 5, 1};
        return SUCCESS;
    }

    // Volumes.

#define VOLUME(name, path, maximum)                                                                          \
    QvxResult get##name(int& volume) override                                                                \
    {                                                                                                        \
        return getVolume(VolumeBlock::path, volume);                                                         \
    }                                                                                                        \
    QvxResult set##name(const int& volume) override                                                          \
    {                                                                                                        \
        return setVolume(VolumeBlock::path, volume);                                                         \
    }                                                                                                        \
    QvxResult get##name##Range(int& min, int& max, int& step) override                                       \
    {                                                                                                        \
        return giveRange(min, max, step, 0, maximum);                                                        \
    }

    VOLUME(HDMIVolume, Hdmi, 20)
    VOLUME(LineInVolume, LineIn, 20)
    VOLUME(MicVolume, Microphone, 4)
    VOLUME(HeadphoneVolume, Headphone, 20)

    // The one timing of the TK208's EDID. Other models with timings have another driver for them.

    QvxResult getSupportedEDIDDetailedTimings(QvxEDIDTimingList& timings, QvxEDIDTimingList&) override
    {
        timings.clear();
        for (const auto& row : Edid::XUDetailedTimings) timings.pushBack(row.timing);
        return SUCCESS;
    }

    QvxResult getEDIDDetailedTimings(QvxEDIDTimingList& timings, int& width, int& height, bool& vrr,
                                     QvxEDIDTimingList&) override
    {
        Bytes bytes;
        if (const QvxResult result = mUnit.getExtension(EdidControl, baseBlockAt + Edid::blockSize, bytes))
            return result;
        bytes[0] |= readRequest;
        bytes[splitterAt] &= 0xF0;
        if (const QvxResult result = mUnit.setXU(EdidControl, bytes)) return result;
        vc::link::wait(5000);
        if (const QvxResult result = mUnit.getXU(EdidControl, bytes)) return result;

        const View block = View(bytes).subspan(baseBlockAt, Edid::blockSize);
        vrr = Edid::hasVRRDataBlock(block);
        timings.clear();
        const auto timing =
            Edid::parseDetailedTiming(block.subspan(*Edid::getDetailedTimingOffset(block, 0)));
        if (!timing) return QVX_FAIL(INVALID_PARAMETER, "Failed to parse detailed timing");
        timings.pushBack(*timing);
        width = block[Edid::screenWidth];
        height = block[Edid::screenHeight];
        return SUCCESS;
    }

    QvxResult setEDIDDetailedTimings(QvxEDIDTimingList& timings, int width, int height,
                                     QvxEDIDTimingList) override
    {
        const auto* row = timings.size() ? Edid::find(Edid::XUDetailedTimings, timings.at(0)) : nullptr;
        return writeTiming(width, height, row ? View(row->descriptor) : View());
    }

    QvxResult restoreEDIDDetailedTimings() override
    {
        return writeTiming(0xFF, 0xFF, Bytes(Edid::descriptorSize));
    }

private:
    template <class Parse>
    QvxResult read(Selector selector, std::size_t needed, Parse parse) const
    {
        Bytes bytes;
        const QvxResult result = mUnit.getExtension(selector, needed, bytes);
        if (!result) parse(bytes);
        return result;
    }

    template <class T>
    QvxResult get(const Field& field, T& value) const
    {
        return read(field.control, field.byte + 1, [&](View bytes) {
            const int code = (bytes[field.byte] & field.mask) >> std::countr_zero(field.mask);
            if (field.codes)
                field.codes->decode(code, value);
            else
                value = static_cast<T>(code);
        });
    }

    // A value without a code leaves the field as it is.
    QvxResult set(const Field& field, int value) const
    {
        const std::optional<int> code = field.codes ? field.codes->encode(value) : value;
        const std::size_t needed = std::max(field.byte, field.request ? field.request->byte : 0) + 1;
        return mUnit.change(field.control, needed, [&](Bytes& bytes) {
            const std::uint8_t old = bytes[field.byte];
            if (code)
                bytes[field.byte] =
                    lowByte((old & ~field.mask) | (*code << std::countr_zero(field.mask) & field.mask));
            if (const auto& request = field.request)
                bytes[request->byte] = request->code | (request->combine ? bytes[request->byte] : 0);
            return !field.onlyIfChanged || bytes[field.byte] != old;
        });
    }

    // A device that does not answer is reported in preference to a wrong value.
    QvxResult refuseAfterReading(const Field& field, const char* operation, const char* reason) const
    {
        int ignored = 0;
        const QvxResult result = get(field, ignored);
        return result ? result : fail(INVALID_PARAMETER, logTag, operation, __LINE__, reason);
    }

    const Field& splitterField() const
    {
        return mProduct.model == vc::products::TK208 ? Fields::recorderSplitterMode : Fields::splitterMode;
    }

    QvxResult request(const Item& item) const
    {
        Bytes bytes;
        if (const QvxResult result = mUnit.getXUSize(ItemControl, item.size, bytes)) return result;
        bytes[0] = item.command;
        bytes[1] = item.item;
        return mUnit.setXU(ItemControl, bytes);
    }

    template <class Parse>
    QvxResult query(const Item& item, Parse parse) const
    {
        const QvxResult result = request(item);
        return result ? result : read(ItemControl, item.size, parse);
    }

    template <class Edit>
    QvxResult changeItem(const Item& item, Edit edit) const
    {
        if (const QvxResult result = request(item)) return result;
        return mUnit.change(ItemControl, item.size, [&](Bytes& reply) {
            reply[0] = item.setCommand;
            edit(reply);
            return true;
        });
    }

    QvxResult getWindow(std::size_t at, QvxRect& window) const
    {
        return query(framingWindows, [&](View reply) {
            const auto corner = unpackPair(reply.subspan(at)), size = unpackPair(reply.subspan(at + 3));
            window = {corner.first, corner.second, size.first, size.second};
        });
    }

    // Without a volume block a device has only a headphone volume.
    QvxResult getVolume(VolumeBlock::Path path, int& volume)
    {
        if (!mVolumes)
            return path == VolumeBlock::Headphone ? get(Fields::headphoneVolume, volume) : NOT_SUPPORTED;
        volume = mVolumes->get(path);
        return SUCCESS;
    }

    QvxResult setVolume(VolumeBlock::Path path, int volume)
    {
        if (!mVolumes)
            return path == VolumeBlock::Headphone ? set(Fields::headphoneVolume, volume) : NOT_SUPPORTED;
        mVolumes->set(path, volume);
        return SUCCESS;
    }

    QvxResult writeTiming(int width, int height, View descriptor) const
    {
        return mUnit.change(EdidControl, timingAt + Edid::descriptorSize, [&](Bytes& bytes) {
            bytes[0] |= timingRequest;
            if (width >= 0) bytes[1] = lowByte(width);
            if (height >= 0) bytes[2] = lowByte(height);
            std::ranges::copy(descriptor, &bytes[timingAt]);
            return true;
        });
    }

    const Product& mProduct;
    const XUControl mUnit;
    vc::link::Lock& mLock;
    QVXDeviceControllerBase* const mBox;
    std::optional<VolumeBlock> mVolumes;
};

} // namespace

QvxResult openExtensionUnitController(const Product& product, LinkPtr unit, vc::link::Lock& lock,
                                      QVXDeviceControllerBase* box, Driver& driver)
{
    auto controller = std::make_unique<ExtensionUnitController>(product, std::move(unit), lock, box);
    if (const QvxResult result = controller->open()) return result;
    driver = std::move(controller);
    return SUCCESS;
}

} // namespace QVXSDK::Device::Controller
