#include "qvxsdk/Graph/SourceLinks.h"
#include "qvxsdk/Graph/GraphFeature.h"
#include "qvxsdk/Pipeline/GstHelper.h"
#include <utility>

using namespace std::chrono_literals;

namespace QVXSDK::Graph {

using Source::BaseSource;

namespace {

constexpr unsigned maxQueuedFrames = 4;
constexpr unsigned maxQueuedAudioBuffers = 100; // of about 10 ms
constexpr auto keepTime = 500ms;

void dropElements(std::vector<GstElement*>& elements)
{
    for (GstElement* element : std::exchange(elements, {})) GstHelper::dropElement(element);
}

} // namespace

SourceLinks::SourceLinks(GraphAccess& graph, const QvxGraphFeature& feature, VideoStage& video,
                         AudioStage& audio)
    : mGraph(graph), mFeature(feature), mVideo(video), mAudio(audio)
{
}

QvxResult SourceLinks::link(GstElement* pipeline, BaseSource& source, const Feeds* feeds, Link& link,
                            const std::function<void(GstPad*)>& place)
{
    if (source.hasVideo()) {
        if (const QvxResult result = linkVideo(pipeline, source, feeds, link.video, place); result != SUCCESS)
            return result;
        if (feeds) link.video.input->attach(feeds->video);
    }
    if (source.hasAudio()) {
        if (const QvxResult result = linkAudio(pipeline, source, feeds, link.audio); result != SUCCESS)
            return result;
        if (feeds) link.audio.input->attach(feeds->audio);
    }
    return SUCCESS;
}

QvxResult SourceLinks::linkVideo(GstElement* pipeline, BaseSource& source, bool isGraph, VideoLink& link,
                                 const std::function<void(GstPad*)>& place)
{
    const bool mixes = hasVideoMixer(mFeature);
    const DataFlow::Demand& demand = mVideo.getFeed().demand;
    const VideoFormat format{source.getResolution(), source.getFrameRate()};
    // Consumers keep the size that they started with. Without any, the next source sets a new one.
    if (isGraph && !mixes && demand.getLevel() == DataFlow::Demand::Idle) drop(mKept.video);

    Chain chain(pipeline);
    if (isGraph && mKept.video.input) {
        link = std::exchange(mKept.video, {});
    } else {
        GstElement* const first = isGraph ? chain.add("appsrc") : chain.addProxySrc(maxQueuedFrames);
        if (isGraph && !mixes) {
            chain.add("d3d11scale");
            chain.add(GstHelper::getConvertName(mFeature.mVideo.mValue.mGraphicsAPI));
            chain.addCaps(mVideo.createCaps(format.size, ""));
        }
        const QvxResult result = mVideo.link(chain, link.mixerPad);
        link.elements = chain.elements();
        if (result != SUCCESS) return result;
        if (isGraph) link.input = std::make_unique<GraphVideoInput>(first, demand, !mixes);
        if (!mixes) mSingleFormat = format;
    }
    source.attachProxySrc(link.elements.front());
    if (link.mixerPad) place(link.mixerPad.get());
    chain.play();
    return SUCCESS;
}

QvxResult SourceLinks::linkAudio(GstElement* pipeline, BaseSource& source, bool isGraph, AudioLink& link)
{
    const int rate = source.getSampleRate(), channels = source.getChannels();
    if (isGraph && source.hasVideo() && mKept.audio.input && mKept.audio.input->accepts(rate, channels)) {
        link = std::exchange(mKept.audio, {});
        return SUCCESS;
    }
    Chain chain(pipeline);
    GstElement* const first = isGraph ? chain.add("appsrc") : chain.addProxySrc(maxQueuedAudioBuffers);
    if (!first) return CREATE_FAILED;
    if (isGraph)
        link.input = std::make_unique<GraphAudioInput>(first, mAudio.getFeed().demand, rate, channels);
    else
        source.attachProxySrc(first);
    const QvxResult result = mAudio.link(chain, channels);
    link.elements = chain.elements();
    if (result == SUCCESS) chain.play();
    return result;
}

void SourceLinks::hide(Link& link)
{
    if (link.video.input) return keep(link);
    if (link.video.mixerPad) g_object_set(link.video.mixerPad.get(), "alpha", 0.0, nullptr);
    if (!link.audio.elements.empty()) mAudio.unlink(link.audio.elements.back());
}

void SourceLinks::keep(Link& link)
{
    dropKeptLink();
    mKept = std::exchange(link, {});
    mKept.video.input->detach();
    if (mKept.audio.input) mKept.audio.input->detach();

    const auto expire = [this, serial = ++mKeptSerial] {
        const std::lock_guard lock(mGraph.getGraphLock());
        if (serial != mKeptSerial) return;
        if (hasVideoMixer(mFeature)) drop(mKept.video);
        drop(mKept.audio);
    };
    // The callback thread, unlike the timer, is stopped before the graph is destroyed.
    if (!mTimer) mTimer = std::make_unique<vc::tasks::Queue>();
    mTimer->post(
        [this, expire] {
            mGraph.getCallbacks().post({CallbackQueue::Rebuild, -1}, expire);
        },
        keepTime);
}

void SourceLinks::dropKeptLink()
{
    unlink(mKept);
}

void SourceLinks::unlink(Link& link)
{
    drop(link.video);
    drop(link.audio);
}

void SourceLinks::drop(VideoLink& link)
{
    if (!link.elements.empty()) mSingleFormat.reset();
    link.input.reset();
    mVideo.unlink(std::move(link.mixerPad));
    dropElements(link.elements);
}

void SourceLinks::drop(AudioLink& link)
{
    link.input.reset();
    if (!link.elements.empty()) mAudio.unlink(link.elements.back());
    dropElements(link.elements);
}

} // namespace QVXSDK::Graph
