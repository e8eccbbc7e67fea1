// The driver of the PCI capture cards, which are controlled through property sets.
#include "platform/vendor/properties.h"
#include "qvxsdk/Device/Controller/Color.h"
#include "qvxsdk/Device/Controller/Drivers.h"
#include "qvxsdk/Device/Controller/StandardEdidDriver.h"

namespace QVXSDK::Device::Controller {
namespace {

using namespace vc::vendor;
using vc::link::toLittleEndian;

constexpr char logTag[] = "TK439or417DDeviceController";

namespace Properties {
constexpr Property signal{SignalPropertySet, 20, 20};
constexpr Property versions{DevicePropertySet, 1041, 528};
constexpr Property audio{DevicePropertySet, 1043, 40};
constexpr Property hdcp{DevicePropertySet, 1044, 8};
constexpr Property colorDepth{DevicePropertySet, 1051, 8};
constexpr Property infoFrame{InfoFramePropertySet, 1, 32};
constexpr Property hdrToSdr{InfoFramePropertySet, 2, 8};
constexpr Property hdrInput{InfoFramePropertySet, 3, 8};
constexpr Property edid{EDIDPropertySet, 0, 136};
constexpr Property hotplug{EDIDPropertySet, 2, 0};
constexpr Property timing{EDIDPropertySet, 3, 24};
constexpr Property timingCount{EDIDPropertySet, 4, 8};
constexpr Property splitter{SplitterPropertySet, 0, 8};
constexpr Property pattern{LEDPropertySet, 0, 8};
constexpr Property colorAndSpeed{LEDPropertySet, 8, 8};
} // namespace Properties

constexpr std::uint8_t edidBlockCommand = 3, edidRestoreCommand = 4;
constexpr std::uint8_t aviInfoFrame = 0x82, hdrInfoFrame = 0x87;

constexpr Codes splitterCodes({{0, 0}, {1, 1}, {2, 5}}, -1);
constexpr Codes depthCodes({{1, 6}, {2, 8}, {3, 10}, {4, 12}, {5, 16}}, 0);
constexpr Codes sampleRateCodes({{1, 32000}, {2, 44100}, {3, 48000}}, 0);
constexpr Codes patternCodes(
    {{11, 0xF0}, {14, 0xF1}, {15, 0xF2}, {19, 0xF3}, {24, 0xF6}, {30, 0xF4}, {31, 0xF5}, {32, 0x0C}}, 11,
    0xF0);
constexpr PatternTraits patternTraits[] = {{14, true, false, true}, {15, true, true, true},
                                           {30, true, true, true},  {19, false, true},
                                           {24, false, true},       {31, false, true}};

int number(View payload, std::size_t at = 0, std::size_t count = 4)
{
    return static_cast<int>(littleEndian(payload, at, count));
}

int colorFormatOf(View avi)
{
    if (!avi[1]) return 0;
    int range = avi[7] >> 2 & 3; // 1 limited, 2 full
    if (const int code = avi[8]; range != 1 && range != 2)
        range = (code >= 2 && code <= 127) || (code >= 193 && code <= 219) ? 1 : 2;
    const bool rgb = avi[5] >> 5 == 0;
    return rgb ? range : range + 2;
}

class TK439or417DDeviceController final : public StandardEdidDriver {
public:
    TK439or417DDeviceController(const Product& product, const std::string& node)
        : mProduct(product), mCard(node)
    {
    }

    QvxResult open()
    {
        if (!mCard.isOpen()) return QVX_FAIL(PORT_OPEN_FAILED, "Failed to get ks property set.");
        const auto texts = read(Properties::versions);
        if (!texts) return QVX_FAIL(DEVICE_QUERY_FAILED, "Failed to get version.");
        const auto textAt = [&](std::size_t at) { // 260 bytes and then their count
            return textUpToZero(View(*texts).subspan(at, std::min(littleEndian(*texts, at + 260, 2), 260u)));
        };
        mVersions[DriverVersion] = textAt(0);
        mVersions[APVersion] = textAt(262);

        const auto light = read(Properties::colorAndSpeed);
        if (!light) return QVX_FAIL(DEVICE_IO_FAILED, "Failed to get led color and speed.");
        mColor = {(*light)[0], (*light)[1], (*light)[2]};
        mSpeed = (*light)[3];
        return SUCCESS;
    }

