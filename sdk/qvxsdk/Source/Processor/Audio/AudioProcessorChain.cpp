#include "qvxsdk/Source/Processor/Audio/AudioProcessorChain.h"
#include "qvxsdk/Log/Logger.h"
#include "qvxsdk/Pipeline/GstHelper.h"
#include "qvxsdk/Source/Processor/Audio/AudioEffects.h"
#include <utility>

namespace QVXSDK::Source::Processor::Audio {
namespace {

const char logTag[] = "AudioProcessorChain";

// The suite's elements fade out first, to avoid a click. They cannot while the stream stalls.
bool takeOut(GstElement* element)
{
    if (g_object_class_find_property(G_OBJECT_GET_CLASS(element), "bypass")) {
        gboolean isFadedOut = FALSE;
        g_object_set(element, "bypass", TRUE, nullptr);
        g_object_get(element, "bypass", &isFadedOut, nullptr);
        if (!isFadedOut) return false;
    }
    return GstHelper::removeElement(element);
}

void endBypass(GstElement* element)
{
    if (g_object_class_find_property(G_OBJECT_GET_CLASS(element), "bypass"))
        g_object_set(element, "bypass", FALSE, nullptr);
}

} // namespace

// `add` inserts the element into the pipeline or returns false.
template <class Add>
void AudioProcessorChain::switchOn(std::size_t row, Add add)
{
    Slot& slot = mSlots[row];
    if (slot.missing) return;
    const Effect& effect = audioEffects(mChannels)[row];
    GstElement* const element = createEffect(effect, mChannels, mParam);
    slot.missing = !element;
    if (!element)
        QVX_LOG_AS("update", WARNING, "Effect %d is left out.", effect.type);
    else if (add(element))
        slot.element = element;
}

void AudioProcessorChain::build(Chain& chain, int channels)
{
    mChannels = channels;
    mInput = chain.last();
    mSlots.assign(audioEffects(channels).size(), {});
    for (std::size_t row = 0; row < mSlots.size(); ++row)
        if (audioEffects(channels)[row].isOn(mParam))
            switchOn(row, [&](GstElement* element) { return chain.add(element); });
}

void AudioProcessorChain::forget()
{
    mInput = nullptr;
    mSlots.clear();
}

void AudioProcessorChain::update(const QvxAudioProcessorParam& param)
{
    mParam = param;
    GstElement* previous = mInput;
    for (std::size_t row = 0; row < mSlots.size(); ++row) {
        const Effect& effect = audioEffects(mChannels)[row];
        Slot& slot = mSlots[row];
        if (!effect.isOn(param)) {
            // If it cannot be removed now, it stays bypassed until the next update.
            slot.leaving = slot.element && !takeOut(slot.element);
            if (!slot.leaving) slot = {};
        } else if (slot.element) {
            if (slot.leaving && effect.prepare) effect.prepare(slot.element, param);
            if (effect.apply) effect.apply(slot.element, param);
            if (std::exchange(slot.leaving, false)) endBypass(slot.element);
        } else {
            switchOn(row, [&](GstElement* element) { return GstHelper::insertElement(previous, element); });
        }
        if (slot.element) previous = slot.element;
    }
}

} // namespace QVXSDK::Source::Processor::Audio
