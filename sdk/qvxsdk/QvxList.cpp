// Instantiations for element types that have no source file of their own.
#include "qvxsdk/Util/ListItems.h"
#include <qvxsdk/Device/Controller/QvxDeviceSetting.h>
#include <qvxsdk/Device/QvxDevice.h>
#include <qvxsdk/Encoder/QvxEncoderParam.h>
#include <qvxsdk/Graph/QvxGraphicsAPI.h>
#include <qvxsdk/QvxMediaInfo.h>
#include <qvxsdk/QvxModuleInfo.h>
#include <qvxsdk/Source/QvxCaptureTarget.h>
#include <qvxsdk/Source/QvxSourceFeature.h>
#include <qvxsdk/Source/QvxTextParam.h>

namespace QVXSDK {

template class QvxList<int>;
template class QvxList<double>;
template class QvxList<QvxString>;
template class QvxList<QvxWString>;
template class QvxList<QvxAudioFormat>;
template class QvxList<QvxVideoFormat>;
template class QvxList<QvxModule>;
template class QvxList<QvxFrameRate>;
template class QvxList<QvxResolution>;
template class QvxList<QvxMediaInfo::QvxAudioTrack>;
template class QvxList<QvxMediaInfo::QvxVideoTrack>;

template class QvxList<Graph::QvxGraphicsAPI>;
template class QvxList<Encoder::QvxVideoEncoder>;
template class QvxList<Encoder::QvxAudioEncoder>;
template class QvxList<Encoder::QvxH264Profile>;
template class QvxList<Encoder::QvxH265Profile>;
template class QvxList<Encoder::QvxAV1Profile>;
template class QvxList<Encoder::QvxVideoEncoderProfile>;

template class QvxList<Device::QvxVideoDeviceFrameRate>;
template class QvxList<Device::QvxVideoDeviceCapability>;
template class QvxList<Device::QvxAudioDeviceCapability>;
template class QvxList<Device::QvxVideoSourceDevice>;
template class QvxList<Device::QvxAudioSourceDevice>;
template class QvxList<Device::QvxAudioSinkDevice>;
template class QvxList<Device::QvxSerialDevice>;
template class QvxList<Device::Controller::QvxHDMIVersion>;
template class QvxList<Device::Controller::QvxLEDPattern>;
template class QvxList<Device::Controller::QvxEDIDDetailedTiming>;

template class QvxList<Source::QvxScreenInfo>;
template class QvxList<Source::QvxWindowInfo>;
template class QvxList<Source::QvxTextFontInfo>;
template class QvxList<Source::QvxFaceLandmarkInfo>;

} // namespace QVXSDK
