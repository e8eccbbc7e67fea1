// The driver of the USB boxes with the capture chip: their state, versions and USB settings. HDMI, audio and
// lights have drivers of their own.
#include "qvxsdk/Device/Controller/Chip/ChipDrivers.h"

namespace QVXSDK::Device::Controller {
namespace {

using enum vc::vendor::Function;

constexpr char logTag[] = "RTKDeviceController";

// The customer record in the device's flash.
using Record = std::array<std::uint8_t, 32>;
constexpr std::size_t linkModeAt = 3, suffixLengthAt = 16, suffixAt = 17, changeCounterAt = 31;
constexpr std::size_t suffixLimit = 4; // UTF-16 code units

constexpr std::uint8_t lineInPin = 2, headsetPin = 0;
constexpr Codes speedCodes = Codes::upTo(3, {}, 0);
constexpr Codes depthCodes({{1, 4}, {2, 0}, {3, 1}, {4, 2}, {5, 3}});
constexpr Codes dynamicRangeCodes({{DYNAMIC_RANGE_SDR, 0}, {DYNAMIC_RANGE_HDR, 16}}, 0);
constexpr Codes sampleRateCodes({{1, 1}, {2, 4}, {3, 7}}, 0), multichannelCodes({{true, 20}}, false);
constexpr Codes inputModeCodes({{2, 1}, {3, 2}}, 1), signalFlagCodes({{2, 1}, {2, 2}}, 1);
constexpr Codes colorimetryCodes({{5, 1}, {6, 2}, {7, 3}, {8, 4}, {11, 5}, {12, 6}, {13, 7}});

// The chip measures the rate, in hundredths of a hertz.
int nominalRate(int measured)
{
    if (measured >= 2301 && measured <= 2399) return 2398;
    if (measured >= 2901 && measured <= 2998) return 2997;
    if (measured >= 5901 && measured <= 5997) return 5994;
    return (measured + 50) / 100 * 100;
}

void parseColorFormat(View record, int& format)
{
    const int colorimetry = record[27];
    const bool fullRange = record[26] == 2;
    if (colorimetry == 0)
        format = (record[25] ? 3 : 1) + fullRange;
    else if (fullRange && colorimetry <= 2)
        format = 8 + colorimetry;
    else
        colorimetryCodes.decode(colorimetry, format);
}

void parseTiming(View record, const Product& product, QvxDeviceStateInfo& state)
{
    const int lines = int(littleEndian(record, 6, 2));
    state.width = int(littleEndian(record, 8, 2));
    state.progressive = !(record[0] & 1);
    state.height = state.progressive ? lines : 2 * lines;
    state.signalPresent = state.width && lines;
    state.frameRate = nominalRate(int(littleEndian(record, 14, 2)));
    state.audioInfo = 0;

    const auto decode = [&](Capability capability, const Codes& codes, std::size_t at, int& member,
                            int otherwise) {
        if (product.can(capability))
            codes.decode(record[at], member);
        else
            member = otherwise;
    };
    decode(Capability::supportsInputMode, inputModeCodes, 1, state.inputMode, 1);
    decode(Capability::supportsSignalFlag, signalFlagCodes, 29, state.signalFlag, 1);
    decode(Capability::supportsBitDepth, depthCodes, 24, state.colorDepth, 0);
    decode(Capability::supportsDynamicRange, dynamicRangeCodes, 18, state.dynamicRange, 0);
    if (product.can(Capability::supportsDynamicRange) && !state.dynamicRange)
        QVX_LOG_AS("getDeviceState", WARNING, "Only support HDR 10. [Dynamic Range: %d]", record[18]);
    if (product.can(Capability::supportsColorFormat))
        parseColorFormat(record, state.colorFormat);
    else
        state.colorFormat = 0;
}

class RTKDeviceController final : public QVXDeviceControllerBase {
public:
    RTKDeviceController(const Product& product, const std::string& path, LinkPtr lights)
        : mProduct(product), mChip(path), mHdmi(makeChipHdmi(product, mChip)), mAudio(makeChipAudio(mChip)),
          mLights(makeChipLights(product, mChip, std::move(lights)))
    {
    }

