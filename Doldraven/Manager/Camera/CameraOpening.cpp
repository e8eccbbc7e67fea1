#include "Doldraven/Manager/Camera/CameraOpening.h"
#include "Doldraven/Manager/DeviceManager.h"
#include "Doldraven/Manager/Graph/SdkGraph.h"
#include "Doldraven/Manager/Graph/SourceCallbacks.h"
#include "ui/AutoLogger.h"
#include <qvxsdk/Device/Controller/QvxQVXDeviceController.h>
#include <qvxsdk/Source/QvxCaptureSourceProperty.h>

using namespace QVXSDK;

RecorderSettings RecorderSettings::read(DeviceController& device, const DeviceInfoController& info)
{
    auto* const vendor = device.vendorController();
    RecorderSettings settings;
    if (!vendor || !(info.bSupportPcFree || info.bSupportDeviceLevel)) return settings;
    if (QvxMediaCodec codec{}; info.bSupportPcFree && vendor->getRecordCodec(codec) == SUCCESS)
        settings.format = codec == MEDIA_CODEC_H264 ? VIDEO_FORMAT_H264 : VIDEO_FORMAT_H265;
    Device::Controller::QvxEncodeQuality quality{};
    const QvxResult result = settings.format == VIDEO_FORMAT_H265 ? vendor->getH265EncodingQuality(quality)
                                                                  : vendor->getH264EncodingQuality(quality);
    if (result == SUCCESS) settings.quality = quality;
    return settings;
}

OpenedCamera openCamera(SdkGraph& graph, const QString& deviceId, const DeviceInfoController& info,
                        CaptureRules::Request request)
{
    OpenedCamera opened;
    DeviceManager::VideoDevice device;
    opened.result = DeviceManager::getVideoSourceDeviceExpandedFps(deviceId, device);
    if (opened.result != SUCCESS) {
        UI_LOG(Error) << "getVideoSourceDevice fail, result =" << opened.result;
        return opened;
    }

    const DeviceControllerPtr controller = DeviceManager::singleton()->getDeviceController(deviceId);
    if (controller) opened.recorder = RecorderSettings::read(*controller, info);
    if (opened.recorder.format > 0) request.stored.format = opened.recorder.format;
    const CaptureMode mode = opened.mode = CaptureRules::choose(device, info, request);

    // In an 8-bit format the device maps an HDR signal to SDR; in the 10-bit format the SDK does.
    const bool tenBit = mode.format == VIDEO_FORMAT_P010;
    if (controller && controller->vendorController() && !info.bRtkDevice)
        controller->setEnableDeviceHdrToSdr(!tenBit);
    opened.hdrPassThrough = tenBit && request.hdrGraph && info.bSupportHdrRecord;

    Source::QvxVideoSourceProperty property;
    property.mDevice = device;
    property.mFormat = QvxVideoFormat(mode.format);
    property.mResolution = {mode.resolution.width(), mode.resolution.height()};
    property.mFrameRate = {unsigned(mode.fps.width()), unsigned(mode.fps.height())};
    property.mLockDevice = true;
    property.mHDRGraph = opened.hdrPassThrough;
    property.mHDR2SDR.mEnabled = tenBit && !opened.hdrPassThrough && request.signal.hdr;
    property.mBufferingTimeMS = CaptureRules::bufferingMs(mode);
    if (info.bIsCaptureCard) property.mFpsInfo = graph.callbacks().fpsMeter();
    graph.callbacks().subscribeToEvents(property);
    UI_LOG(Info) << "Opening" << device.mDisplayName.getString() << "in format" << mode.format
                 << mode.resolution << "at" << mode.fps << "HDR" << property.mHDRGraph << "to SDR"
                 << property.mHDR2SDR.mEnabled;

    Graph::Mixer::QvxVideoOverlayInfo invisible;
    invisible.mSize = property.mResolution;
    invisible.mAlpha = 0;
    int sourceId = -1;
    opened.result = graph.api().addSource(property, invisible, sourceId);
    if (opened.result == SUCCESS)
        opened.sourceId = sourceId;
    else
        UI_LOG(Error) << "addSource fail, result =" << opened.result;
    return opened;
}
