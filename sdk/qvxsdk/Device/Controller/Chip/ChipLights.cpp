// The lights of a box with the capture chip: a status LED behind the chip, and on some models a strip of LEDs
// with a HID interface of its own. The strip cannot be read, so its settings are kept here and sent together.
#include "qvxsdk/Device/Controller/Chip/ChipDrivers.h"

namespace QVXSDK::Device::Controller {
namespace {

constexpr char logTag[] = "RTKDeviceController";

constexpr std::uint8_t ledCommand = 26, controlTypeCommand = 27; // of the microcontroller
constexpr std::uint8_t rawSetLed = 4, rawGetLed = 5;

constexpr std::uint8_t reportId = 0x75, queryReport = 0x10, patternReport = 0x20, colorReport = 0x30;
constexpr std::uint8_t versionQuery = 0x00, dynamicLightingQuery = 0x04;
constexpr int ledCount = 20;

constexpr Codes controlTypeCodes = Codes::upTo(2, -1);
constexpr Codes tk226Codes({{1, 1}, {2, 2}, {3, 3}, {4, 4}, {5, 5}, {12, 12}, {18, 18}}, -1);

// In the order of the strip's pattern index.
constexpr PatternTraits patterns[] = {
    {11, false, false, false, false}, {14, true, false, false, false}, {15, true, true, true, false},
    {16, true, true, false, false},   {17, false, true, true, false},  {18, false, true, true, true},
    {19, false, true, true, false},   {20, true, true, true, true},    {21, false, true, true, true},
    {22, true, true, true, true},     {23, false, true, true, true},   {24, false, true, true, false},
    {25, false, true, true, false},   {26, false, true, true, false},  {27, true, true, true, false},
    {28, true, true, false, false},   {29, false, true, true, false},
};

class ChipLights final : public QVXDeviceControllerBase {
public:
    ChipLights(const Product& product, ChipSession& chip, LinkPtr hid)
        : mProduct(product), mChip(chip), mHid(std::move(hid))
    {
    }

    // The status LED.

    QvxResult getLED(QvxLED& led) override { return readLED(ledCodes, led); }
    QvxResult getTK226LED(QvxTK226LED& led) override { return readLED(tk226Codes, led); }

    QvxResult setLED(const QvxLED& led) override
    {
        if (!ledCodes.encode(led)) return QVX_FAIL(INVALID_PARAMETER, "Unknown LED value.");
        const QvxResult result = usesRawChannel() ? mChip.setRaw(rawSetLed, led)
                                                  : mChip.setController(ledCommand, led, DEVICE_IO_FAILED);
        return result ? QVX_FAIL(result, "Failed to set LED.") : SUCCESS;
    }

    QvxResult getLEDControlType(QvxLEDControlType& type) override
    {
        std::uint8_t code = 0;
        const QvxResult result = mChip.getController(controlTypeCommand, code, FAILED);
        if (!result) controlTypeCodes.decode(code, type);
        return result;
    }

    QvxResult setLEDControlType(const QvxLEDControlType& type) override
    {
        return controlTypeCodes.encode(type) ? mChip.setController(controlTypeCommand, type, FAILED)
                                             : INVALID_PARAMETER;
    }

    // The strip.

    QvxResult readVersion(Version which, Versions& versions) override
    {
        const auto [offset, length] = mProduct.thirdVersion;
        Bytes answer;
        const QvxResult result = query(versionQuery, offset + length, answer);
        if (!result)
            versions[which] = joinNumbers(View(answer).subspan(std::size_t(offset), std::size_t(length)));
        return result;
    }

    QvxResult getDynamicLighting(bool& on) override
    {
        Bytes answer;
        const QvxResult result = query(dynamicLightingQuery, 3, answer);
        if (!result) on = answer[2] == 2;
        return result;
    }

    QvxResult getSupportedLEDPattern(QvxList<QvxLEDPattern>& list) override
    {
        for (const PatternTraits& row : patterns) list.pushBack(QvxLEDPattern(row.pattern));
        return SUCCESS;
    }

