// Formats the SDK's public values for its log. Stream keys are never included.
#pragma once
#include <qvxsdk/Device/Controller/QvxDeviceSetting.h>
#include <qvxsdk/Device/QvxDevice.h>
#include <qvxsdk/Encoder/QvxEncoderParam.h>
#include <qvxsdk/Graph/QvxGraphParam.h>
#include <qvxsdk/Sink/QvxRecordParam.h>
#include <qvxsdk/Sink/QvxStreamParam.h>
#include <qvxsdk/Source/QvxSourceProperty.h>
#include <string>

namespace QVXSDK {

std::string toString(int value);
std::string toString(const QvxResolution& value); // "1920x1080"
std::string toString(const QvxFrameRate& value);  // "30/1"
std::string toString(const QvxColor& value);
std::string toString(const QvxBackground& value);

std::string toString(const Graph::QvxGraphFeature& value);
std::string toString(const Graph::QvxPreviewProperty& value);
std::string toString(const Graph::Mixer::QvxVideoOverlayInfo& value);
std::string toString(const Graph::Mixer::QvxAudioMixerProperty& value);
std::string toString(const Graph::Mixer::QvxVideoMixerProperty& value);
std::string toString(const Graph::Mixer::QvxVideoMixerParam& value);
std::string toString(const Source::QvxSourceProperty& value);
std::string toString(const Encoder::QvxEncoderParam& value);
std::string toString(const Sink::QvxRecordParam& value);
std::string toString(const Sink::QvxStreamParam& value);

std::string toString(const Device::QvxDevice& value);
std::string toString(const Device::QvxVideoSourceDevice& value);
std::string toString(const Device::QvxAudioSourceDevice& value);
std::string toString(const Device::QvxVideoDeviceCapability& value);
std::string toString(const Device::QvxAudioDeviceCapability& value);

// By name, "UNKNOWN" for a value without one. Other enumerations are written as numbers.
std::string toString(QvxVideoFormat value);
std::string toString(Device::QvxDeviceType value);
std::string toString(Device::QvxDeviceEvent value);
std::string toString(Device::Controller::QvxDeviceSetting value);

} // namespace QVXSDK
