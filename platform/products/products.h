// The table of the maker's capture devices, cameras and microphones. Code that treats one specially queries
// it by capability or model and never contains a USB or PCI id.
//
//   const Product* product = vc::products::ofPath(devicePath);
//   if (product && product->can(Capability::supports4K144)) …
//   if (product && product->model == vc::products::TK690) …
//
// A new product is a row in table.cpp.
#pragma once
#include "platform/api.h"
#include <array>
#include <cstdint>
#include <initializer_list>
#include <span>
#include <string>
#include <string_view>

namespace vc::products {

// What a device can be asked to do, or how it is driven.
enum class Capability : std::uint8_t {
    // The reported state and the groups of values that it contains.
    supportsDeviceState,
    supportsColorFormat,
    supportsBitDepth,
    supportsDynamicRange,
    supportsSignalFlag,
    supportsAudioSampleRate,
    supportsBusyState,
    reportsFree, // when it says that no program uses it, that is right
    reportsBusy, // the same for the opposite
    supportsIndicators,
    supportsAudioFormat,
    supportsInputMode,
    supportsDriverVersion,
    // Versions.
    hasMainVersion,
    hasSubVersion,
    hasVersionDetail,
    hasAPVersion,
    // Clock, lights, recording on the device.
    supportsRTCDateTime,
    supportsLED,
    supportsLEDControlType,
    supportsDynamicLighting,
    supportsLEDPattern,
    supportsTK226LED,
    supportsH264EncodingQuality,
    supportsH265EncodingQuality,
    supportsMJPEGEncodingQuality,
    supportsRecordCodec,
    supportsRecording,
    supportsAPControl,
    // The video input.
    supportsHDCPMode,
    supportsHDRToSDR,
    supportsColorRange,
    supportsHDMIVersion,
    supports4K144,
    supportsVRRFollowMode,
    supportsTK690SourceMode,
    supportsEDIDDetailedTimings,
    supportsEDIDSplitterMode,
    supportsEDIDExport,
    supportsEDIDImport,
    extendedEdidTableModes,
    // Sound.
    hasVolumeData, // the volumes are a block in the extension unit
    supportsHDMIVolume,
    supportsLineInVolume,
    supportsMicVolume,
    supportsHeadphoneVolume,
    supportsHDMIVolumeMute,
    supportsLineInVolumeMute,
    supportsMicVolumeMute,
    supportsHeadphoneVolumeMute,
    supportsDolbyOutput,
    supportsDolbyDevice,
    supportsBeamformingMode,
    supportsHV644NoiseReduction,
    // Cameras.
    supportsJX318Status,
    supportsPreviewState,
    supportsVideoInfo,
    supportsAutoFraming,
    supportsAutoFramingPosition,
    supportsHDRMode,
    supports3DNRMode,
    supportsAINRLevel,
    supportsFaceAutoFocusMode,
    supportsActiveNoiseReductionMode,
    supportsHorizontalMirrorMode,
    supportsVerticalMirrorMode,
    supportsAWBParameters,
    supportsWBStatus,
    supportsFactoryReset,
    // The link and the maker's own tools.
    supportsLinkMode,
    supportsForceSpeed,
    supportsSuffixName,
    supportsUsbDescription,
    supportsDebugState,
    supportsDebugLevel,
    supportsDebugConnect,
    usesVendorSDK,
};

class Capabilities {
public:
    constexpr Capabilities() = default;
    constexpr Capabilities(std::initializer_list<Capability> all)
    {
        for (const Capability one : all) words_[index(one) / 64] |= bit(one);
    }
    constexpr bool has(Capability one) const { return words_[index(one) / 64] & bit(one); }
    friend constexpr Capabilities operator+(Capabilities a, const Capabilities& b)
    {
        a.words_[0] |= b.words_[0];
        a.words_[1] |= b.words_[1];
        return a;
    }

private:
    static constexpr unsigned index(Capability one) { return static_cast<unsigned>(one); }
    static constexpr std::uint64_t bit(Capability one) { return std::uint64_t{1} << index(one) % 64; }
    std::array<std::uint64_t, 2> words_{};
};

enum class Transport { Usb = 1, Pci = 4 };

// Models with a name; the others have only a number.
enum Model {
    TK208 = 11,
    TK226 = 14,
    TK364G2 = 17,
    TK417D = 20, // a PCI card with two inputs
    TK439 = 22,  // a PCI card
    TK456 = 23,
    TK690 = 24,
    HV644 = 32,
};

// Identifies a UVC extension unit, in the byte order of the USB descriptor.
using Guid = std::array<std::uint8_t, 16>;

// The position of a version number in the device's reply; length 0 means none.
struct VersionPart {
    int offset = 0;
    int length = 0;
};

struct Product {
    int model = 0;
    std::string_view name; // empty when only the number is known
    std::string_view part; // the function within a multi-function box, or empty
    Transport transport = Transport::Usb;
    std::uint16_t vendor = 0;
    std::array<std::uint16_t, 3> ids{}; // a product can have several; unused ones are 0
    std::uint32_t pciSubsystem = 0;
    const Guid* extensionUnit = nullptr;
    VersionPart thirdVersion;
    Capabilities capabilities;
    VersionPart fourthVersion; // no product has one yet

    constexpr bool can(Capability one) const { return capabilities.has(one); }
    // The text by which device paths name it, such as "vid_3a9f&pid_….".
    VC_API std::string key() const;
    // The USB product id of its HID control interface, where that is a device of its own; else 0.
    VC_API int hidProduct() const;
};

VC_API std::span<const Product> all();

// Return null for other makers' devices.
VC_API const Product* findUsb(int vendor, int id);
VC_API const Product* findPci(int vendor, int device, std::uint32_t subsystem);
// By the ids that a device path, device key or product key holds, in any letter case.
VC_API const Product* ofPath(std::string_view path);

} // namespace vc::products
