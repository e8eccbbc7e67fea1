// Turns a source's set of audio effects into elements of its pipeline, and keeps them up to date while it
// runs. Called with the graph's lock held.
#pragma once
#include "qvxsdk/Pipeline/Chain.h"
#include <qvxsdk/Source/Processor/Audio/QvxAudioProcessorParam.h>
#include <vector>

namespace QVXSDK::Source::Processor::Audio {

class AudioProcessorChain {
public:
    explicit AudioProcessorChain(const QvxAudioProcessorParam& param) : mParam(param) {}

    // Appends the enabled effects to the chain while the pipeline is built. They get 32-bit float at 48000
    // Hz.
    void build(Chain& chain, int channels);
    void forget(); // the pipeline has gone

    // Without a pipeline the set is only stored. An effect whose element is missing is logged and skipped.
    void update(const QvxAudioProcessorParam& param);
    const QvxAudioProcessorParam& getParam() const { return mParam; }

private:
    struct Slot {                      // one for each row of audioEffects()
        GstElement* element = nullptr; // of the pipeline
        bool missing = false;          // logged once, until the effect is disabled
        bool leaving = false;          // disabled, and not yet removed
    };
    template <class Add>
    void switchOn(std::size_t row, Add add);

    QvxAudioProcessorParam mParam;
    int mChannels = 0;
    GstElement* mInput = nullptr; // the element before the effects; null without a pipeline
    std::vector<Slot> mSlots;
};

} // namespace QVXSDK::Source::Processor::Audio
