#include "qvxsdk/Device/DeviceRecord.h"
#include "platform/devices/capture.h"
#include "platform/devices/describe.h"
#include "platform/devices/v4l2stream.h"
#include "platform/gst/ptr.h"
#include "platform/products/products.h"
#include "qvxsdk/Device/DeviceId.h"
#include "qvxsdk/Log/Logger.h"
#include "qvxsdk/Pipeline/GstHelper.h"
#include "qvxsdk/Util/Text.h"
#include <linux/videodev2.h>
#include <optional>

namespace QVXSDK::Device {
namespace {

using vc::devices::Description;
using vc::devices::Transport;

constexpr char logTag[] = "DeviceRecord";
constexpr size_t idLimit = 255; // what hosts reserve for an id

std::string takeText(char* text)
{
    const std::string result = text ? text : "";
    g_free(text);
    return result;
}

vc::devices::ReportedDevice readReport(GstDevice* reported, QvxDeviceType type)
{
    vc::devices::ReportedDevice report;
    report.kind = static_cast<vc::devices::DeviceKind>(type);
    report.displayName = takeText(gst_device_get_display_name(reported));
    if (GstStructure* const properties = gst_device_get_properties(reported)) {
        for (int i = 0; i < gst_structure_n_fields(properties); ++i) {
            const char* const name = gst_structure_nth_field_name(properties, static_cast<guint>(i));
            if (const char* const value = gst_structure_get_string(properties, name))
                report.properties[name] = value;
        }
        gst_structure_free(properties);
    }
    if (type == DEVICE_TYPE_VIDEO_SOURCE) {
        report.endpoint = report.properties["device.path"];
    } else if (g_object_class_find_property(G_OBJECT_GET_CLASS(reported), "internal-name")) {
        char* name = nullptr;
        g_object_get(reported, "internal-name", &name, nullptr);
        report.endpoint = takeText(name);
    }
    return report;
}

// On-board audio is a PCI device too, but hosts take the PCI transport to mean a capture card.
bool isPciCaptureCard(const Hardware& hardware)
{
    if (hardware.transport != Transport::Pci) return false;
    return vc::products::findPci(hardware.vendor, hardware.product, hardware.subsystem) ||
           std::ranges::any_of(vc::devices::captureNodes(),
                               [&](const auto& node) { return node.hardware.unique == hardware.unique; });
}

QvxTransportType transportOf(QvxDeviceType type, const Hardware& hardware)
{
    const bool reported = hardware.transport == Transport::Usb || type == DEVICE_TYPE_VIDEO_SOURCE ||
                          isPciCaptureCard(hardware);
    return static_cast<QvxTransportType>(reported ? hardware.transport : Transport::Unknown);
}

std::string deviceKey(QvxDeviceType type, const Description& device)
{
    const auto& [transport, vendor, product, subsystem, unique, folder] = device.hardware;
    const bool usb = transport == Transport::Usb;
    const std::string ids = std::to_string(usb ? vendor : 0) + "-" + std::to_string(usb ? product : 0) + "-";
    if (transportOf(type, device.hardware) == TRANSPORT_TYPE_PCI)
        return std::to_string(vendor) + "-" + std::to_string(product) + "-" + std::to_string(subsystem) +
               "-" + device.interfaceId;
    if (type != DEVICE_TYPE_VIDEO_SOURCE) return ids + device.interfaceId;
    return ids + device.api + "-&&" + device.interfaceId;
}

std::string containerKey(const Description& device)
{
    const bool usb = device.hardware.transport == Transport::Usb;
    int product = usb ? device.hardware.product : 0;
    if (product == 27691) product = 27690; // one box in two USB modes
    const std::string key = std::to_string(usb ? device.hardware.vendor : 0) + "-" + std::to_string(product) +
                            "-" + device.uniqueId;
    return key.substr(0, idLimit / 4 * 3);
}

std::optional<Description> readIdentity(GstDevice* reported, QvxDeviceType type, QvxDevice& device,
                                        Hardware& hardware)
{
    const vc::devices::ReportedDevice report = readReport(reported, type);
    const auto description = vc::devices::describe(report);
    if (!description) return std::nullopt;
    const std::string id = base64Encode(deviceKey(type, *description));
    if (id.size() > idLimit) {
        QVX_LOG(WARNING, "The id of %s is too long.", report.displayName.c_str());
        return std::nullopt;
    }
    device.mType = type;
    device.mId.setString(id.c_str());
    device.mContainerId.setString(base64Encode(containerKey(*description)).c_str());
    device.mDisplayName.setString(report.displayName.c_str());
    device.mPath.setString(description->path.c_str());
    hardware = description->hardware;
    device.mTransport = transportOf(type, hardware);
    return description;
}

// A part of a laptop's camera that delivers nothing by itself, because PipeWire offers the whole; and what
// mfdeviceprovider lists as soon as it has a picture.
bool isLeftToOthers(GstDevice* reported)
{
    const std::unique_ptr<GstStructure, void (*)(GstStructure*)> properties(
        gst_device_get_properties(reported), gst_structure_free);
    guint capabilities = 0;
    if (!properties) return false;
    gst_structure_get_uint(properties.get(), "v4l2.device.device_caps", &capabilities);
    const char* const driver = gst_structure_get_string(properties.get(), "v4l2.device.driver");
    return capabilities & V4L2_CAP_IO_MC || (driver && vc::devices::isLoopbackDriver(driver));
}

// The graph receives its internal sample format, whatever the device's native one is.
QvxAudioDeviceCapability readCapability(const Description& description)
{
    QvxAudioDeviceCapability capability;
    capability.mFormat = GstHelper::getInternalAudioFormat();
    capability.mSampleRate = description.format.sampleRate;
    capability.mChannels.pushBack(description.format.channels);
    return capability;
}

// The formats of qvxdsaudiosrc. Of the two ports of the twin card, only the first has eight channels. If the
// sound server offers fewer, it would spread them over all eight, and the mix of these would be too loud.
void addCardCapabilities(QvxAudioSourceDevice& device, int offeredChannels)
{
    const bool surround = offeredChannels == 8 &&
                          (SupportedDeviceTable::getModelId(device) == vc::products::TK439 ||
                           std::string_view(device.mDisplayName.getString()).find("Capturo PAIRO - 1") !=
                               std::string_view::npos);
    for (const int sampleRate : {48000, 44100, 32000}) {
        QvxAudioDeviceCapability capability{AUDIO_FORMAT_S16LE, sampleRate};
        capability.mChannels.pushBack(2);
        if (surround) capability.mChannels.pushBack(8);
        device.mCapabilities.pushBack(capability);
    }
}

QvxFrameRate readRate(const GValue* value)
{
    if (!GST_VALUE_HOLDS_FRACTION(value) || !gst_value_get_fraction_denominator(value)) return {0, 1};
    return {static_cast<std::uint32_t>(gst_value_get_fraction_numerator(value)),
            static_cast<std::uint32_t>(gst_value_get_fraction_denominator(value))};
}

// A field may hold one value or a list: GStreamer 1.26 merges modes that differ in one field only.
std::vector<const GValue*> valuesOf(const GstStructure* structure, const char* field)
{
    const GValue* const value = gst_structure_get_value(structure, field);
    if (!value) return {};
    if (!GST_VALUE_HOLDS_LIST(value)) return {value};
    std::vector<const GValue*> values;
    for (guint i = 0; i < gst_value_list_get_size(value); ++i)
        values.push_back(gst_value_list_get_value(value, i));
    return values;
}

QvxList<QvxVideoDeviceFrameRate> readRates(const GstStructure* structure)
{
    QvxList<QvxVideoDeviceFrameRate> rates;
    for (const GValue* const value : valuesOf(structure, "framerate")) {
        const bool isRange = GST_VALUE_HOLDS_FRACTION_RANGE(value);
        rates.pushBack({readRate(isRange ? gst_value_get_fraction_range_min(value) : value),
                        readRate(isRange ? gst_value_get_fraction_range_max(value) : value)});
    }
    return rates;
}

std::vector<QvxVideoFormat> readFormats(const GstStructure* structure)
{
    if (!gst_structure_has_name(structure, "video/x-raw"))
        return {GstHelper::parseVideoFormat(gst_structure_get_name(structure))};
    std::vector<QvxVideoFormat> formats;
    for (const GValue* const value : valuesOf(structure, "format"))
        formats.push_back(G_VALUE_HOLDS_STRING(value) ? GstHelper::parseVideoFormat(g_value_get_string(value))
                                                      : VIDEO_FORMAT_UNKNOWN);
    return formats;
}

bool holds(const GstStructure* structure, const char* field, int value)
{
    GValue wanted = G_VALUE_INIT;
    g_value_init(&wanted, G_TYPE_INT);
    g_value_set_int(&wanted, value);
    const GValue* const offered = gst_structure_get_value(structure, field);
    return offered && gst_value_is_subset(&wanted, offered);
}

// Drivers that scale offer a range of sizes; list the common ones within it.
std::vector<QvxResolution> readSizes(const GstStructure* structure)
{
    std::vector<QvxResolution> sizes;
    for (const GValue* const width : valuesOf(structure, "width"))
        for (const GValue* const height : valuesOf(structure, "height"))
            if (G_VALUE_HOLDS_INT(width) && G_VALUE_HOLDS_INT(height))
                sizes.push_back({g_value_get_int(width), g_value_get_int(height)});
    if (!sizes.empty()) return sizes;
    for (const QvxResolution usual : std::initializer_list<QvxResolution>{{3840, 2160},
                                                                          {2560, 1440},
                                                                          {1920, 1080},
                                                                          {1280, 720},
                                                                          {720, 576},
                                                                          {720, 480},
                                                                          {640, 480},
                                                                          {640, 360}})
        if (holds(structure, "width", usual.mWidth) && holds(structure, "height", usual.mHeight))
            sizes.push_back(usual);
    return sizes;
}

// Analogue grabbers offer no choice of rates, which the provider reports as "any".
void nameFixedRates(QvxVideoSourceDevice& device)
{
    const auto isAnyRate = [](const QvxVideoDeviceCapability& capability) {
        return capability.mFrameRates.size() == 1 && capability.mFrameRates.at(0).mMin.mNumerator == 0;
    };
    if (std::ranges::none_of(device.mCapabilities, isAnyRate)) return;
    const auto node = vc::devices::findCaptureNode(device.mPath.getString());
    const auto fixed = node ? vc::devices::fixedRate(*node) : std::nullopt;
    if (!fixed) return;
    const QvxFrameRate rate(fixed->numerator, fixed->denominator);
    for (QvxVideoDeviceCapability& capability : device.mCapabilities)
        if (isAnyRate(capability)) capability.mFrameRates.at(0) = {rate, rate};
}

// The device provider leaves this format out.
void addP010Capabilities(QvxVideoSourceDevice& device)
{
    const auto node = vc::devices::findCaptureNode(device.mPath.getString());
    for (const auto& known : device.mCapabilities)
        if (known.mFormat == VIDEO_FORMAT_P010) return;
    if (!node) return;
    for (const auto& mode : vc::devices::listP010Modes(*node)) {
        QvxVideoDeviceCapability capability;
        capability.mFormat = VIDEO_FORMAT_P010;
        capability.mResolution = {int(mode.width), int(mode.height)};
        for (const auto& [numerator, denominator] : mode.rates)
            capability.mFrameRates.pushBack({{numerator, denominator}, {numerator, denominator}});
        device.mCapabilities.pushBack(capability);
    }
}

} // namespace

QvxDeviceType getDeviceType(GstDevice* reported)
{
    const std::string kind = takeText(gst_device_get_device_class(reported));
    if (kind == "Video/Source" || kind == "Source/Video") return DEVICE_TYPE_VIDEO_SOURCE;
    if (kind == "Audio/Source") return DEVICE_TYPE_AUDIO_SOURCE;
    if (kind == "Audio/Sink") return DEVICE_TYPE_AUDIO_SINK;
    return DEVICE_TYPE_UNKNOWN;
}

void readCapabilities(const GstCaps* caps, QvxList<QvxVideoDeviceCapability>& capabilities)
{
    for (guint i = 0; i < gst_caps_get_size(caps); ++i) {
        const GstStructure* const structure = gst_caps_get_structure(caps, i);
        QvxVideoDeviceCapability capability;
        capability.mFrameRates = readRates(structure);
        for (const QvxVideoFormat format : readFormats(structure)) {
            if (!format || !capability.mFrameRates.size()) {
                QVX_LOG(DEBUG, "Left out: %s", takeText(gst_structure_to_string(structure)).c_str());
                continue;
            }
            capability.mFormat = format;
            for (const QvxResolution& size : readSizes(structure)) {
                capability.mResolution = size;
                capabilities.pushBack(capability);
            }
        }
    }
}

bool readDevice(GstDevice* reported, QvxVideoSourceDevice& device, Hardware& hardware)
{
    if (isLeftToOthers(reported) || !readIdentity(reported, DEVICE_TYPE_VIDEO_SOURCE, device, hardware))
        return false;
    const GstPtr<GstCaps> caps(gst_device_get_caps(reported));
    if (!caps) return false;
    readCapabilities(caps.get(), device.mCapabilities);
    nameFixedRates(device);
    addP010Capabilities(device);
    return device.mCapabilities.size() > 0; // an infrared sensor has grey frames only
}

bool readDevice(GstDevice* reported, QvxAudioSourceDevice& device, Hardware& hardware)
{
    const auto description = readIdentity(reported, DEVICE_TYPE_AUDIO_SOURCE, device, hardware);
    if (!description) return false;
    QvxAudioDeviceCapability capability = readCapability(*description);
    if (isNotToUseDevice(device)) { // it passes the HDMI bitstream through
        capability.mFormat = AUDIO_FORMAT_AC3;
        capability.mSampleRate = 48000;
        capability.mChannels.at(0) = 6;
        // The third field names what qvxwdmaudiosrc opens, which here is the endpoint again.
        const std::string& path = description->path;
        device.mPath.setString((path + path.substr(path.rfind("&&"))).c_str());
    } else if (hasCardAudio(device)) {
        addCardCapabilities(device, description->format.channels);
        return true;
    }
    device.mCapabilities.pushBack(capability);
    return true;
}

bool readDevice(GstDevice* reported, QvxAudioSinkDevice& device, Hardware& hardware)
{
    const auto description = readIdentity(reported, DEVICE_TYPE_AUDIO_SINK, device, hardware);
    if (description) device.mCapabilities.pushBack(readCapability(*description));
    return description.has_value();
}

} // namespace QVXSDK::Device