    QvxResult readVersion(Version which, Versions& versions) override
    {
        if (which != DriverVersion && which != APVersion) return NOT_SUPPORTED;
        versions[which] = mVersions[which];
        return SUCCESS;
    }

    // The video input.

    QvxResult getDeviceState(QvxDeviceStateInfo& output) override
    {
        const auto signal = read(Properties::signal);
        if (!signal) return QVX_FAIL(DEVICE_IO_FAILED, "Failed to get the signal.");
        QvxDeviceStateInfo state = output;
        state.busyState = 0;
        state.signalPresent = number(*signal, 0, 2) == 2;
        state.width = number(*signal, 4, 2);
        state.height = number(*signal, 6, 2);
        state.progressive = number(*signal, 8, 2) == 1;
        const std::uint32_t divisor = littleEndian(*signal, 16, 4);
        state.frameRate = int(littleEndian(*signal, 2, 2) * 100 / (divisor ? divisor : 100));

        // A detail that the card does not give keeps the caller's value.
        const auto detail = [this](Capability capability, const Property& property, Bytes request = {}) {
            return mProduct.can(capability) ? read(property, std::move(request)) : std::nullopt;
        };
        if (const auto depth = detail(Capability::supportsBitDepth, Properties::colorDepth))
            depthCodes.decode(number(*depth), state.colorDepth);
        if (const auto avi = detail(Capability::supportsColorFormat, Properties::infoFrame, {aviInfoFrame}))
            state.colorFormat = colorFormatOf(*avi);
        if (const auto hdr = detail(Capability::supportsDynamicRange, Properties::hdrInput))
            state.dynamicRange = number(*hdr) ? DYNAMIC_RANGE_HDR : DYNAMIC_RANGE_SDR;
        if (const auto audio = detail(Capability::supportsAudioSampleRate, Properties::audio)) {
            state.audioInfo = number(*audio, 28);
            sampleRateCodes.decode(number(*audio, 36) ? 0 : number(*audio, 32), state.audioSampleRate);
        } else if (mCard.isUnplugged()) {
            return DEVICE_IO_FAILED;
        }
        output = state;
        return SUCCESS;
    }

    QvxResult getHDCPMode(bool& on) override
    {
        return get(Properties::hdcp, onWhenOne, on) ? SUCCESS
                                                    : QVX_FAIL(DEVICE_IO_FAILED, "Failed to get hdcp mode.");
    }

    QvxResult setHDCPMode(const bool& on) override
    {
        return write(Properties::hdcp, {on}) ? SUCCESS
                                             : QVX_FAIL(DEVICE_IO_FAILED, "Failed to set hdcp mode.");
    }

    QvxResult getHDRToSDR(bool& on) override
    {
        return get(Properties::hdrToSdr, onWhenOne, on) ? SUCCESS
                                                        : QVX_FAIL(FAILED, "Failed to get hdr to sdr.");
    }

    QvxResult setHDRToSDR(const bool& on) override
    {
        return write(Properties::hdrToSdr, {on}) ? SUCCESS : QVX_FAIL(FAILED, "Failed to set hdr to sdr.");
    }

    QvxResult getHDRMetadata(Graph::HDR::QvxHDRMetadata& metadata) override
    {
        const auto frame = read(Properties::infoFrame, {hdrInfoFrame});
        if (!frame) return QVX_FAIL(FAILED, "Failed to get hdr metadata.");
        Edid::parseHDRMetadata(View(*frame).subspan(1), metadata);
        return SUCCESS;
    }

    // The EDID.

