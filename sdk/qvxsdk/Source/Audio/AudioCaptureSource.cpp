#include "qvxsdk/Source/Audio/AudioCaptureSource.h"
#include "qvxsdk/Log/Logger.h"
#include "qvxsdk/Pipeline/GstHelper.h"

namespace QVXSDK::Source {
namespace {

const char logTag[] = "AudioSource";

} // namespace

int getSourceChannels(int deviceChannels)
{
    return deviceChannels == 1 || deviceChannels == 6 || deviceChannels == 8 ? deviceChannels : 2;
}

QvxResult addCapture(Chain& chain, const std::string& endpoint, QvxAudioFormat format, int sampleRate,
                     int channels)
{
    const unsigned count = unsigned(getSourceChannels(channels));
    if (!GstPtr<GstCaps>(GstHelper::createCaps(format, sampleRate, count)) || sampleRate <= 0) {
        QVX_LOG(WARNING, "Invalid audio format %d at %d Hz.", format, sampleRate);
        return INVALID_PARAMETER;
    }
    // The sound server converts the device's samples to float.
    GstElement* const capture = chain.add("qvxendpointsrc");
    chain.addCaps(GstHelper::createCaps(GstHelper::getInternalAudioFormat(), sampleRate, count));
    if (!chain.isComplete()) return CREATE_FAILED;
    g_object_set(capture, "device-path", endpoint.c_str(), nullptr);
    return SUCCESS;
}

GstElement* addInternalFormat(Chain& chain, int channels)
{
    // The converters are in passthrough when not needed.
    chain.add("audioconvert");
    chain.add("audioresample");
    constexpr int sampleRate = 48000;
    return chain.addCaps(
        GstHelper::createCaps(GstHelper::getInternalAudioFormat(), sampleRate, unsigned(channels)));
}

} // namespace QVXSDK::Source
