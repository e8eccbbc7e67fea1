#include "qvxsdk/Source/Audio/AudioCaptureSource.h"
#include "qvxsdk/Log/Logger.h"
#include "qvxsdk/Pipeline/GstHelper.h"
#include <qvxsdk/Device/Manager/QvxDeviceManager.h>

namespace QVXSDK::Source {
namespace {

const char logTag[] = "AudioSource";
constexpr int byArrival = 1; // "slave-method": buffers are stamped on arrival
// Bridges a stall of the capture thread. It adds no delay: each 10 ms are passed on as they arrive.
constexpr gint64 captureBufferUs = 1'000'000;

} // namespace

int getSourceChannels(int deviceChannels)
{
    return deviceChannels == 1 || deviceChannels == 6 || deviceChannels == 8 ? deviceChannels : 2;
}

int addCapture(Chain& chain, const std::string& endpoint, QvxAudioFormat format, int sampleRate, int channels)
{
    GstPtr<GstCaps> caps(GstHelper::createCaps(format, sampleRate, unsigned(getSourceChannels(channels))));
    if (!caps || sampleRate <= 0) {
        QVX_LOG(WARNING, "Invalid audio format %d at %d Hz.", format, sampleRate);
        return INVALID_PARAMETER;
    }
    GstElement* const capture = chain.add("pulsesrc");
    chain.addCaps(caps.release());
    if (!chain.isComplete()) return CREATE_FAILED;
    g_object_set(capture, "device", endpoint.c_str(), "provide-clock", FALSE, "slave-method", byArrival,
                 "buffer-time", captureBufferUs, nullptr);
    return SUCCESS;
}

void DeviceWatch::start(GstElement* capture, const Device::QvxDevice& device)
{
    stop();
    mCapture = GST_ELEMENT(gst_object_ref(capture));
    mType = device.mType;
    mId = device.mId.getString();
    mRegistration = Device::Manager::QvxDeviceManager::registerHotplugCallback(onChange, this);
}

void DeviceWatch::stop()
{
    if (!mCapture) return;
    Device::Manager::QvxDeviceManager::deregisterHotplugCallback(mRegistration);
    gst_clear_object(&mCapture);
}

void DeviceWatch::onChange(Device::QvxDeviceType type, Device::QvxDeviceEvent event, const char* id,
                           void* watch)
{
    const auto& self = *static_cast<DeviceWatch*>(watch);
    if (event != Device::DEVICE_EVENT_REMOVED || type != self.mType || id != self.mId) return;
    gst_element_set_locked_state(self.mCapture, TRUE);
    gst_element_set_state(self.mCapture, GST_STATE_NULL);
    GST_ELEMENT_ERROR(self.mCapture, RESOURCE, NOT_FOUND, ("The device was removed."), (nullptr));
}

GstElement* addInternalFormat(Chain& chain, int channels, const char* channelMask)
{
    // The converters are in passthrough when not needed.
    chain.add("audioconvert");
    chain.add("audioresample");
    constexpr int sampleRate = 48000;
    return chain.addCaps(GstHelper::createCaps(GstHelper::getInternalAudioFormat(), sampleRate,
                                               unsigned(channels), channelMask));
}

} // namespace QVXSDK::Source