    QVXDeviceControllerBase& driverFor(Topic topic) override
    {
        if (topic == Topic::System) return *this;
        return topic == Topic::Hdmi ? *mHdmi : topic == Topic::Audio ? *mAudio : *mLights;
    }

    QvxResult readVersion(Version which, Versions& versions) override
    {
        switch (which) {
        case MainVersion:
            return readText(AT_Get_System_Info, 256, versions[which]);
        case APVersion:
            return readText(AT_Get_Customer_Ver, 128, versions[which]);
        case SubVersion:
            return readControllerVersion(versions[which]);
        case ThirdVersion:
            return mLights->readVersion(which, versions);
        default:
            return NOT_SUPPORTED;
        }
    }

    QvxResult getDeviceState(QvxDeviceStateInfo& output) override
    {
        const ChipSession::Guard guard(mChip);
        QvxDeviceStateInfo state = output;
        if (const QvxResult result = mChip.selectDevice()) return result;
        if (const QvxResult result = readPins(state)) return result;
        for (int i = 0; i < 6; ++i) mChip.pace(ChipSession::AfterRead); // lets the input settle
        if (const QvxResult result = readVideo(state)) return result;
        if (const QvxResult result = readAudio(state)) return result;
        state.busyState = 0;
        output = state;
        return SUCCESS;
    }

    QvxResult getDebugState(bool& on) override { return mChip.get(AT_USB_Get_CDC_OnOff, onWhenOne, on); }
    QvxResult setDebugState(const bool& on) override { return mChip.set(AT_USB_CDC_OnOff, on); }
    QvxResult get4K144(bool& on) override { return mChip.get(AT_Get_USB_decription_Index, onWhenOne, on); }
    QvxResult set4K144(const bool& on) override { return mChip.set(AT_Set_USB_decription_Index, on); }
    QvxResult getForceSpeed(QvxUSBForceSpeed& speed) override
    {
        return mChip.get(AT_USB_Get_Force_Speed, speedCodes, speed);
    }
    QvxResult setForceSpeed(const QvxUSBForceSpeed& speed) override
    {
        return mChip.set(AT_USB_Set_Force_Speed, *speedCodes.encode(speed));
    }

    QvxResult burnUsbDescription(const QvxString& text, const QvxUSBDescription& kind, int value) override
    {
        if (text.isEmpty()) return INVALID_PARAMETER;
        Bytes arguments(text.getString(), text.getString() + text.size() + 1);
        for (const int number : {int(kind), value})
            for (const std::uint8_t byte : vc::link::toLittleEndian(unsigned(number)))
                arguments.push_back(byte);
        return mChip.write(burnUSBDesription, arguments, FAILED);
    }

    QvxResult getLinkMode(QvxLinkMode& mode) override
    {
        Record record{};
        const QvxResult result = readRecord(record);
        if (!result) mode = QvxLinkMode(record[linkModeAt] != 0);
        return result;
    }

    QvxResult setLinkMode(const QvxLinkMode& mode) override
    {
        const ChipSession::Guard guard(mChip);
        Record record{};
        if (const QvxResult result = readRecord(record, ChipSession::NoPause)) return result;
        record[linkModeAt] = mode != 0;
        if (const QvxResult result = writeRecord(record, ChipSession::NoPause)) return result;
        mChip.reboot();
        return SUCCESS;
    }

    QvxResult getSuffixName(QvxU16String& name) override
    {
        Record record{};
        if (const QvxResult result = readRecord(record)) return result;
        std::u16string text(std::min<std::size_t>(record[suffixLengthAt] / 2, suffixLimit), 0);
        for (std::size_t i = 0; i < text.size(); ++i)
            text[i] = char16_t(littleEndian(record, suffixAt + 2 * i, 2));
        name.setString(text.c_str());
        return SUCCESS;
    }

