// What another graph shows and plays, as one source of this graph:
//
//     appsrc ! proxysink                         fed by the other graph, one picture at a time
//     appsrc ! level ! tee ! proxysink           the same for its sound
#include "platform/tsan.h"
#include "qvxsdk/Log/Logger.h"
#include "qvxsdk/Pipeline/AppSrc.h"
#include "qvxsdk/Pipeline/GstHelper.h"
#include "qvxsdk/Source/Audio/AudioTaps.h"
#include <qvxsdk/Graph/QvxGraph.h>

namespace QVXSDK::Source {
namespace {

const char logTag[] = "GraphSource";
constexpr unsigned waitingFrames = 3;
constexpr int dropOldest = 2;

class GraphSource : public SourceOf<QvxGraphSourceProperty, VideoOnlySource>, public AudioTaps {
public:
    explicit GraphSource(const SourceArguments& arguments)
        : SourceOf(arguments), AudioTaps(*this, callbacks(), mSourceId, {}, mProperty.mMonitor),
          mOther(*arguments.otherGraph), mTakeVideo(arguments.takeVideo), mTakeAudio(arguments.takeAudio)
    {
    }
    ~GraphSource() override { destroyPipeline(); }

    bool hasVideo() const override { return mTakeVideo; }
    bool hasAudio() const override { return mTakeAudio; }
    QvxResolution getResolution() const override { return mSize; }
    QvxFrameRate getFrameRate() const override { return mFrameRate; }
    int getChannels() const override { return mChannels; }
    void attachAudioProxySrc(GstElement* proxysrc) override
    {
        g_object_set(proxysrc, "proxysink", mAudioSink, nullptr);
    }
    int setMonitorState(bool on) override
    {
        mProperty.mMonitor = on;
        return AudioTaps::setMonitorState(on);
    }

private:
    int implementPipeline() override
    {
        int result = mTakeVideo ? addVideo() : SUCCESS;
        if (result == SUCCESS && mTakeAudio) result = addAudio();
        if (result != SUCCESS) predestroyPipeline();
        return result;
    }

    GstElement* addInput(Chain& chain)
    {
        GstElement* const input = chain.add("appsrc");
        if (input)
            g_object_set(input, "is-live", TRUE, "do-timestamp", TRUE, "format", GST_FORMAT_TIME, nullptr);
        return input;
    }

    int addVideo()
    {
        Chain chain(getPipeline());
        mInput = addInput(chain);
        if (const int result = finishVideo(chain, mHDRGraph); result != SUCCESS) return result;
        const QvxVideoFormat format = GstHelper::parseVideoFormat(GstHelper::getFormatName(mApi, mHDRGraph));
        const int result = mOther.addGraphVideoSink(format, mSize, mFrameRate, pushPicture,
                                                    vc::handOver(this), mVideoSinkId);
        if (result != SUCCESS) {
            QVX_LOG_AS("implementPipeline", WARNING, "Failed to add graph video sink");
            return result;
        }
        g_object_set(mInput, "leaky-type", dropOldest, "max-bytes", guint64{0}, "max-buffers",
                     guint64{waitingFrames}, nullptr);
        return SUCCESS;
    }

    static void pushPicture(GstSample* sample, void* user)
    {
        pushNow(vc::takeBack(static_cast<GraphSource*>(user))->mInput, sample);
    }

    int addAudio()
    {
        Chain chain(getPipeline());
        GstElement* const input = addInput(chain);
        if (!input) return CREATE_FAILED;
        if (const int result = mOther.addGraphAudioSink(input, mAudioSinkId); result != SUCCESS) {
            QVX_LOG_AS("implementPipeline", WARNING, "Failed to add graph audio sink");
            return result;
        }
        mChannels = mProperty.mGraph->getGraphFeature().mAudio.mValue.mMixer.mValue.mChannels;
        addTaps(chain, mChannels);
        mAudioSink = chain.add("proxysink");
        return chain.isComplete() ? SUCCESS : CREATE_FAILED;
    }

    int postrunPipeline() override
    {
        startMonitor();
        return SUCCESS;
    }

    int predestroyPipeline() override
    {
        stopMonitor();
        if (Graph::GraphAccess::isGraphAlive(mProperty.mGraph)) {
            if (mVideoSinkId >= 0) mOther.removeGraphVideoSink(mVideoSinkId);
            if (mAudioSinkId >= 0) mOther.removeGraphAudioSink(mAudioSinkId);
        }
        mVideoSinkId = mAudioSinkId = -1;
        return SUCCESS;
    }

    Graph::GraphAccess& mOther; // as long as it is alive
    const bool mTakeVideo, mTakeAudio;
    QvxResolution mSize;
    QvxFrameRate mFrameRate;
    int mChannels = 2;
    GstElement* mInput = nullptr; // of the picture
    GstElement* mAudioSink = nullptr;
    int mVideoSinkId = -1, mAudioSinkId = -1;
};

} // namespace

BaseSource* makeGraphSource(const SourceArguments& arguments)
{
    return new GraphSource(arguments);
}

} // namespace QVXSDK::Source
