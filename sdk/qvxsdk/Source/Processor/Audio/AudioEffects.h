// One row per audio effect: its element, and how its values are applied.
#pragma once
#include <gst/gst.h>
#include <qvxsdk/Source/Processor/Audio/QvxAudioProcessorParam.h>
#include <span>

namespace QVXSDK::Source::Processor::Audio {

struct Effect {
    QvxAudioProcessorType type;
    QvxAudioProcessorType partner; // served by the same element; else `type` again
    const char* factory;
    // Called once, for settings that are fixed while the effect is on; may be null. `apply` is called on
    // every change and clamps the values.
    void (*prepare)(GstElement* element, const QvxAudioProcessorParam& param);
    void (*apply)(GstElement* element, const QvxAudioProcessorParam& param);

    bool isOn(const QvxAudioProcessorParam& param) const
    {
        return param.isProcessorEnabled(type) || param.isProcessorEnabled(partner);
    }
};

// In processing order for this channel count. More than two channels get only the volume.
std::span<const Effect> audioEffects(int channels);

// A floating reference with all its values, or null with a log line when there is no such element.
GstElement* createEffect(const Effect& effect, int channels, const QvxAudioProcessorParam& param);

} // namespace QVXSDK::Source::Processor::Audio
