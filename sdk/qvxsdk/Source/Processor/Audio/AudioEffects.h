// Each audio effect as one row: the element that does it, and how its values reach that element.
#pragma once
#include <gst/gst.h>
#include <qvxsdk/Source/Processor/Audio/QvxAudioProcessorParam.h>
#include <span>

namespace QVXSDK::Source::Processor::Audio {

struct Effect {
    QvxAudioProcessorType type;
    QvxAudioProcessorType partner; // served by the same element; else `type` again
    const char* factory;
    // Once, for what stays as it is while the effect is on; may be null. Then `apply` at every change: values
    // out of range are brought into it.
    void (*prepare)(GstElement* element, const QvxAudioProcessorParam& param);
    void (*apply)(GstElement* element, const QvxAudioProcessorParam& param);

    bool isOn(const QvxAudioProcessorParam& param) const
    {
        return param.isProcessorEnabled(type) || param.isProcessorEnabled(partner);
    }
};

// In the order in which they work on a sound of so many channels. More than two have their volume alone.
std::span<const Effect> audioEffects(int channels);

// A floating reference with all its values, or null with a log line when there is no such element.
GstElement* createEffect(const Effect& effect, int channels, const QvxAudioProcessorParam& param);

} // namespace QVXSDK::Source::Processor::Audio
