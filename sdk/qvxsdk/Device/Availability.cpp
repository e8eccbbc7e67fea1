#include "qvxsdk/Device/Availability.h"
#include "platform/devices/capture.h"
#include "platform/gst/ptr.h"
#include "platform/products/products.h"
#include "qvxsdk/Device/Controller/QVXDeviceControllerImpl.h"
#include "qvxsdk/Device/DeviceId.h"
#include "qvxsdk/Log/Logger.h"

namespace QVXSDK::Device {
namespace {

constexpr char logTag[] = "DeviceManager";

QvxResult failed(QvxResult result, const char* text)
{
    QVX_LOG_AS("isVideoDeviceAvailable", WARNING, "%s", text);
    return result;
}

QvxResult probeBitstreamEndpoint(const QvxDevice& device, bool& available)
{
    GstElement* const element = gst_element_factory_make("qvxwdmaudiosrc", nullptr);
    if (!element) return failed(CREATE_FAILED, "Failed to create qvxwdmaudiosrc plugin");
    const GstPtr<GstElement> probe(GST_ELEMENT(gst_object_ref_sink(element)));
    std::string endpoint; // stays empty for a path without it, which is not available
    std::ignore = getThirdPathPart(device.mPath.getString(), endpoint);
    gboolean result = FALSE;
    g_object_set(element, "device-path", endpoint.c_str(), nullptr);
    g_object_get(element, "check-available", &result, nullptr);
    available = result;
    return SUCCESS;
}

} // namespace

QvxResult askDevice(const QvxDevice& device, bool& available)
{
    using enum vc::products::Capability;
    const vc::products::Product* product = nullptr;
    if (SupportedDeviceTable::find(device, product) != SUCCESS) return NOT_SUPPORTED;
    const bool camera = product->can(supportsPreviewState);
    if (!camera && !product->can(reportsFree)) return NOT_SUPPORTED;

    Controller::QVXDeviceControllerImpl controller(device);
    if (const QvxResult result = controller.openDevice()) return failed(result, "Failed to open device");
    if (camera) {
        bool previewing = false;
        if (const QvxResult result = controller.getPreviewState(previewing))
            return failed(result, "Failed to get preview state");
        available = !previewing;
        return SUCCESS;
    }
    Controller::QvxDeviceStateInfo state;
    if (const QvxResult result = controller.getDeviceState(state))
        return failed(result, "Failed to get device state");
    const bool free = state.busyState == Controller::BUSY_STATE_AVAILABLE;
    if (!free && !product->can(reportsBusy)) return NOT_SUPPORTED;
    available = free;
    return SUCCESS;
}

QvxResult probeDevice(const QvxDevice& device, bool& available)
{
    if (isNotToUseDevice(device)) return probeBitstreamEndpoint(device, available);
    // The sound server shares microphones, and PipeWire shares virtual cameras.
    if (device.mType != DEVICE_TYPE_VIDEO_SOURCE || device.mTransport == TRANSPORT_TYPE_VIRTUAL) {
        available = true;
        return SUCCESS;
    }
    if (const QvxResult result = askDevice(device, available); result != NOT_SUPPORTED) return result;
    const auto node = vc::devices::findCaptureNode(device.mPath.getString());
    if (!node) return DEVICE_NOT_FOUND;
    available = vc::devices::tryToStart(*node) == vc::devices::Start::Works;
    return SUCCESS;
}

} // namespace QVXSDK::Device