    QvxResult setSuffixName(const QvxU16String& name) override
    {
        if (name.isEmpty() || name.size() > suffixLimit) return INVALID_PARAMETER;
        const ChipSession::Guard guard(mChip);
        Record record{};
        if (const QvxResult result = readRecord(record)) return result;
        record[suffixLengthAt] = lowByte(int(2 * name.size()));
        for (std::size_t i = 0; i < name.size(); ++i) {
            record[suffixAt + 2 * i] = lowByte(name.getString()[i]);
            record[suffixAt + 2 * i + 1] = lowByte(name.getString()[i] >> 8);
        }
        ++record[changeCounterAt];
        return writeRecord(record, ChipSession::AfterWrite);
    }

private:
    QvxResult readRecord(Record& record, ChipSession::Pause pause = ChipSession::AfterRead)
    {
        return mChip.read(AT_Flash_Get_CustomerProprietary, {}, record, DEVICE_IO_FAILED, pause);
    }

    QvxResult writeRecord(const Record& record, ChipSession::Pause pause)
    {
        return mChip.write(AT_Flash_Set_CustomerProprietary, record, DEVICE_IO_FAILED, pause);
    }

    QvxResult readText(Function function, std::size_t size, std::string& text)
    {
        Bytes answer(size);
        const QvxResult result = mChip.read(function, {}, answer, DEVICE_QUERY_FAILED);
        if (!result) text = textUpToZero(answer);
        return result;
    }

    QvxResult readControllerVersion(std::string& text)
    {
        const ChipSession::Guard guard(mChip);
        Bytes numbers;
        for (const std::uint8_t command : {4, 5, 6, 7})
            if (const QvxResult result =
                    mChip.getController(command, numbers.emplace_back(), DEVICE_QUERY_FAILED))
                return result;
        text = joinNumbers(numbers);
        return SUCCESS;
    }

    // Whether something is plugged into the audio jacks.
    QvxResult readPins(QvxDeviceStateInfo& state)
    {
        const auto read = [this](bool present, std::uint8_t pin, bool& active) {
            std::uint8_t level = 0;
            const QvxResult result =
                present ? mChip.read(AT_GPIO_Get_Param, Bytes{1, pin}, {&level, 1}, FAILED) : SUCCESS;
            active = level == 1;
            return result;
        };
        if (const QvxResult result =
                read(mProduct.can(Capability::supportsLineInVolume), lineInPin, state.indicator3))
            return result;
        const bool headset =
            mProduct.can(Capability::supportsHeadphoneVolume) || mProduct.can(Capability::supportsMicVolume);
        const QvxResult result = read(headset, headsetPin, state.indicator4);
        state.indicator5 = state.indicator4;
        return result;
    }

    QvxResult readVideo(QvxDeviceStateInfo& state)
    {
        bool stable = false;
        Bytes record(40);
        if (const QvxResult result = mChip.get(AT_HdmiRX_Get_VideoStable, onWhenOne, stable)) return result;
        if (stable)
            if (const QvxResult result = mChip.read(AT_HdmiRX_GetRawTimingInfo, {}, record, FAILED))
                return result;
        parseTiming(record, mProduct, state);
        return SUCCESS;
    }

    QvxResult readAudio(QvxDeviceStateInfo& state)
    {
        state.audioSampleRate = 0;
        state.multichannelAudio = false;
        if (mProduct.can(Capability::supportsAudioSampleRate))
            if (const QvxResult result =
                    mChip.get(AT_Audio_Get_HdmiRX_AudioSamplingRate, sampleRateCodes, state.audioSampleRate))
                return result;
        if (!mProduct.can(Capability::supportsAudioFormat)) return SUCCESS;
        return mChip.get(AT_Audio_Get_HdmiRX_AudioFormat, multichannelCodes, state.multichannelAudio);
    }

    const Product& mProduct;
    ChipSession mChip;
    const Driver mHdmi, mAudio, mLights;
};

} // namespace

Driver makeRTKDeviceController(const Product& product, const std::string& path, LinkPtr lights)
{
    return std::make_unique<RTKDeviceController>(product, path, std::move(lights));
}

} // namespace QVXSDK::Device::Controller
