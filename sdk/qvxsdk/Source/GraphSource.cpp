// Another graph's video and audio as one source. The media do not pass through this pipeline: the receiving
// graph reads the other's feeds with inputs that outlive the source (Graph/GraphInputs.h). This class
// provides the controller's operations, and a branch for the audio monitor:
//
//     appsrc ! audioresample ! level ! tee ! fakesink
#include "qvxsdk/Pipeline/AppSrc.h"
#include "qvxsdk/Pipeline/GstHelper.h"
#include "qvxsdk/Source/Audio/AudioTaps.h"
#include <optional>
#include <qvxsdk/Graph/QvxGraph.h>

namespace QVXSDK::Source {
namespace {

class GraphSource : public SourceOf<QvxGraphSourceProperty, VideoOnlySource>, public AudioTaps {
public:
    explicit GraphSource(const SourceArguments& arguments)
        : SourceOf(arguments), AudioTaps(*this, callbacks(), mSourceId, {}, mProperty.mMonitor),
          mTakeVideo(arguments.takeVideo), mTakeAudio(arguments.takeAudio),
          mSize(arguments.otherGraph->getVideoFeature().mMixer.mValue.mResolution),
          mFrameRate(arguments.otherGraph->getVideoFeature().mMixer.mValue.mFrameRate),
          mAudioFormat(getAudioFormat(arguments)), mAudioFeed(arguments.otherGraph->getAudioFeed())
    {
    }
    ~GraphSource() override { endPipeline(); }

    bool hasVideo() const override { return mTakeVideo; }
    bool hasAudio() const override { return mTakeAudio; }
    QvxResolution getResolution() const override { return mSize; }
    QvxFrameRate getFrameRate() const override { return mFrameRate; }
    int getSampleRate() const override { return mAudioFormat.mSampleRate; }
    int getChannels() const override { return mAudioFormat.mChannels; }
    void attachProxySrc(GstElement* appsrc) override { watch(appsrc, "src"); }

    QvxResult setMonitorState(bool on) override
    {
        mProperty.mMonitor = on;
        const QvxResult result = AudioTaps::setMonitorState(on);
        updateMonitorDemand();
        return result;
    }

private:
    // That of the other graph's mixer, or of its one source.
    static Graph::Mixer::QvxAudioMixerProperty getAudioFormat(const SourceArguments& arguments)
    {
        const auto& property = static_cast<const QvxGraphSourceProperty&>(*arguments.property);
        const auto& mixer = property.mGraph->getGraphFeature().mAudio.mValue.mMixer;
        if (mixer.mEnabled) return mixer.mValue;
        Graph::Mixer::QvxAudioMixerProperty format;
        if (const GstPtr<GstCaps> caps{arguments.referenceCaps}) {
            const GstStructure* const fields = gst_caps_get_structure(caps.get(), 0);
            gst_structure_get_int(fields, "rate", &format.mSampleRate);
            gst_structure_get_int(fields, "channels", &format.mChannels);
        }
        return format;
    }

    QvxResult implementPipeline() override
    {
        if (!mTakeAudio) return SUCCESS;
        constexpr int monitorRate = 48000; // the other graph may have another
        Chain chain(getPipeline());
        mMonitorInput = chain.add("appsrc");
        chain.add("audioresample");
        chain.addCaps(
            GstHelper::createCaps(GstHelper::getInternalAudioFormat(), monitorRate, unsigned(getChannels())));
        addTaps(chain, getChannels());
        GstElement* const sink = chain.add("fakesink");
        if (!chain.isComplete()) return CREATE_FAILED;
        g_object_set(mMonitorInput, "is-live", TRUE, "do-timestamp", TRUE, "format", GST_FORMAT_TIME,
                     nullptr);
        g_object_set(sink, "sync", FALSE, "async", FALSE, nullptr);
        return SUCCESS;
    }

    QvxResult postrunPipeline() override
    {
        if (!mTakeAudio) return SUCCESS;
        std::ignore = startMonitor(); // the source also works without it
        updateMonitorDemand();
        mMonitorReader.emplace(
            mAudioFeed, mMonitorDemand,
            [input = mMonitorInput](GstSample* sample, GstClockTime) { pushNow(input, sample); });
        return SUCCESS;
    }

    QvxResult predestroyPipeline() override
    {
        mMonitorReader.reset();
        stopMonitor();
        return SUCCESS;
    }

    void updateMonitorDemand()
    {
        mMonitorClaim.set(getMonitorState() ? DataFlow::Demand::Full : DataFlow::Demand::Idle);
    }

    const bool mTakeVideo, mTakeAudio;
    const QvxResolution mSize;
    const QvxFrameRate mFrameRate;
    const Graph::Mixer::QvxAudioMixerProperty mAudioFormat;
    const DataFlow::Feed mAudioFeed;
    GstElement* mMonitorInput = nullptr;
    const DataFlow::Demand mMonitorDemand;
    DataFlow::Demand::Claim mMonitorClaim{mMonitorDemand, DataFlow::Demand::Idle};
    std::optional<DataFlow::FeedReader> mMonitorReader;
};

} // namespace

BaseSource* makeGraphSource(const SourceArguments& arguments)
{
    return new GraphSource(arguments);
}

} // namespace QVXSDK::Source