    QvxResult setEDIDDetailedTimings(QvxEDIDTimingList& timings, int width, int height,
                                     QvxEDIDTimingList) override
    {
        std::vector<Edid::DetailedTimingEntry> table;
        Bytes edid(Edid::standardSize);
        if (const QvxResult result = readSupportedTimings(table)) return result;
        if (const QvxResult result = readEdid(edid)) return result;
        if (!table.empty() && !Edid::replaceTimings(edid, {timings.begin(), timings.end()}, table))
            return QVX_FAIL(INVALID_PARAMETER, "EDID count is wrong");
        Edid::setScreenSize(edid, width, height);
        Edid::fixEDIDChecksums(edid);
        const QvxResult result = writeEdid(edid);
        return result ? result : setHotplug();
    }

    QvxResult restoreEDIDDetailedTimings() override
    {
        if (mCard.set(Properties::edid, {edidRestoreCommand})) return SUCCESS;
        return QVX_FAIL(DEVICE_IO_FAILED, "Failed to restore edid detailed timings.");
    }

    QvxResult getEDIDSplitterMode(QvxEDIDSplitterMode& mode) override
    {
        Bytes payload;
        if (!mCard.get(Properties::splitter, payload))
            return QVX_FAIL(DEVICE_IO_FAILED, "Failed to get edid splitter mode.");
        splitterCodes.decode(number(payload), mode);
        return SUCCESS;
    }

    QvxResult setEDIDSplitterMode(const QvxEDIDSplitterMode& mode) override
    {
        const auto code = splitterCodes.encode(mode);
        if (!code) return QVX_FAIL(INVALID_PARAMETER, "Unknown splitter mode.");
        if (!mCard.set(Properties::splitter, {lowByte(*code)}))
            return QVX_FAIL(DEVICE_IO_FAILED, "Failed to set edid splitter mode.");
        return setHotplug();
    }

    // The light.

    QvxResult getSupportedLEDPattern(QvxList<QvxLEDPattern>& patterns) override
    {
        for (const Codes::Pair& pair : patternCodes.pairs())
            if (pair.value != 32 || mProduct.model == vc::products::TK439)
                patterns.pushBack(QvxLEDPattern(pair.value));
        return SUCCESS;
    }

    QvxResult getLEDPattern(QvxLEDPattern& pattern) override
    {
        if (get(Properties::pattern, patternCodes, pattern)) return SUCCESS;
        return QVX_FAIL(DEVICE_IO_FAILED, "Failed to get led pattern.");
    }

    QvxResult setLEDPattern(const QvxLEDPattern& pattern) override
    {
        if (writeLight(Properties::pattern, toLittleEndian(unsigned(*patternCodes.encode(pattern)))))
            return SUCCESS;
        return QVX_FAIL(DEVICE_IO_FAILED, "Failed to set led pattern.");
    }

    QvxResult getLEDPatternCapability(const QvxLEDPattern& pattern, bool& color, bool& speed,
                                      bool& brightness, bool& direction) override
    {
        return describePattern(patternTraits, pattern, color, speed, brightness, direction);
    }

    QvxResult getLEDPatternSpeedRange(int& min, int& max, int& step) override
    {
        return giveRange(min, max, step, 0, 9);
    }
    QvxResult getLEDPatternBrightnessRange(int& min, int& max, int& step) override
    {
        return giveRange(min, max, step, 1, 255);
    }
    QvxResult setLEDPatternDirection(const bool&) override { return SUCCESS; }

    QvxResult setLEDPatternColor(int& red, int& green, int& blue) override
    {
        const Rgb color{lowByte(red), lowByte(green), lowByte(blue)};
        const QvxResult result = setLEDColorSpeed(color, mSpeed);
        if (!result) mColor = color;
        return result;
    }

    QvxResult setLEDPatternSpeed(const int& speed) override
    {
        const int cardSpeed = 9 - std::clamp(speed, 0, 9);
        const QvxResult result = setLEDColorSpeed(mColor, cardSpeed);
        if (!result) mSpeed = cardSpeed;
        return result;
    }

    // The stored colour stays, so that brightness always scales the colour that was set last.
    QvxResult setLEDPatternBrightness(const int& brightness) override
    {
        Hsv color = rgbToHsv(mColor);
        color.value = brightness;
        return setLEDColorSpeed(hsvToRgb(color), mSpeed);
    }

private:
    // These two first ask whether the card has the property.
    std::optional<Bytes> read(const Property& property, Bytes payload = {})
    {
        if (!mCard.supports(property, PropertySets::Readable) || !mCard.get(property, payload)) return {};
        return payload;
    }

