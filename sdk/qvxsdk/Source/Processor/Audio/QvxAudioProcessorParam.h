// All audio effects of one source: one slot per kind, enabled or not. It is a plain value: read it from the
// source's controller, change it, write it back.
#pragma once
#include <qvxsdk/QvxResult.h>
#include <qvxsdk/Source/Processor/Audio/QvxAudioProcessor.h>

namespace QVXSDK::Source::Processor {

class AudioProcessorParamImpl;

class QVXSDK_API QvxAudioProcessorParam {
public:
    QvxAudioProcessorParam();
    QvxAudioProcessorParam(const QvxAudioProcessorParam& other);
    QvxAudioProcessorParam& operator=(const QvxAudioProcessorParam& other);
    ~QvxAudioProcessorParam();

    // The processor's values are copied. Returns WRONG_STATE and changes nothing when the effect is already
    // enabled (enable) or disabled (update, disable), and NOT_SUPPORTED for a kind without a slot.
    QvxResult enableProcessor(const QvxAudioProcessor& processor);
    QvxResult updateProcessor(const QvxAudioProcessor& processor);
    QvxResult disableProcessor(QvxAudioProcessorType type);

    bool isProcessorEnabled(QvxAudioProcessorType type) const;
    // Null unless enabled; valid until the set changes.
    const QvxAudioProcessor* getProcessor(QvxAudioProcessorType type) const;

private:
    AudioProcessorParamImpl* mImpl;
};

} // namespace QVXSDK::Source::Processor
