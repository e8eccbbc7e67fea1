#include "qvxsdk/Graph/AudioStage.h"
#include "qvxsdk/DataFlow/Probe.h"
#include "qvxsdk/Graph/GraphFeature.h"
#include "qvxsdk/Log/Logger.h"
#include "qvxsdk/Pipeline/GstHelper.h"
#include "qvxsdk/Pipeline/MixMatrix.h"
#include <gst/base/gstaggregator.h>
#include <qvxsdk/QvxResult.h>
#include <ranges>

namespace QVXSDK::Graph {
namespace {

const char logTag[] = "Graph";
constexpr int silence = 4;              // "wave" of audiotestsrc
constexpr int startWithFirstBuffer = 1; // "start-time-selection": the running time is far from 0 by then
// The mixer discards audio that arrives after its deadline, and threads run this late while encoders start.
// The reserve delays nothing while all inputs deliver.
constexpr GstClockTime arrivalReserve = 120 * GST_MSECOND;
// When a device has lost samples, the mixer places its audio too early, and discards it as late, until it has
// seen the offset for this long. The default is a second. A burst after a stall is over sooner than this.
constexpr GstClockTime resyncTime = 150 * GST_MSECOND;
constexpr std::chrono::milliseconds mixerLimit{500}; // a mixer without output for this long mixes nothing

GstClockTime latencyOfMixer(GstPad* output)
{
    const GstClockTime latency = gst_aggregator_get_latency(GST_AGGREGATOR(GST_PAD_PARENT(output)));
    return GST_CLOCK_TIME_IS_VALID(latency) ? latency : arrivalReserve;
}

GstClockTime latencyOfSource(GstPad*)
{
    return arrivalReserve;
}

// Formats are fixed, so connecting an input need not make its source renegotiate.
GstPadProbeReturn dropReconfigure(GstPad*, GstPadProbeInfo* info)
{
    return GST_EVENT_TYPE(GST_PAD_PROBE_INFO_EVENT(info)) == GST_EVENT_RECONFIGURE ? GST_PAD_PROBE_DROP
                                                                                   : GST_PAD_PROBE_OK;
}

GstPtr<GstPad> padOf(GstElement* element, const char* name)
{
    return GstPtr<GstPad>(gst_element_get_static_pad(element, name));
}

// `audiotestsrc` may change its block size only on its own thread. A change while it negotiates can set the
// size to 0: it then floods the mixer with empty buffers, and no input is heard any more.
void followBlockSize(GstElement* silence, std::shared_ptr<const std::atomic<int>> samples)
{
    const auto resize = [samples](GstPad* pad, GstPadProbeInfo* info) {
        const GstBuffer* const block = GST_PAD_PROBE_INFO_BUFFER(info);
        const int wanted = *samples;
        if (int(GST_BUFFER_OFFSET_END(block) - GST_BUFFER_OFFSET(block)) != wanted)
            g_object_set(GST_PAD_PARENT(pad), "samplesperbuffer", wanted, nullptr);
        return GST_PAD_PROBE_OK;
    };
    g_object_set(silence, "samplesperbuffer", samples->load(), nullptr);
    DataFlow::addProbe(padOf(silence, "src").get(), GST_PAD_PROBE_TYPE_BUFFER, resize);
}

// `audiotestsrc` marks silence as a gap. The mixer skips a whole gap at once, and then waits for the next
// block of silence although all inputs have arrived.
void removeGapMark(GstElement* silence)
{
    DataFlow::addProbe(padOf(silence, "src").get(), GST_PAD_PROBE_TYPE_BUFFER,
                       [](GstPad*, GstPadProbeInfo* info) {
                           GST_BUFFER_FLAG_UNSET(GST_PAD_PROBE_INFO_BUFFER(info), GST_BUFFER_FLAG_GAP);
                           return GST_PAD_PROBE_OK;
                       });
}

// `audiomixer` keeps using the pad that it is mixing even if another thread releases it. So a running mixer
// must release its pads itself, between two buffers.
void releaseMixerPad(GstElement* mixer, GstPad* pad)
{
    const auto release = [=] {
        gst_element_release_request_pad(mixer, pad);
        return true;
    };
    const bool isRunning = GST_STATE(mixer) == GST_STATE_PLAYING;
    if (!isRunning || !GstHelper::whileIdle(padOf(mixer, "src").get(), release, mixerLimit)) release();
}

} // namespace

AudioStage::AudioStage(const QvxGraphFeature& feature)
    : mFeature(feature), mDemandObserver(mFeed.demand.observe([this](DataFlow::Demand::Level level) {
          const std::lock_guard lock(mLock);
          mDemanded = level != DataFlow::Demand::Idle;
          update();
      }))
{
}

QvxResult AudioStage::create(GstElement* pipeline)
{
    Chain chain(pipeline);
    mTee = chain.add("tee");
    // The sink also lets the pipeline's latency query reach the mixer.
    GstElement* const sink = chain.add("fakesink");
    if (!sink) {
        QVX_LOG(WARNING, "Failed to create audio mixer graph.");
        return CREATE_FAILED;
    }
    g_object_set(sink, "sync", FALSE, "async", FALSE, nullptr);
    mFeed.demand.claimForBranchesOf(mTee);
    if (!hasAudioMixer(mFeature)) mFeed.publishFrom(padOf(mTee, "sink").get(), latencyOfSource);
    applyLatency();
    const std::lock_guard lock(mLock);
    mPipeline = pipeline;
    return SUCCESS;
}

void AudioStage::setRunning(bool running)
{
    const std::lock_guard lock(mLock);
    mRunning = running && hasAudioMixer(mFeature);
    update();
}

void AudioStage::release()
{
    setRunning(false);
    const std::lock_guard lock(mLock);
    mPipeline = mTee = nullptr;
}

void AudioStage::applyLatency()
{
    const std::lock_guard lock(mLock);
    mLatency = GstClockTime(mFeature.mAudio.mValue.mMixer.mValue.mLatency) * GST_MSECOND;
    if (mMixer) g_object_set(mMixer, "latency", mLatency, nullptr);
}

GstCaps* AudioStage::createCaps() const
{
    const auto& mixer = mFeature.mAudio.mValue.mMixer.mValue;
    return GstHelper::createCaps(GstHelper::getInternalAudioFormat(), mixer.mSampleRate, mixer.mChannels);
}

QvxResult AudioStage::link(Chain& chain, int channels)
{
    if (hasAudioMixer(mFeature)) {
        // Converters with nothing to do are passthrough.
        addMixMatrix(chain, channels, mFeature.mAudio.mValue.mMixer.mValue.mChannels);
        chain.add("audioconvert");
        chain.add("audioresample");
        chain.addCaps(createCaps());
    }
    GstElement* const input = chain.add("valve");
    if (!input || !mTee) return CREATE_FAILED;
    g_object_set(input, "drop", TRUE, nullptr);
    DataFlow::addProbe(padOf(input, "sink").get(), GST_PAD_PROBE_TYPE_EVENT_UPSTREAM, dropReconfigure);

    const std::lock_guard lock(mLock);
    if (!hasAudioMixer(mFeature) && !mInputs.empty()) disconnect(mInputs.back());
    mInputs.push_back(input);
    if (mMixer || !hasAudioMixer(mFeature)) connect(input);
    setSilenceBlock(true);
    return SUCCESS;
}

void AudioStage::unlink(GstElement* input)
{
    const std::lock_guard lock(mLock);
    if (!std::erase(mInputs, input)) return;
    setSilenceBlock(!mInputs.empty());
    disconnect(input);
    if (!hasAudioMixer(mFeature) && !mInputs.empty()) connect(mInputs.back());
}

void AudioStage::connect(GstElement* input)
{
    const GstPtr<GstPad> output = padOf(input, "src");
    if (gst_pad_is_linked(output.get())) return;
    const GstPtr<GstPad> target(mMixer ? gst_element_request_pad_simple(mMixer, "sink_%u")
                                       : gst_element_get_static_pad(mTee, "sink"));
    if (target && gst_pad_link(output.get(), target.get()) == GST_PAD_LINK_OK)
        g_object_set(input, "drop", FALSE, nullptr);
    else
        QVX_LOG(WARNING, "Failed to link an audio source.");
}

void AudioStage::disconnect(GstElement* input)
{
    g_object_set(input, "drop", TRUE, nullptr);
    const GstPtr<GstPad> output = padOf(input, "src"), sink = padOf(input, "sink");
    const GstPtr<GstPad> target(gst_pad_get_peer(output.get()));
    if (!target) return;
    if (mMixer)
        releaseMixerPad(mMixer, target.get());
    else
        gst_pad_unlink(output.get(), target.get());
    // A buffer in flight fails now. The valve hides that only while it is closed, so wait for it.
    GST_PAD_STREAM_LOCK(sink.get());
    GST_PAD_STREAM_UNLOCK(sink.get());
}

void AudioStage::update()
{
    const bool needed = mRunning && mDemanded;
    if (needed && !mMixer && !startMixer()) QVX_LOG(ERROR, "Failed to create audio mixer graph.");
    if (!needed && mMixer) stopMixer();
}

bool AudioStage::startMixer()
{
    Chain chain(mPipeline);
    GstElement* const source = chain.add("audiotestsrc");
    chain.addCaps(createCaps());
    GstElement* const mixer = chain.add("audiomixer");
    if (!chain.addCaps(createCaps()) || !chain.link(mTee)) {
        chain.drop();
        return false;
    }
    g_object_set(source, "is-live", TRUE, "wave", silence, nullptr);
    setSilenceBlock(false); // until the inputs are connected, or the mix begins with a long silence
    followBlockSize(source, mSilenceBlock);
    removeGapMark(source);
    g_object_set(mixer, "start-time-selection", startWithFirstBuffer, "min-upstream-latency", arrivalReserve,
                 "discont-wait", resyncTime, "latency", mLatency, nullptr);
    mFeed.publishFrom(padOf(mixer, "src").get(), latencyOfMixer);
    mMixer = mixer;
    mMixerElements = chain.elements();
    chain.play();
    for (GstElement* input : mInputs) connect(input);
    setSilenceBlock(!mInputs.empty());
    return true;
}

// Silence arrives a block ahead of time, so on its own it must come in blocks as short as the mixer's. Once
// an input paces the mixer, longer blocks save two threads most of their wake-ups.
void AudioStage::setSilenceBlock(bool hasInputs)
{
    const int milliseconds = hasInputs ? 50 : 10;
    *mSilenceBlock = mFeature.mAudio.mValue.mMixer.mValue.mSampleRate * milliseconds / 1000;
}

void AudioStage::stopMixer()
{
    for (GstElement* input : mInputs) g_object_set(input, "drop", TRUE, nullptr);
    // Stop from downstream, before unlinking, so that no element blocks or reports an error.
    for (GstElement* element : mMixerElements | std::views::reverse)
        gst_element_set_state(element, GST_STATE_NULL);
    for (GstElement* input : mInputs) disconnect(input);
    for (GstElement* element : mMixerElements) GstHelper::dropElement(element);
    mMixerElements.clear();
    mMixer = nullptr;
}

} // namespace QVXSDK::Graph