    bool write(const Property& property, const Bytes& payload)
    {
        return mCard.supports(property, PropertySets::Writable) && mCard.set(property, payload);
    }

    template <class T>
    bool get(const Property& property, const Codes& codes, T& value)
    {
        const auto payload = read(property);
        if (payload) codes.decode(number(*payload), value);
        return payload.has_value();
    }

    // A light setting is written to its property, and twice over to the next one.
    bool writeLight(const Property& property, const Bytes& value)
    {
        Bytes twice = value;
        twice.insert(twice.end(), value.begin(), value.end());
        return write(property, value) && mCard.set({property.set, property.id + 1, property.size}, twice);
    }

    // They take effect when the pattern is selected again.
    QvxResult setLEDColorSpeed(const Rgb& color, int speed)
    {
        if (!writeLight(Properties::colorAndSpeed,
                        {lowByte(color.red), lowByte(color.green), lowByte(color.blue), lowByte(speed)}))
            return QVX_FAIL(DEVICE_IO_FAILED, "Failed to set led color and speed.");
        QvxLEDPattern pattern{};
        const QvxResult result = getLEDPattern(pattern);
        return result ? result : setLEDPattern(pattern);
    }

    QvxResult readEdid(Buffer edid) override
    {
        for (const std::uint8_t block : {0, 1}) {
            Bytes payload{edidBlockCommand, block};
            if (!mCard.get(Properties::edid, payload))
                return QVX_FAIL(DEVICE_IO_FAILED, "Failed to get edid data.");
            std::copy_n(&payload[2], Edid::blockSize, &edid[block * Edid::blockSize]);
        }
        return SUCCESS;
    }

    QvxResult writeEdid(View edid) override
    {
        if (!Edid::validateEDIDChecksums(edid)) return QVX_FAIL(EDID_CHECKSUM_WRONG, "EDID invalid.");
        for (const std::uint8_t block : {0, 1}) {
            Bytes payload{edidBlockCommand, block};
            std::copy_n(&edid[block * Edid::blockSize], Edid::blockSize, std::back_inserter(payload));
            if (!mCard.set(Properties::edid, payload))
                return QVX_FAIL(DEVICE_IO_FAILED, "Failed to set edid data.");
        }
        return SUCCESS;
    }

    QvxResult setHotplug()
    {
        return mCard.set(Properties::hotplug, {}) ? SUCCESS
                                                  : QVX_FAIL(DEVICE_IO_FAILED, "Failed to hotplug.");
    }

    QvxResult readSupportedTimings(std::vector<Edid::DetailedTimingEntry>& table) override
    {
        constexpr char failure[] = "Failed to get supported edid detailed timings.";
        Bytes count;
        if (!mCard.get(Properties::timingCount, count)) return QVX_FAIL(DEVICE_IO_FAILED, failure);
        for (std::uint8_t index = 0; index < count[0]; ++index) {
            Bytes payload{index};
            if (!mCard.get(Properties::timing, payload)) {
                if (mCard.isUnplugged()) return QVX_FAIL(DEVICE_IO_FAILED, failure);
            } else if (const auto entry = Edid::readEntry(View(payload).subspan(1))) {
                table.push_back(*entry);
            }
        }
        if (mProduct.model == vc::products::TK439)
            std::ranges::copy(Edid::TK439or417DExtraDetailedTimings, std::back_inserter(table));
        return SUCCESS;
    }

    const Product& mProduct;
    PropertySets mCard;
    Versions mVersions; // read at open
    Rgb mColor{};       // as last read or set
    int mSpeed = 0;     // in the card's scale, where 0 is fastest
};

} // namespace

QvxResult openTK439or417DDeviceController(const Product& product, const std::string& node, Driver& driver)
{
    auto controller = std::make_unique<TK439or417DDeviceController>(product, node);
    if (const QvxResult result = controller->open()) return result;
    driver = std::move(controller);
    return SUCCESS;
}

} // namespace QVXSDK::Device::Controller
