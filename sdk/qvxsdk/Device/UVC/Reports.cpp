#include "qvxsdk/Device/UVC/Reports.h"
#include <algorithm>

namespace QVXSDK::Device::UVC {

using namespace Controller;

namespace {

constexpr char logTag[] = "QVXDeviceControllerImpl";

struct InputTiming {
    int width, height, rate; // the rate in hundredths of a hertz
    bool interlaced = false;
};

// By timing code; the first is 2.
constexpr std::size_t firstTimingCode = 2;
// clang-format off
constexpr InputTiming generalTimings[] = {
    {720, 480, 6000}, {720, 480, 6000, true}, {720, 576, 5000}, {720, 576, 5000, true}, // 2
    {1280, 720, 5000}, {1280, 720, 5994}, {1280, 720, 6000}, {1920, 1080, 2500}, // 6
    {1920, 1080, 5000, true}, {1920, 1080, 3000}, {1920, 1080, 5000}, {1920, 1080, 5994, true}, // 10
    {1920, 1080, 6000, true}, {1920, 1080, 5994}, {1920, 1080, 6000}, {640, 480, 6000}, // 14
    {720, 480, 5994}, {720, 480, 5994, true}, {1920, 1080, 2997}, {640, 480, 5994}, // 18
    {1920, 1080, 2398}, {1920, 1080, 2400}, {1280, 720, 2398}, {1280, 720, 2400}, // 22
    {1280, 720, 2500}, {1280, 720, 2997}, {1280, 720, 3000}, {1920, 1035, 5994, true}, // 26
    {1920, 1035, 6000, true}, {800, 600, 6000}, {1024, 768, 6000}, {1280, 1024, 6000}, // 30
    {1600, 1200, 6000}, {1280, 800, 6000}, {1280, 960, 6000}, {1360, 768, 6000}, // 34
    {1366, 768, 6000}, {1440, 900, 6000}, {1600, 900, 6000}, {1680, 1050, 6000}, // 38
    {1152, 864, 6000}, {1400, 1050, 6000}, {2560, 1080, 5994}, {2560, 1080, 6000}, // 42
    {2560, 1440, 5994}, {2560, 1440, 6000}, {3840, 2160, 2400}, {3840, 2160, 2500}, // 46
    {3840, 2160, 2997}, {3840, 2160, 3000}, {3840, 2160, 5000}, {3840, 2160, 5994}, // 50
    {3840, 2160, 6000}, {1920, 1080, 12000}, {1920, 1080, 14400}, {1920, 1080, 24000}, // 54
    {2560, 1080, 3000}, {2560, 1440, 3000}, {2560, 1080, 12000}, {2560, 1080, 14400}, // 58
    {2560, 1440, 12000}, {2560, 1440, 14400}, {1920, 1080, 11988}, {2560, 1440, 11988}, // 62
    {1920, 1200, 5000}, {1920, 1200, 6000}, {1920, 1440, 5000}, {1920, 1440, 6000}, // 66
    {2048, 1536, 6000}, {1440, 240, 6000}, {1440, 480, 6000}, {1440, 960, 6000}, // 70
    {1440, 1152, 5000}, {1024, 720, 6000}, {720, 240, 6000}, {2560, 1440, 5000}, // 74
    {1280, 800, 5994}, {1920, 1080, 10000}, {2560, 1080, 2997}, {2560, 1080, 5000}, // 78
    {2560, 1080, 10000}, {2560, 1440, 10000}, // 82
};
constexpr InputTiming recorderTimings[] = {
    {3840, 2160, 6000}, {3840, 2160, 5994}, {3840, 2160, 5000}, {3840, 2160, 3000}, // 2
    {3840, 2160, 2997}, {3840, 2160, 2500}, {3840, 2160, 2400}, {2560, 1440, 12000}, // 6
    {2560, 1440, 6000}, {2560, 1440, 5994}, {1920, 1080, 24000}, {1920, 1080, 12000}, // 10
    {1920, 1080, 6000}, {1920, 1080, 5994}, {1920, 1080, 5000}, {1920, 1080, 3000}, // 14
    {1920, 1080, 2997}, {1920, 1080, 2500}, {1920, 1080, 2400}, {1280, 800, 6000}, // 18
    {1280, 800, 5994}, {1280, 720, 6000}, {1280, 720, 5994}, {1280, 720, 5000}, // 22
    {720, 576, 5000}, {720, 480, 6000}, {720, 480, 5994}, {640, 480, 6000}, // 26
    {640, 480, 5994}, // 30
};
// clang-format on

// A member of the state that is a coded byte of the control. In the order of the bytes.
struct StateCode {
    int QvxDeviceStateInfo::*member;
    Capability capability;
    std::size_t byte;
    std::uint8_t mask;
    Codes codes;
};

constexpr StateCode stateCodes[] = {
    {&QvxDeviceStateInfo::colorFormat, Capability::supportsColorFormat, 3, 0xFF,
     Codes({{1, 0}, {2, 1}, {5, 2}, {6, 3}, {7, 4}, {8, 5}, {9, 6}, {10, 7}, {11, 8}, {12, 9}, {13, 10}})},
    {&QvxDeviceStateInfo::colorDepth, Capability::supportsBitDepth, 4, 0xFF,
     Codes({{2, 8}, {3, 10}, {4, 12}})},
    {&QvxDeviceStateInfo::dynamicRange, Capability::supportsDynamicRange, 5, 0xFF, Codes({{1, 0}, {2, 1}})},
    {&QvxDeviceStateInfo::signalFlag, Capability::supportsSignalFlag, 6, 0xFF, Codes({{1, 0}, {2, 1}})},
    {&QvxDeviceStateInfo::audioSampleRate, Capability::supportsAudioSampleRate, 7, 0xFF,
     Codes({{2, 0}, {3, 2}, {1, 3}})},
    {&QvxDeviceStateInfo::inputMode, Capability::supportsInputMode, 8, 0x3F,
     Codes({{1, 0}, {2, 1}, {3, 2}, {4, 3}})},
};

constexpr QvxVideoFormat streamFormats[] = {VIDEO_FORMAT_YUY2, VIDEO_FORMAT_JPEG, VIDEO_FORMAT_NV12};
constexpr QvxResolution streamSizes[] = {{0, 0},       {640, 360},   {640, 480},   {800, 600},
                                         {1024, 576},  {1280, 720},  {1920, 1080}, {1600, 896},
                                         {2560, 1440}, {3840, 2160}, {480, 270},   {960, 540}};
constexpr QvxFrameRate streamRates[] = {{0, 1},  {5, 1},  {10, 1}, {15, 1}, {20, 1},
                                        {24, 1}, {30, 1}, {40, 1}, {60, 1}};

template <class T, std::size_t Count>
bool lookUp(const T (&table)[Count], int code, T& value, const char* what)
{
    if (std::size_t(code) >= Count) {
        QVX_LOG_AS("parseVideoInfo", WARNING, "Failed to get video %s. [Value: %d]", what, code);
        return false;
    }
    value = table[code];
    return true;
}

bool isRecorder(const Product& product)
{
    return product.model == vc::products::TK208;
}

bool hasHotButton(const Product& product)
{
    return isRecorder(product) || product.can(Capability::supportsIndicators);
}

void parseSignal(View bytes, const Product& product, QvxDeviceStateInfo& state)
{
    // Where there is a hot button, it has the two top bits.
    const std::size_t index = (bytes[0] & (hasHotButton(product) ? 0x3F : 0x7F)) - firstTimingCode;
    const auto table = isRecorder(product) ? std::span<const InputTiming>(recorderTimings) : generalTimings;
    state.signalPresent = index < table.size();
    if (!state.signalPresent) {
        state.inputMode = 1;
        return;
    }
    state.width = table[index].width;
    state.height = table[index].height;
    state.frameRate = table[index].rate;
    state.progressive = !table[index].interlaced;
    for (const StateCode& row : stateCodes)
        if (product.can(row.capability)) row.codes.decode(bytes[row.byte] & row.mask, state.*row.member);
}

bool hasThreePartVersions(const Product& product)
{
    return product.model == 33 || product.can(Capability::supportsJX318Status);
}

void parseThreePartVersions(View bytes, const Product& product, Versions& versions)
{
    const auto at = [&](std::size_t first) {
        return joinNumbers(bytes.subspan(first, 2)) + "." + std::to_string(littleEndian(bytes, first + 2, 2));
    };
    versions[APVersion] =
        at(product.can(Capability::supportsJX318Status) && littleEndian(bytes, 26, 4) ? 26 : 14);
    versions[MainVersion] = at(18);
    versions[SubVersion] = at(22);
    versions[ThirdVersion] = at(26);
}

} // namespace

std::size_t deviceStateSize(const Product& product)
{
    std::size_t size = 2;
    for (const StateCode& row : stateCodes)
        if (product.can(row.capability)) size = row.byte + 1;
    return isRecorder(product) ? 15 : size;
}

void parseDeviceState(View bytes, const Product& product, QvxDeviceStateInfo& state)
{
    state = {.multichannelAudio = state.multichannelAudio};
    parseSignal(bytes, product, state);
    if (product.can(Capability::supportsBusyState))
        state.busyState = bytes[1] & 0x40 ? BUSY_STATE_BUSY : BUSY_STATE_AVAILABLE;
    if (hasHotButton(product)) {
        state.hotButtonLongPress = bytes[0] & 0x80;
        state.hotButtonShortPress = bytes[0] & 0x40;
        state.indicator1 = bytes[1] & 0x10;
        state.indicator2 = bytes[1] & 0x20;
        state.indicator3 = bytes[1] & 0x04;
        state.indicator4 = bytes[1] & 0x08;
    }
    if (!isRecorder(product)) return;
    state.recording = bytes[8] & 0x80;
    state.indicator5 = bytes[8] & 0x40;
    state.sdCardPresent = bytes[8] & 0x20;
    state.sdCardReady = bytes[8] & 0x10;
    for (const std::uint8_t byte : bytes.subspan(9, 4))
        state.sdCardFreeSpace = state.sdCardFreeSpace << 8 | byte;
    state.recordBitrate = bytes[13];
    state.indicator6 = bytes[14] == 1;
}

QvxResult parseVideoInfo(View bytes, QvxVideoFormat& format, QvxResolution& resolution,
                         QvxFrameRate& frameRate)
{
    if (!bytes[0]) return NO_INPUT_VIDEO;
    const bool known = lookUp(streamFormats, bytes[1] & 7, format, "format") &&
                       lookUp(streamSizes, bytes[2] >> 4, resolution, "resolution") &&
                       lookUp(streamRates, bytes[2] & 15, frameRate, "frame rate");
    return known ? SUCCESS : OPERATION_FAILED;
}

void parseStatus(View bytes, QvxJX318Status& status)
{
    for (std::size_t i = 0; i < std::size(status.pairs); ++i)
        status.pairs[i] = unpackPair(bytes.subspan(3 * i));
    status.statusBit4 = bytes[12] & 0x10;
    status.statusBit5 = bytes[12] >> 5 & 1;
    status.videoInfoPresent = bytes[12] & 0x08;
    if (!status.videoInfoPresent) {
        status.videoFormat = VIDEO_FORMAT_UNKNOWN;
        status.resolution = {};
        status.frameRate = {};
        return;
    }
    lookUp(streamFormats, bytes[12] & 7, status.videoFormat, "format");
    lookUp(streamSizes, bytes[13] >> 4, status.resolution, "resolution");
    lookUp(streamRates, bytes[13] & 15, status.frameRate, "frame rate");
}

QvxJX318Status::Pair unpackPair(View bytes)
{
    return {bytes[0] | (bytes[2] & 0x0F) << 8, bytes[1] | (bytes[2] & 0xF0) << 4};
}

void packPair(int first, int second, Buffer bytes)
{
    bytes[0] = lowByte(first);
    bytes[1] = lowByte(second);
    bytes[2] = lowByte((first >> 8 & 0x0F) | (second >> 4 & 0xF0));
}

Selector versionControl(const Product& product)
{
    return product.model == vc::products::HV644 || hasThreePartVersions(product) ? CameraVersionControl
                                                                                 : VersionControl;
}

std::size_t versionSize(const Product& product)
{
    if (product.model == vc::products::HV644) return 1;
    if (hasThreePartVersions(product)) return 30;
    const auto end = [](vc::products::VersionPart part) { return std::size_t(part.offset + part.length); };
    return std::max({std::size_t{26}, end(product.thirdVersion), end(product.fourthVersion)});
}

void parseVersions(View bytes, const Product& product, Versions& versions)
{
    if (product.model == vc::products::HV644) {
        versions[APVersion] = textUpToZero(bytes);
        return;
    }
    if (hasThreePartVersions(product)) return parseThreePartVersions(bytes, product, versions);

    const auto take = [&](Version which, bool offered, vc::products::VersionPart part,
                          bool hexadecimal = false) {
        if (offered && part.offset > 0 && part.length > 0)
            versions[which] =
                joinNumbers(bytes.subspan(std::size_t(part.offset), std::size_t(part.length)), hexadecimal);
    };
    const bool main = product.can(Capability::hasMainVersion), sub = product.can(Capability::hasSubVersion),
               ap = product.can(Capability::hasAPVersion);
    if (isRecorder(product)) {
        take(APVersion, ap, {14, 4}, true);
        take(MainVersion, main, {18, 4}, true);
        take(SubVersion, sub, {22, 3});
        take(ThirdVersion, true, product.thirdVersion, true);
        return;
    }
    take(MainVersion, main, {14, 4});
    take(SubVersion, sub, {18, 4});
    take(ThirdVersion, product.can(Capability::hasVersionDetail), product.thirdVersion);
    take(FourthVersion, true, product.fourthVersion);
    take(APVersion, ap, {22, 4});
}

} // namespace QVXSDK::Device::UVC
