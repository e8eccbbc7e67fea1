#include "qvxsdk/Source/Processor/Audio/AudioProcessorChain.h"
#include "qvxsdk/Log/Logger.h"
#include "qvxsdk/Pipeline/GstHelper.h"
#include "qvxsdk/Source/Processor/Audio/AudioEffects.h"

namespace QVXSDK::Source::Processor::Audio {
namespace {

const char logTag[] = "AudioProcessorChain";

// The suite's elements fade out first, to avoid a click.
bool takeOut(GstElement* element)
{
    const bool fades = g_object_class_find_property(G_OBJECT_GET_CLASS(element), "bypass");
    if (fades) g_object_set(element, "bypass", TRUE, nullptr);
    if (GstHelper::removeElement(element)) return true;
    if (fades) g_object_set(element, "bypass", FALSE, nullptr);
    return false;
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
            // If it cannot be removed now, it stays until the next update.
            if (!slot.element || takeOut(slot.element)) slot = {};
        } else if (slot.element) {
            if (effect.apply) effect.apply(slot.element, param);
        } else {
            switchOn(row, [&](GstElement* element) { return GstHelper::insertElement(previous, element); });
        }
        if (slot.element) previous = slot.element;
    }
}

} // namespace QVXSDK::Source::Processor::Audio
