// Validates the property that the host passes for a new source.
#include "qvxsdk/Log/Logger.h"
#include "qvxsdk/Pipeline/GstHelper.h"
#include "qvxsdk/Source/SourceHelper.h"
#include "qvxsdk/Util/ToString.h"
#include <algorithm>
#include <qvxsdk/Device/Manager/QvxDeviceManager.h>
#include <qvxsdk/Source/QvxCaptureSourceProperty.h>

namespace QVXSDK::Source::SourceHelper {
namespace {

using Device::Manager::QvxDeviceManager;

const char logTag[] = "SourceHelper";
const char function[] = "isSourcePropertyValid";

template <class... Details>
bool refuse(const char* why, Details... details)
{
    if constexpr (sizeof...(details) == 0)
        QVX_LOG_AS(function, WARNING, "%s", why);
    else
        QVX_LOG_AS(function, WARNING, why, details...);
    return false;
}

bool contains(const Device::QvxVideoDeviceFrameRate& offered, const QvxFrameRate& wanted)
{
    if (offered.mMin == offered.mMax) return wanted == offered.mMin;
    const auto value = [](const QvxFrameRate& rate) { return double(rate.mNumerator) / rate.mDenominator; };
    return value(offered.mMin) <= value(wanted) && value(wanted) <= value(offered.mMax);
}

bool isValid(const QvxVideoSourceProperty& property)
{
    Device::QvxVideoSourceDevice device;
    if (QvxDeviceManager::getVideoSourceDevice(property.mDevice.mId.getString(), device) != SUCCESS)
        return refuse("Device not found. [id: %s]", property.mDevice.mId.getString());
    const auto fits = [&](const Device::QvxVideoDeviceCapability& capability) {
        return capability.mFormat == property.mFormat && capability.mResolution == property.mResolution &&
               std::any_of(capability.mFrameRates.begin(), capability.mFrameRates.end(),
                           [&](const auto& rate) { return contains(rate, property.mFrameRate); });
    };
    if (std::none_of(device.mCapabilities.begin(), device.mCapabilities.end(), fits)) return false;
    if (property.mProcessorParam.isProcessorEnabled(Processor::FACE_STICKER) &&
        !property.mFaceDetection.mEnabled)
        return refuse("To enable face sticker feature, you must also enable face detection");
    return true;
}

bool isValid(const QvxAudioSourceProperty& property)
{
    Device::QvxAudioSourceDevice device;
    if (QvxDeviceManager::getAudioSourceDevice(property.mDevice.mId.getString(), device) != SUCCESS)
        return refuse("Device not found. [id: %s]", property.mDevice.mId.getString());
    const int wanted = property.mChannels;
    return std::any_of(device.mCapabilities.begin(), device.mCapabilities.end(), [&](const auto& capability) {
        // The sound server mixes the channels of a microphone. A capture card has only those that it lists.
        const bool isMixed = capability.mFormat == GstHelper::getInternalAudioFormat();
        const auto fits = [&](int channels) {
            return wanted == channels || (isMixed && 0 < wanted && wanted < channels);
        };
        return capability.mFormat == property.mFormat && capability.mSampleRate == property.mSampleRate &&
               std::any_of(capability.mChannels.begin(), capability.mChannels.end(), fits);
    });
}

bool isValid(const QvxTextSourceProperty& property)
{
    const QvxTextParam& text = property.mParam;
    if (text.mFontSize == 0) return refuse("Font size cannot be zero");
    if (text.mSize.mWidth <= 0 || text.mSize.mHeight <= 0)
        return refuse("Invalid text resolution. [%s])", toString(text.mSize).c_str());
    return true;
}

bool isValid(const QvxFrameRate& rate)
{
    return rate.mDenominator != 0 || refuse("Invalid frame rate.");
}

bool isValid(const Graph::QvxGraph* graph)
{
    return graph || refuse("Invalid graph");
}

} // namespace

bool isSourcePropertyValid(const QvxSourceProperty& property)
{
    switch (property.mType) {
    case SOURCE_TYPE_VIDEO:
        return isValid(static_cast<const QvxVideoSourceProperty&>(property));
    case SOURCE_TYPE_AUDIO:
        return isValid(static_cast<const QvxAudioSourceProperty&>(property));
    case SOURCE_TYPE_TEXT:
        return isValid(static_cast<const QvxTextSourceProperty&>(property));
    case SOURCE_TYPE_SCREEN:
        return isValid(static_cast<const QvxScreenSourceProperty&>(property).mFrameRate);
    case SOURCE_TYPE_WINDOW:
        return isValid(static_cast<const QvxWindowSourceProperty&>(property).mFrameRate);
    case SOURCE_TYPE_GRAPH:
        return isValid(static_cast<const QvxGraphSourceProperty&>(property).mGraph);
    case SOURCE_TYPE_REFERENCE:
        return isValid(static_cast<const QvxReferenceSourceProperty&>(property).mGraph);
    case SOURCE_TYPE_DESKTOP_AUDIO: // nothing that could be wrong
    case SOURCE_TYPE_IMAGE:
        break;
    }
    return true;
}

} // namespace QVXSDK::Source::SourceHelper
