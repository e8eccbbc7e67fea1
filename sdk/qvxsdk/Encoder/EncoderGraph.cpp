#include "qvxsdk/Encoder/EncoderGraph.h"
#include "platform/tsan.h"
#include "qvxsdk/Encoder/EncoderTable.h"
#include "qvxsdk/Log/Logger.h"
#include "qvxsdk/Pipeline/Chain.h"
#include "qvxsdk/Pipeline/GstHelper.h"
#include "qvxsdk/Pipeline/MixMatrix.h"
#include "qvxsdk/Util/ToString.h"
#include <algorithm>
#include <functional>
#include <gst/app/gstappsink.h>
#include <gst/video/video.h>

namespace QVXSDK::Encoder {
namespace {

const char logTag[] = "EncoderGraph";
constexpr auto api = Graph::GRAPHICS_API_D3D11;
constexpr unsigned waitingFrames = 30;
constexpr unsigned waitingAudioBuffers = 200; // of about 10 ms
constexpr auto stallCheckInterval = std::chrono::milliseconds(250);

// The callbacks of an appsink.
struct Tap {
    std::function<void(GstSample*)> take;
    std::function<void()> end;
};

void connectTap(GstElement* appsink, Tap tap)
{
    g_object_set(appsink, "sync", FALSE, "async", FALSE, "enable-last-sample", FALSE, nullptr);
    GstAppSinkCallbacks callbacks{};
    callbacks.new_sample = [](GstAppSink* from, gpointer data) {
        if (const GstPtr<GstSample> sample{gst_app_sink_pull_sample(from)})
            vc::tsan::Acquired<Tap>(data)->take(sample.get());
        return GST_FLOW_OK;
    };
    callbacks.eos = [](GstAppSink*, gpointer data) { vc::tsan::Acquired<Tap>(data)->end(); };
    gst_app_sink_set_callbacks(GST_APP_SINK(appsink), &callbacks, vc::tsan::release(new Tap(std::move(tap))),
                               [](gpointer data) { delete vc::tsan::acquire(static_cast<Tap*>(data)); });
}

GstElement* addAppSrc(Chain& chain)
{
    GstElement* const source = chain.add("appsrc");
    if (source) g_object_set(source, "format", GST_FORMAT_TIME, "max-bytes", guint64{0}, nullptr);
    return source;
}

// The requested profile, or a lower one if the encoder lacks it.
std::string profileField(QvxH264Profile profile)
{
    switch (profile) {
    case H264_PROFILE_BASELINE:
        return ", profile={ (string)baseline, (string)constrained-baseline }";
    case H264_PROFILE_CONSTRAINED_BASELINE:
        return ", profile=constrained-baseline";
    case H264_PROFILE_HIGH:
        return ", profile={ (string)high, (string)main, (string)constrained-baseline }";
    default:
        return ", profile={ (string)main, (string)constrained-baseline }";
    }
}

} // namespace

EncoderGraph::EncoderGraph(const std::string& name, const QvxEncoderParam& param, bool tenBit)
    : BasePipeline(name, false, false), mParam(param), mTenBit(tenBit)
{
}

std::unique_ptr<EncoderGraph> EncoderGraph::renew() const
{
    auto next = std::make_unique<EncoderGraph>(getName(), mParam, mTenBit);
    if (mAdvanced) next->setAdvancedParam(*mAdvanced);
    next->mCounters = mCounters;
    return next;
}

EncoderGraph::~EncoderGraph()
{
    endPipeline();
}

void EncoderGraph::setAdvancedParam(const QvxAdvancedNVENCParam& param)
{
    if (!mAdvanced) mAdvanced.emplace(mParam.mVideoProfile.mEncoder);
    mAdvanced->mPreset = param.mPreset;
    mAdvanced->mTune = param.mTune;
    mAdvanced->mMultiPass = param.mMultiPass;
}

QvxResult EncoderGraph::implementPipeline()
{
    const QvxFrameRate rate = mInput.rate;
    mCounters = std::make_shared<Counters>();
    mCuts = std::make_unique<PauseCuts>(
        rate.mNumerator ? gst_util_uint64_scale(GST_SECOND, rate.mDenominator, rate.mNumerator) : 0);
    failOutputsOnError();
    QvxResult result = mInput.video ? createVideoBranch() : SUCCESS;
    if (result == SUCCESS && mInput.audio) result = createAudioBranch();
    if (result != SUCCESS) std::ignore = postdestroyPipeline(); // always succeeds
    return result;
}

QvxResult EncoderGraph::createVideoBranch()
{
    const QvxVideoEncoderProfile& profile = mParam.mVideoProfile;
    const VideoEncoderRow* const row = EncoderTable::find(profile.mEncoder);
    if (!row) {
        QVX_LOG(WARNING, "Video encoder %d is not supported", profile.mEncoder);
        return NOT_SUPPORTED;
    }
    Chain input(getPipeline());
    mVideoInput = input.addProxySrc(waitingFrames);
    addScaler(input);
    GstElement* const appsink = input.add("appsink");

    Chain output(getPipeline());
    GstElement* const appsrc = addAppSrc(output);
    if (!input.isComplete() || !appsrc) return CREATE_FAILED;
    QvxFrameRate rate = profile.mFrameRate.mNumerator ? profile.mFrameRate : mInput.rate;
    if (!rate.mNumerator || !rate.mDenominator) rate = {30, 1};
    const auto encoder = EncoderTable::create(*row, profile, rate, mAdvanced ? &*mAdvanced : nullptr);
    if (!encoder) return CREATE_FAILED;
    mVideoEncoder = encoder.get();
    const auto onBuffer = [](GstPad*, GstPadProbeInfo* info, gpointer self) {
        vc::tsan::Acquired<EncoderGraph>(self)->onFrame(GST_BUFFER_PTS(GST_PAD_PROBE_INFO_BUFFER(info)));
        return GST_PAD_PROBE_OK;
    };
    const GstPtr<GstPad> pad(gst_element_get_static_pad(mVideoEncoder, "sink"));
    gst_pad_add_probe(pad.get(), GST_PAD_PROBE_TYPE_BUFFER, onBuffer, vc::tsan::release(this), nullptr);

    const GstClockTime inputDuration =
        mInput.rate.mNumerator && mInput.isSteady
            ? gst_util_uint64_scale(GST_SECOND, mInput.rate.mDenominator, mInput.rate.mNumerator)
            : 0;
    mVideoLine = std::make_unique<VideoLine>(*mCuts, appsrc, inputDuration, rate, *mCounters);
    connectTap(appsink,
               {[this](GstSample* sample) { mVideoLine->take(sample); }, [this] { mVideoLine->end(); }});
    return finishBranch(output, mVideoEncoder, row->codec,
                        row->codec == MEDIA_CODEC_H264 ? profileField(profile.mH264Profile) : "", Video);
}

// Scales and converts where the video tee graph's output differs from what this encoder needs.
void EncoderGraph::addScaler(Chain& chain) const
{
    const QvxVideoEncoderProfile& profile = mParam.mVideoProfile;
    const VideoEncoderRow* const row = EncoderTable::find(profile.mEncoder);
    const std::string format = mTenBit ? row->tenBitFormat : row->format;
    const bool scales =
        mInput.size.mWidth != profile.mResultion.mWidth || mInput.size.mHeight != profile.mResultion.mHeight;
    if (!scales && mInput.format == format) return;
    chain.add(GstHelper::getUploadName(api));
    if (scales) chain.add("d3d11scale");
    if (mInput.format != format) chain.add(GstHelper::getConvertName(api));
    std::string caps = "video/x-raw" + GstHelper::getMemoryName(api) + ", format=" + format +
                       ", width=" + std::to_string(profile.mResultion.mWidth) +
                       ", height=" + std::to_string(profile.mResultion.mHeight);
    // Square pixels make the scaler add black bars.
    if (scales && profile.mKeepSourceAspectRatio) caps += ", pixel-aspect-ratio=1/1";
    chain.addCaps(parseCaps(caps));
    chain.add(GstHelper::getDownloadName(api));
}

QvxResult EncoderGraph::createAudioBranch()
{
    const QvxAudioEncoderProfile& profile = mParam.mAudioProfile;
    const AudioEncoderRow* const row = EncoderTable::find(profile.mEncoder);
    if (!row) {
        QVX_LOG(WARNING, "Audio encoder %d is not supported", profile.mEncoder);
        return NOT_SUPPORTED;
    }
    Chain input(getPipeline());
    mAudioInput = input.addProxySrc(waitingAudioBuffers);
    input.add("audioconvert");
    // A graph without an audio mixer passes on another source's channels when one is removed.
    input.addCaps(parseCaps("audio/x-raw, format=F32LE, layout=interleaved, channels=" +
                            std::to_string(mInput.channels)));
    GstElement* const appsink = input.add("appsink");

    Chain output(getPipeline());
    GstElement* const appsrc = addAppSrc(output);
    addMixMatrix(output, mInput.channels, profile.mChannel);
    output.add("audioconvert");
    output.add("audioresample");
    output.addCaps(parseCaps("audio/x-raw, rate=" + std::to_string(profile.mSampleRate) +
                             ", channels=" + std::to_string(profile.mChannel)));
    if (!input.isComplete() || !output.isComplete()) return CREATE_FAILED;
    const auto encoder = EncoderTable::create(*row, profile);
    if (!encoder) return CREATE_FAILED;

    mAudioDelay = gst_util_uint64_scale(row->delay, GST_SECOND, profile.mSampleRate);
    mAudioLine = std::make_unique<AudioLine>(*mCuts, appsrc);
    connectTap(appsink,
               {[this](GstSample* sample) { mAudioLine->take(sample); }, [this] { mAudioLine->end(); }});
    // Left to itself, LAME lowers the sample rate at low bit rates.
    return finishBranch(output, encoder.get(), row->codec, ", rate=" + std::to_string(profile.mSampleRate),
                        Audio);
}

QvxResult EncoderGraph::finishBranch(Chain& chain, GstElement* encoder, QvxMediaCodec codec,
                                     const std::string& fields, Stream stream)
{
    const CodecRow& row = EncoderTable::getCodec(codec);
    addElement(encoder);
    if (!chain.link(encoder)) return CREATE_FAILED;
    GstElement* const parser = chain.add(row.parser);
    if (parser && row.repeatsHeaders) g_object_set(parser, "config-interval", -1, nullptr);
    chain.addCaps(parseCaps(row.caps + fields));
    GstElement* const appsink = chain.add("appsink");
    if (!chain.isComplete()) return CREATE_FAILED;
    connectTap(appsink, {[this, stream](GstSample* sample) { deliver(stream, sample); },
                         [this, stream] {
                             for (const auto& output : outputs()) output->end(stream);
                         }});
    return SUCCESS;
}

void EncoderGraph::setInputProxySinks(GstElement* video, GstElement* audio)
{
    if (mVideoInput && video) g_object_set(mVideoInput, "proxysink", video, nullptr);
    if (mAudioInput && audio) g_object_set(mAudioInput, "proxysink", audio, nullptr);
}

// Encoders may offset their timestamps; the segment maps them back to running time.
void EncoderGraph::deliver(Stream stream, GstSample* sample)
{
    GstClockTime time = 0;
    const int sign = gst_segment_to_running_time_full(gst_sample_get_segment(sample), GST_FORMAT_TIME,
                                                      GST_BUFFER_PTS(gst_sample_get_buffer(sample)), &time);
    if (!sign || (stream == Video && mVideoLine->isCopy(time))) return;
    const GstClockTimeDiff delay = stream == Audio ? mAudioDelay : 0;
    std::unique_lock lock(mLock);
    const auto outputs = mOutputs;
    const bool isKey = !GST_BUFFER_FLAG_IS_SET(gst_sample_get_buffer(sample), GST_BUFFER_FLAG_DELTA_UNIT);
    if (stream == Video) mDelivered = sign * GstClockTimeDiff(time);
    if (stream == Video && isKey && mKeyFrameEntered && time >= mKeyFrame) mKeyFrame = GST_CLOCK_TIME_NONE;
    lock.unlock();
    for (const auto& output : outputs) {
        output->push(stream, sample, sign * GstClockTimeDiff(time) - delay);
        // After a reconnection or a drop, the next regular key frame may be many seconds away.
        GstClockTime from = time;
        if (stream == Audio || !output->needsKeyFrame(from)) continue;
        std::lock_guard guard(mLock);
        requestKeyFrame(from);
    }
}

std::vector<std::shared_ptr<EncodedOutput>> EncoderGraph::outputs() const
{
    std::lock_guard lock(mLock);
    return mOutputs;
}

// An output starts at the current running time, not with older data that is still in the pipeline.
void EncoderGraph::addOutput(const std::shared_ptr<EncodedOutput>& output)
{
    GstClockTime now = getRunningTime();
    const bool isFirst = outputs().empty();
    if (isFirst) mCuts->start(now);
    const bool joins = !isFirst && mCuts->map(now); // resuming requests a key frame anyway
    std::unique_lock lock(mLock);
    if (joins) output->startAfter(requestKeyFrame(now));
    mOutputs.push_back(output);
    const bool failed = mFailed;
    lock.unlock(); // fail() calls the sink's listener
    if (failed) output->fail();
}

void EncoderGraph::removeOutput(const std::shared_ptr<EncodedOutput>& output)
{
    std::lock_guard lock(mLock);
    std::erase(mOutputs, output);
}

GstClockTime EncoderGraph::catchUp(const std::vector<std::shared_ptr<EncodedOutput>>& ending)
{
    if (getState() != Running) return 0;
    const GstClockTime now = getRunningTime();
    // Before the wait, or the output would also get what arrives meanwhile on the faster of its streams.
    if (GstClockTime end = now; mCuts->map(end))
        for (const auto& output : ending) {
            if (mVideoLine) output->endAfter(Video, end - std::min(end, mVideoLine->getStep()));
            if (mAudioLine) output->endAfter(Audio, end);
        }
    // A frame may go to a slot that starts up to half a frame earlier.
    if (mVideoLine) mVideoLine->waitFor(now + mVideoLine->getStep() / 2);
    if (mAudioLine) mAudioLine->waitFor(now);
    return now;
}

void EncoderGraph::endOutput(EncodedOutput& output, GstClockTime moment, bool keepsRunning)
{
    if (!mCuts || !mCuts->map(moment)) return keepsRunning ? endWhilePaused(output) : void();
    const auto end = [&](Stream stream, const InputLine* line) {
        if (!line) return;
        const GstClockTime last = line->getLastTime();
        const GstClockTime before = moment - std::min(moment, line->getStep());
        output.endAfter(stream, GST_CLOCK_TIME_IS_VALID(last) ? std::min(before, last) : last);
    };
    end(Video, mVideoLine.get());
    end(Audio, mAudioLine.get());
}

// A paused encoder keeps its pending frames until it resumes or ends.
void EncoderGraph::endWhilePaused(EncodedOutput& output)
{
    // An encoder that ignores requests for a key frame could not continue without the copies.
    const auto* const row = EncoderTable::find(mParam.mVideoProfile.mEncoder);
    if (!mVideoLine || !row || row->codec == MEDIA_CODEC_AV1) return output.close();
    output.end(Audio);
    output.endAfter(Video, mVideoLine->getLastTime());
    std::unique_lock lock(mLock);
    const GstClockTimeDiff delivered = mDelivered;
    lock.unlock();
    mVideoLine->pushOut(delivered);
}

// GStreamer's encoders drop a request while an earlier one is pending, so both share one key frame.
GstClockTime EncoderGraph::requestKeyFrame(GstClockTime from)
{
    if (GST_CLOCK_TIME_IS_VALID(mKeyFrame)) return mKeyFrame;
    mKeyFrameEntered = false;
    return mKeyFrame = from;
}

// The event carries no running time: some encoders offset theirs and would pick too early a frame.
void EncoderGraph::onFrame(GstClockTime time)
{
    {
        std::lock_guard lock(mLock);
        if (mKeyFrameEntered || !GST_CLOCK_TIME_IS_VALID(mKeyFrame) || time < mKeyFrame) return;
        if (mVideoLine->isCopy(time)) return;
        mKeyFrameEntered = true;
    }
    const GstPtr<GstPad> pad(gst_element_get_static_pad(mVideoEncoder, "src"));
    gst_pad_send_event(pad.get(), gst_video_event_new_upstream_force_key_unit(GST_CLOCK_TIME_NONE, TRUE, 0));
}

void EncoderGraph::setPaused(bool paused)
{
    if (paused == mPaused) return;
    mPaused = paused;
    if (getState() != Running) return;
    if (paused) {
        mCuts->pause(getRunningTime());
        return;
    }
    // Frames from before the pause may still wait for the encoder.
    const GstClockTime last = mVideoLine ? mVideoLine->getLastTime() : GST_CLOCK_TIME_NONE;
    {
        const std::lock_guard lock(mLock);
        // Also while another one is pending: the frame before the next one may be a copy that no output got.
        mKeyFrame = GST_CLOCK_TIME_NONE;
        requestKeyFrame(GST_CLOCK_TIME_IS_VALID(last) ? last + 1 : 0);
    }
    mCuts->resume(getRunningTime());
}

void EncoderGraph::getStats(QvxEncoderStats& stats) const
{
    stats.mFrameCount = mCounters->frames;
    stats.mDropCount = mCounters->drops;
}

GstClockTime EncoderGraph::getRunningTime() const
{
    const GstPtr<GstClock> clock(getClock());
    const GstClockTime now = gst_clock_get_time(clock.get());
    return now - std::min(now, getBaseTime());
}

QvxResult EncoderGraph::postrunPipeline()
{
    if (mPaused) mCuts->pause(getRunningTime());
    vc::tasks::Queue& timer = mStallTimer.emplace();
    timer.post([this, &timer] {
        while (timer.sleepUntil(vc::tasks::Queue::Clock::now() + stallCheckInterval)) fillStalledInput();
    });
    return SUCCESS;
}

// A stalled input must block neither the other one nor the muxers.
void EncoderGraph::fillStalledInput()
{
    const GstClockTime now = getRunningTime();
    const bool video = mVideoLine && mVideoLine->fill(now);
    const bool audio = mAudioLine && mAudioLine->fill(now);
    if (!video && !audio) return;
    QVX_LOG(WARNING, "The %s input has stalled.", video ? "video" : "audio");
    for (const auto& output : outputs()) output->notify(EncodedOutput::InputStalled);
}

QvxResult EncoderGraph::predestroyPipeline()
{
    mStallTimer.reset();
    return SUCCESS;
}

QvxResult EncoderGraph::postdestroyPipeline()
{
    mVideoLine.reset();
    mAudioLine.reset();
    mCuts.reset();
    mVideoInput = mAudioInput = mVideoEncoder = nullptr;
    return SUCCESS;
}

void EncoderGraph::onBusMessage(GstMessage* message)
{
    if (GST_MESSAGE_TYPE(message) == GST_MESSAGE_ERROR)
        QVX_LOG(ERROR, "The encoder has failed: %s", describeError(message).c_str());
}

// An error is followed by EOS. Handling it on the posting thread keeps the outputs from taking that EOS
// for a regular end.
void EncoderGraph::failOutputsOnError()
{
    const auto onMessage = [](GstBus*, GstMessage* message, gpointer data) {
        if (GST_MESSAGE_TYPE(message) != GST_MESSAGE_ERROR) return GST_BUS_PASS;
        const vc::tsan::Acquired<EncoderGraph> self(data);
        if (!self->mFailed.exchange(true))
            for (const auto& output : self->outputs()) output->fail();
        return GST_BUS_PASS;
    };
    const GstPtr<GstBus> bus(gst_element_get_bus(getPipeline()));
    gst_bus_set_sync_handler(bus.get(), onMessage, vc::tsan::release(this), nullptr);
}

} // namespace QVXSDK::Encoder