    QvxResult getLEDPatternCapability(const QvxLEDPattern& pattern, bool& color, bool& speed,
                                      bool& brightness, bool& direction) override
    {
        return describePattern(patterns, pattern, color, speed, brightness, direction);
    }

    QvxResult getLEDPatternSpeedRange(int& min, int& max, int& step) override
    {
        return giveRange(min, max, step, -2, 2);
    }
    QvxResult getLEDPatternBrightnessRange(int& min, int& max, int& step) override
    {
        return giveRange(min, max, step, 0, 8);
    }

    QvxResult getLEDPattern(QvxLEDPattern& pattern) override
    {
        pattern = QvxLEDPattern(mIndex ? patterns[*mIndex].pattern : -1);
        return SUCCESS;
    }

    QvxResult setLEDPattern(const QvxLEDPattern& pattern) override
    {
        const auto* found = std::ranges::find(patterns, int(pattern), &PatternTraits::pattern);
        if (found == std::end(patterns)) return NOT_SUPPORTED;
        mIndex = lowByte(int(found - patterns));
        return sendLEDPattern();
    }

    QvxResult setLEDPatternSpeed(const int& speed) override { return change(mSpeed, speed); }
    QvxResult setLEDPatternBrightness(const int& brightness) override
    {
        return change(mBrightness, brightness);
    }
    QvxResult setLEDPatternDirection(const bool& direction) override { return change(mDirection, direction); }

    QvxResult setLEDPatternColor(int& red, int& green, int& blue) override
    {
        Bytes report{reportId, colorReport};
        for (int led = 0; led < ledCount; ++led)
            for (const int component : {red, green, blue}) report.push_back(lowByte(component));
        const QvxResult result = send(vc::link::OutputReport, report);
        return result ? result : sendLEDPattern();
    }

private:
    bool usesRawChannel() const { return mProduct.model == 4 || mProduct.model == 8; }

    template <class T>
    QvxResult readLED(const Codes& codes, T& led)
    {
        std::uint8_t code = 0;
        const QvxResult result = usesRawChannel() ? mChip.getRaw(rawGetLed, code)
                                                  : mChip.getController(ledCommand, code, DEVICE_IO_FAILED);
        if (result) return QVX_FAIL(result, "Failed to get LED.");
        codes.decode(code, led);
        return SUCCESS;
    }

    // The device's lock keeps these reports apart from the chip's exchanges.
    QvxResult send(vc::link::HidReport kind, Bytes report)
    {
        if (!mHid) return QVX_FAIL(HID_NOT_OPENED, "HID device is not opened.");
        const bool feature = kind == vc::link::FeatureReport;
        if (feature) report.resize(32);
        if (mHid->write(kind, report) >= 0) return SUCCESS;
        return QVX_FAIL(DEVICE_IO_FAILED, feature ? "Failed to send feature" : "Failed to send report");
    }

    QvxResult query(std::uint8_t code, int needed, Bytes& answer)
    {
        if (const QvxResult result = send(vc::link::FeatureReport, {reportId, queryReport, code}))
            return result;
        answer.assign(65, 0);
        answer[0] = reportId;
        if (mHid->read(vc::link::InputReport, {}, answer) >= needed) return SUCCESS;
        return QVX_FAIL(DEVICE_IO_FAILED, "Failed to get report");
    }

    QvxResult change(std::uint8_t& setting, int value)
    {
        setting = lowByte(value);
        return sendLEDPattern();
    }

    QvxResult sendLEDPattern()
    {
        return send(vc::link::FeatureReport, {reportId, patternReport, 0, mIndex.value_or(0),
                                              lowByte(2 - mSpeed), !mDirection, lowByte(8 - mBrightness), 1});
    }

    const Product& mProduct;
    ChipSession& mChip;
    const LinkPtr mHid;                 // null without a strip
    std::optional<std::uint8_t> mIndex; // of the pattern that was set last
    std::uint8_t mSpeed = 0, mBrightness = 8, mDirection = 0;
};

} // namespace

Driver makeChipLights(const Product& product, ChipSession& chip, LinkPtr hid)
{
    return std::make_unique<ChipLights>(product, chip, std::move(hid));
}

} // namespace QVXSDK::Device::Controller
