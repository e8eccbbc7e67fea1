// All video effects of one source: one slot per kind, enabled or not. It is a plain value: read it from the
// source's controller, change it, write it back.
#pragma once
#include <qvxsdk/QvxResult.h>
#include <qvxsdk/Source/Processor/Video/QvxVideoProcessor.h>

namespace QVXSDK::Source::Processor {

class VideoProcessorParamImpl;

class QVXSDK_API QvxVideoProcessorParam {
public:
    QvxVideoProcessorParam();
    QvxVideoProcessorParam(const QvxVideoProcessorParam& other);
    QvxVideoProcessorParam& operator=(const QvxVideoProcessorParam& other);
    ~QvxVideoProcessorParam();

    // The processor's values are copied. Returns WRONG_STATE and changes nothing when the effect is already
    // enabled (enable) or disabled (update, disable), and NOT_SUPPORTED for a kind without a slot.
    QvxResult enableProcessor(const QvxVideoProcessor& processor);
    QvxResult updateProcessor(const QvxVideoProcessor& processor);
    QvxResult disableProcessor(QvxVideoProcessorType type);

    bool isProcessorEnabled(QvxVideoProcessorType type) const;
    // Null unless enabled; valid until the set changes.
    const QvxVideoProcessor* getProcessor(QvxVideoProcessorType type) const;

private:
    VideoProcessorParamImpl* mImpl;
};

} // namespace QVXSDK::Source::Processor
