// A camera or microphone of any graph, used a second time without opening the device again:
//
//     proxysrc ! [effects] ! proxysink
//
// The effects run only on frames that this graph needs.
#include "platform/gst/ptr.h"
#include "qvxsdk/DataFlow/FrameGate.h"
#include "qvxsdk/Log/Logger.h"
#include "qvxsdk/Pipeline/GstHelper.h"
#include "qvxsdk/Source/Processor/Video/VideoProcessorChain.h"
#include "qvxsdk/Source/ProxiedSource.h"

namespace QVXSDK::Source {
namespace {

const char logTag[] = "ReferenceSource";
constexpr unsigned maxQueuedFrames = 4;
constexpr unsigned maxQueuedAudioBuffers = 100; // of about 10 ms

class ReferenceSource : public SourceOf<QvxReferenceSourceProperty, VideoOnlySource>,
                        public VideoEffectOperations {
public:
    explicit ReferenceSource(const SourceArguments& arguments)
        : SourceOf(arguments), mOther(*arguments.otherGraph), mIsVideo(arguments.takeVideo)
    {
        if (const GstPtr<GstCaps> caps{arguments.referenceCaps})
            readCaps(gst_caps_get_structure(caps.get(), 0));
    }
    ~ReferenceSource() override { endPipeline(); }

    bool hasVideo() const override { return mIsVideo; }
    bool hasAudio() const override { return !mIsVideo; }
    QvxResolution getResolution() const override { return mSize; }
    QvxFrameRate getFrameRate() const override { return mFrameRate; }
    int getChannels() const override { return mChannels; }

    QvxResult setFPSInfo(const QvxFeature<QvxSourceFPS>& info) override
    {
        if (mIsVideo) return VideoOnlySource::setFPSInfo(info);
        QVX_LOG(WARNING, "FPS info is ignored by audio reference source");
        return ALREADY_IN_STATE;
    }
    void setFlipMethod(Graph::QvxFlipMethod flip) override
    {
        if (mEffects) mEffects->setFlipMethod(flip);
    }

    QvxResult getVideoProcessorParam(Processor::QvxVideoProcessorParam& param) const override
    {
        param = mProperty.mProcessorParam;
        return SUCCESS;
    }
    QvxResult setVideoProcessorParam(const Processor::QvxVideoProcessorParam& param) override
    {
        mProperty.mProcessorParam = param;
        return mEffects ? mEffects->update(param) : SUCCESS;
    }

private:
    void readCaps(const GstStructure* caps)
    {
        const auto read = [&](const char* field, auto& value) {
            if (int number = 0; gst_structure_get_int(caps, field, &number)) value = number;
        };
        read("width", mSize.mWidth);
        read("height", mSize.mHeight);
        read("channels", mChannels);
        int numerator = 0, denominator = 1;
        if (gst_structure_get_fraction(caps, "framerate", &numerator, &denominator))
            mFrameRate = {unsigned(numerator), unsigned(denominator)};
        const char* const format = gst_structure_get_string(caps, "format");
        mIsHDR = format && GstHelper::parseVideoFormat(format) == VIDEO_FORMAT_RGB10_A2;
    }

    QvxResult implementPipeline() override
    {
        Chain chain(getPipeline());
        GstElement* const input = chain.addProxySrc(mIsVideo ? maxQueuedFrames : maxQueuedAudioBuffers);
        if (!input) return CREATE_FAILED;
        if (mIsVideo) {
            mEffects = std::make_unique<Effects>(mProperty.mProcessorParam, mSize, mApi);
            mEffects->build(chain);
        }
        const QvxResult result = mIsVideo ? finishVideo(chain, mIsHDR) : finishOutput(chain);
        if (result != SUCCESS) return result;
        if (mIsVideo) mGate = DataFlow::gateFrames(input, mGraph.getVideoFeed().demand);
        mOther.getReferences().addProxy(mProperty.mSourceId, this, input);
        return SUCCESS;
    }

    QvxResult predestroyPipeline() override
    {
        if (getState() != NotCreated && Graph::GraphAccess::isGraphAlive(mProperty.mGraph))
            mOther.getReferences().release(mProperty.mSourceId, this);
        return SUCCESS;
    }

    QvxResult postdestroyPipeline() override
    {
        mGate.reset();
        mEffects.reset();
        return VideoOnlySource::postdestroyPipeline();
    }

    using Effects = Processor::Video::VideoProcessorChain;

    Graph::GraphAccess& mOther; // valid while isGraphAlive
    const bool mIsVideo;
    bool mIsHDR = false;
    QvxResolution mSize;
    QvxFrameRate mFrameRate;
    int mChannels = 2;
    std::unique_ptr<Effects> mEffects;
    DataFlow::Connection mGate;
};

} // namespace

BaseSource* makeReferenceSource(const SourceArguments& arguments)
{
    return new ReferenceSource(arguments);
}

} // namespace QVXSDK::Source
