#include "platform/products/table.h"
#include <iterator>

namespace vc::products {
namespace {

using enum Capability;

constexpr std::uint8_t hex(char c)
{
    return static_cast<std::uint8_t>(c <= '9' ? c - '0' : c - 'A' + 10);
}

// The first three groups of a GUID are little-endian numbers.
consteval Guid guid(std::string_view text)
{
    constexpr int places[] = {6, 4, 2, 0, 11, 9, 16, 14, 19, 21, 24, 26, 28, 30, 32, 34};
    Guid result{};
    for (std::size_t i = 0; i < result.size(); ++i)
        result[i] = static_cast<std::uint8_t>(hex(text[places[i]]) << 4 | hex(text[places[i] + 1]));
    return result;
}

constexpr Guid unitA = guid("63610682-5070-49AB-B8CC-B3855E8D221D");
constexpr Guid unitB = guid("C835261B-FF1C-4C9A-B2F7-93C91FCFBE77");
constexpr Guid unitC = guid("366966CB-266E-47A0-8451-96ECF60330D6");
constexpr Guid unitD = guid("C66D125B-0480-0844-8C26-B8363A84DE63");
constexpr Guid unitE = guid("7CA138CF-71F2-4EC5-8D4C-F087741CABAE");
constexpr Guid unitF = guid("23E49ED0-1178-4F31-AE52-D2FB8A8D3B48");
constexpr Guid unitG = guid("55BE8E1C-2FDB-4F7A-BD8D-B9B1108D20C3");

// What families of products share.
constexpr Capabilities versions{hasMainVersion, hasSubVersion, hasVersionDetail, hasAPVersion};
constexpr Capabilities hdrState{supportsDeviceState, supportsBitDepth, supportsDynamicRange,
                                supportsAudioSampleRate};
constexpr Capabilities inputState = hdrState + Capabilities{supportsColorFormat, supportsSignalFlag};
constexpr Capabilities edid{supportsEDIDDetailedTimings, supportsEDIDExport, supportsEDIDImport};
constexpr Capabilities hdmiVolume{supportsHDMIVolume, supportsHDMIVolumeMute};
constexpr Capabilities otherVolumes{supportsLineInVolume,    supportsMicVolume,
                                    supportsHeadphoneVolume, supportsLineInVolumeMute,
                                    supportsMicVolumeMute,   supportsHeadphoneVolumeMute};

// Recorders and cards of the first generation, driven through an extension unit.
constexpr Capabilities recorder =
    versions + Capabilities{supportsDeviceState,         supportsColorFormat, supportsSignalFlag,
                            supportsAudioSampleRate,     supportsBusyState,   supportsRTCDateTime,
                            supportsH264EncodingQuality, supportsHDCPMode};
constexpr Capabilities ledRecorder = recorder + Capabilities{supportsLED, supportsColorRange};
constexpr Capabilities soundRecorder =
    ledRecorder + Capabilities{supportsIndicators,     supportsMJPEGEncodingQuality, hasVolumeData,
                               supportsHDMIVolume,     supportsLineInVolume,         supportsMicVolume,
                               supportsHeadphoneVolume};
constexpr Capabilities hdrCard =
    versions + inputState + edid + Capabilities{supportsBusyState, reportsFree,      supportsLED,
                                                supportsHDCPMode,  supportsHDRToSDR, supportsColorRange,
                                                supportsInputMode};

// Cards that the vendor's library drives.
constexpr Capabilities vendorCard =
    inputState + edid + Capabilities{supportsHDCPMode,         hasMainVersion,     hasAPVersion,
                                     supportsEDIDSplitterMode, supportsDebugState, supportsHDMIVersion,
                                     supportsUsbDescription,   usesVendorSDK};
constexpr Capabilities vendorHdrCard =
    vendorCard + hdmiVolume + Capabilities{supportsHDRToSDR, hasSubVersion};
constexpr Capabilities vendorVrrCard =
    vendorHdrCard +
    Capabilities{supportsInputMode, supportsAudioFormat, supportsVRRFollowMode, supportsForceSpeed};
constexpr Capabilities vendorLightCard =
    vendorVrrCard + Capabilities{hasVersionDetail, supportsLEDPattern, extendedEdidTableModes};
constexpr Capabilities vendor4K144Card =
    vendorLightCard +
    Capabilities{supports4K144, supportsLEDControlType, supportsDynamicLighting, supportsDolbyOutput};

constexpr Capabilities pciCard =
    hdrState + edid + Capabilities{supportsColorFormat,     supportsLEDPattern, supportsHDCPMode,
                                   supportsHDRToSDR,        hasAPVersion,       supportsDriverVersion,
                                   supportsEDIDSplitterMode};

constexpr Capabilities camera = versions + Capabilities{supportsPreviewState,
                                                        supportsVideoInfo,
                                                        supportsAutoFraming,
                                                        supportsHDRMode,
                                                        supports3DNRMode,
                                                        supportsFaceAutoFocusMode,
                                                        supportsActiveNoiseReductionMode};
constexpr Capabilities framingCamera =
    camera + Capabilities{supportsJX318Status,        supportsHorizontalMirrorMode,
                          supportsVerticalMirrorMode, supportsAWBParameters,
                          supportsAINRLevel,          supportsAutoFramingPosition,
                          supportsFactoryReset};

// One box with four devices; the first two stand for its inputs.
constexpr Capabilities tk690 =
    hdrState + Capabilities{supportsSignalFlag, supportsHDRToSDR,   hasMainVersion,
                            hasAPVersion,       supportsDebugState, supportsDebugConnect};
constexpr Capabilities tk690Input =
    tk690 + Capabilities{supportsHDCPMode,         hasVersionDetail,    supportsEDIDDetailedTimings,
                         supportsEDIDSplitterMode, supportsHDMIVersion, supportsTK690SourceMode};

constexpr Product usb(int model, std::array<std::uint16_t, 3> ids, const Guid* unit = nullptr,
                      VersionPart third = {}, Capabilities capabilities = {}, std::string_view name = {},
                      std::string_view part = {})
{
    return {model, name, part, Transport::Usb, makerUsb, ids, 0, unit, third, capabilities};
}

constexpr Product pci(int model, std::uint32_t subsystem)
{
    return {model, {}, {}, Transport::Pci, makerPci, {0x0054}, subsystem, nullptr, {}, pciCard};
}

// The first id is the one that paths of the device show today.
constexpr Product products[] = {
    usb(10, {0x7A01}, &unitA, {26, 4}, soundRecorder),
    usb(10, {0x7A02}, &unitA, {26, 4}, soundRecorder),
    usb(9, {0x7A03}, &unitA, {26, 4}, soundRecorder),
    usb(7, {0x7A04}, &unitA, {26, 4}, ledRecorder),
    usb(7, {0x7A05}, &unitA, {26, 4}, ledRecorder),
    usb(16, {0x7A06}, &unitB, {26, 2}, hdrCard),
    usb(12, {0x7A07}, &unitB, {26, 2},
        hdrCard + Capabilities{supportsDebugState, supportsDebugLevel, supportsDebugConnect}),
    usb(13, {0x1749, 0x7A08}, nullptr, {},
        vendorVrrCard +
            Capabilities{supportsLED, supportsDolbyOutput, supportsDolbyDevice, supportsSuffixName}),
    usb(28, {0xE6D4, 0x7A09}),
    usb(27, {0x7A0A}),
    {.model = 27, .vendor = 0x2574, .ids = {0x0554}}, // the same camera under its first maker's ids
    usb(31, {0x7A0B}),
    usb(29, {0x7A0C}),
    usb(30, {0x7A0D}),
    usb(HV644, {0x6C2A}, &unitC, {}, {hasAPVersion, supportsHV644NoiseReduction}, "HV644"),
    usb(HV644, {0x6C2B}, &unitC, {}, {hasAPVersion, supportsHV644NoiseReduction}, "HV644"),
    usb(1, {0x7A10}, &unitD, {},
        {supportsDeviceState, supportsBusyState, supportsHDCPMode, hasMainVersion, hasSubVersion,
         hasAPVersion}),
    usb(2, {0x7A11}, &unitD, {},
        {supportsDeviceState, supportsBusyState, hasMainVersion, hasSubVersion, hasAPVersion}),
    usb(3, {0x7A12}, &unitE, {26, 2},
        versions + hdrState +
            Capabilities{supportsSignalFlag, supportsBusyState, supportsLED, supportsHDCPMode,
                         supportsHDRToSDR}),
    usb(4, {0x7A13}, nullptr, {}, vendorCard + Capabilities{supportsLED, supportsLinkMode}),
    usb(33, {0x7A14}, &unitF, {26, 4}, camera + Capabilities{supportsWBStatus}),
    usb(15, {0x7A15}, &unitE, {},
        hdrState + Capabilities{supportsSignalFlag, supportsLED, supportsHDCPMode, supportsHDRToSDR,
                                hasSubVersion, hasAPVersion, supportsLinkMode, supportsInputMode,
                                supportsEDIDSplitterMode}),
    usb(25, {0x6E21, 0xD47A, 0x7A16}, &unitF, {26, 4}, framingCamera + Capabilities{supportsBeamformingMode}),
    usb(26, {0x7A17}, &unitF, {26, 4}, framingCamera),
    usb(TK364G2, {0x4D21, 0x2364, 0x7A18}, nullptr, {5, 2},
        vendor4K144Card + otherVolumes + Capabilities{supportsDolbyDevice}, "TK364G2"),
    usb(TK456, {0x4D24, 0x0456, 0x7A19}, nullptr, {5, 2}, vendor4K144Card, "TK456"),
    usb(TK226, {0x7A1A}, nullptr, {5, 2},
        vendorLightCard + otherVolumes + Capabilities{supportsSuffixName, supportsTK226LED}, "TK226"),
    usb(18, {0x1364, 0x7A1B}, nullptr, {},
        vendorVrrCard + Capabilities{supportsLED, supportsDolbyOutput, supportsDolbyDevice}),
    usb(8, {0x7A1C}, nullptr, {}, vendorHdrCard + Capabilities{supportsLED}),
    usb(21, {0x7A1D}, nullptr, {}, vendorCard + hdmiVolume),
    usb(TK208, {0x1806, 0x2806, 0x7A1E}, &unitG, {25, 6},
        recorder + Capabilities{reportsFree, reportsBusy, supportsLEDPattern, supportsH265EncodingQuality,
                                supportsRecordCodec, supportsRecording, supportsAPControl,
                                supportsHeadphoneVolume, supportsHeadphoneVolumeMute,
                                supportsEDIDDetailedTimings, supportsEDIDSplitterMode, supportsDebugState,
                                supportsDebugLevel, supportsDebugConnect},
        "TK208"),
    pci(TK439, 0x57301C7F),
    pci(TK417D, 0x57001C7F),
    usb(6, {0x7A1F}, nullptr, {}, {supportsHDCPMode, hasAPVersion}),
    usb(5, {0x7A20}, nullptr, {}, {hasAPVersion}),
    usb(TK690, {0x6D10, 0x7A21}, &unitE, {0, 5}, tk690Input, "TK690", "1_1"),
    usb(TK690, {0x6D11, 0x7A22}, &unitE, {0, 5}, tk690Input, "TK690", "1_2"),
    usb(TK690, {0x6D12, 0x7A23}, &unitE, {}, tk690, "TK690", "2_1"),
    usb(TK690, {0x6D13, 0x7A24}, &unitE, {}, tk690, "TK690", "2_2"),
};

constexpr std::pair<int, int> hidProducts[] = {
    {TK226, 0xF226}, {TK364G2, 0xD364}, {TK456, 0xE456}, {TK690, 0xA690}};

constexpr SpecialProduct specialProducts[] = {
    {Special::autoNoiseSuppression, 0x5D21},
    {Special::autoNoiseSuppression, 0x5D11},
    {Special::autoNoiseSuppression, 0xC7E0},
    {Special::autoNoiseSuppression, 0xC7E1},
    {Special::autoNoiseSuppression, 0xC7E2},
    {Special::autoNoiseSuppression, 0xC7E3},
    {Special::voicePresets, 0xB195},
    {Special::diracScenarios, 0xE4C7},
    {Special::hidMicrophone, 0xC195},
    {Special::framesItself, 0x6E21},
    {Special::framesItself, 0xD47A},
    {Special::hasFixedFocusMode, 0xE6D4},
    {Special::resetsWhiteBalance, 0x0554, 0x2574},
};

} // namespace

std::span<const SpecialProduct> specialTable()
{
    return specialProducts;
}

int Product::hidProduct() const
{
    for (const auto& [owner, id] : hidProducts)
        if (owner == model) return id;
    return 0;
}

std::span<const Product> table()
{
    return products;
}

} // namespace vc::products
