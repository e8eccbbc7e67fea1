#include "qvxsdk/Log/Logger.h"
#include "qvxsdk/Source/Processor/ProcessorSlots.h"
#include <qvxsdk/Source/Processor/Video/QvxVideoProcessorParam.h>

namespace QVXSDK::Source::Processor {

using namespace Video;

class VideoProcessorParamImpl
    : public ProcessorSlots<QvxVideoProcessor, QvxVideoATANRProcessor, QvxVideoNL2DNRProcessor,
                            QvxVideoFaceStickerProcessor, QvxVideoChromaKeyBGRMProcessor,
                            QvxVideoBlurProcessor, QvxVideoPerspectiveTransformProcessor,
                            QvxSuperResolutionVideoProcessor> {};

namespace {

constexpr char logTag[] = "VideoProcessorParamImpl";

void logRefused(Change change, QvxVideoProcessorType type)
{
    switch (change) {
    case Change::Enable:
        QVX_LOG_AS("enableProcessor", WARNING, "Processor %d is already enabled", type);
        break;
    case Change::Update:
        QVX_LOG_AS("updateProcessor", WARNING, "Processor %d transform is not enabled", type);
        break;
    case Change::Disable:
        QVX_LOG_AS("disableProcessor", WARNING, "Processor %d is not enabled", type);
        break;
    }
}

} // namespace

QvxVideoProcessorParam::QvxVideoProcessorParam() : mImpl(new VideoProcessorParamImpl) {}
QvxVideoProcessorParam::QvxVideoProcessorParam(const QvxVideoProcessorParam& other)
    : mImpl(new VideoProcessorParamImpl(*other.mImpl))
{
}
QvxVideoProcessorParam& QvxVideoProcessorParam::operator=(const QvxVideoProcessorParam& other)
{
    *mImpl = *other.mImpl;
    return *this;
}
QvxVideoProcessorParam::~QvxVideoProcessorParam()
{
    delete mImpl;
}

QvxResult QvxVideoProcessorParam::enableProcessor(const QvxVideoProcessor& processor)
{
    return mImpl->change(Change::Enable, processor, logRefused);
}
QvxResult QvxVideoProcessorParam::updateProcessor(const QvxVideoProcessor& processor)
{
    return mImpl->change(Change::Update, processor, logRefused);
}
QvxResult QvxVideoProcessorParam::disableProcessor(QvxVideoProcessorType type)
{
    return mImpl->disable(type, logRefused);
}
bool QvxVideoProcessorParam::isProcessorEnabled(QvxVideoProcessorType type) const
{
    const bool* enabled = mImpl->enabled(type);
    return enabled && *enabled;
}
const QvxVideoProcessor* QvxVideoProcessorParam::getProcessor(QvxVideoProcessorType type) const
{
    return mImpl->get(type);
}

} // namespace QVXSDK::Source::Processor
