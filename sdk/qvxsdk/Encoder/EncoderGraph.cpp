#include "qvxsdk/Encoder/EncoderGraph.h"
#include "platform/tsan.h"
#include "qvxsdk/Encoder/EncoderTable.h"
#include "qvxsdk/Log/Logger.h"
#include "qvxsdk/Pipeline/Chain.h"
#include "qvxsdk/Pipeline/GstHelper.h"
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
constexpr unsigned waitingSounds = 200; // of about 10 ms
constexpr auto watchInterval = std::chrono::milliseconds(250);

// What happens to the samples that reach an appsink.
struct Tap {
    std::function<void(GstSample*)> take;
    std::function<void()> end;
};

void connectTap(GstElement* appsink, Tap tap)
{
    g_object_set(appsink, "sync", FALSE, "async", FALSE, "enable-last-sample", FALSE, nullptr);
    GstAppSinkCallbacks callbacks{};
    callbacks.new_sample = [](GstAppSink* from, gpointer data) {
        if (GstSample* const sample = gst_app_sink_pull_sample(from)) {
            vc::TakenOver<Tap>(data)->take(sample);
            gst_sample_unref(sample);
        }
        return GST_FLOW_OK;
    };
    callbacks.eos = [](GstAppSink*, gpointer data) { vc::TakenOver<Tap>(data)->end(); };
    gst_app_sink_set_callbacks(GST_APP_SINK(appsink), &callbacks, vc::handOver(new Tap(std::move(tap))),
                               [](gpointer data) { delete vc::takeBack(static_cast<Tap*>(data)); });
}

GstElement* addAppSrc(Chain& chain)
{
    GstElement* const source = chain.add("appsrc");
    if (source) g_object_set(source, "format", GST_FORMAT_TIME, "max-bytes", guint64{0}, nullptr);
    return source;
}

// The profile that was asked for, or what an encoder can do below it.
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
    destroyPipeline();
}

void EncoderGraph::setAdvancedParam(const QvxAdvancedNVENCParam& param)
{
    if (!mAdvanced) mAdvanced.emplace(mParam.mVideoProfile.mEncoder);
    mAdvanced->mPreset = param.mPreset;
    mAdvanced->mTune = param.mTune;
    mAdvanced->mMultiPass = param.mMultiPass;
}

int EncoderGraph::implementPipeline()
{
    const QvxFrameRate rate = mInput.rate;
    mCounters = std::make_shared<Counters>();
    mCuts = std::make_unique<PauseCuts>(
        rate.mNumerator ? gst_util_uint64_scale(GST_SECOND, rate.mDenominator, rate.mNumerator) : 0);
    int result = mInput.video ? createVideoBranch() : SUCCESS;
    if (result == SUCCESS && mInput.audio) result = createAudioBranch();
    if (result != SUCCESS) postdestroyPipeline();
    return result;
}

int EncoderGraph::createVideoBranch()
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
    mVideoEncoder = EncoderTable::create(*row, profile, rate, mAdvanced ? &*mAdvanced : nullptr);
    if (!mVideoEncoder) return CREATE_FAILED;
    const auto arrives = [](GstPad*, GstPadProbeInfo* info, gpointer self) {
        vc::TakenOver<EncoderGraph>(self)->onPicture(GST_BUFFER_PTS(GST_PAD_PROBE_INFO_BUFFER(info)));
        return GST_PAD_PROBE_OK;
    };
    GstPad* const entry = gst_element_get_static_pad(mVideoEncoder, "sink");
    gst_pad_add_probe(entry, GST_PAD_PROBE_TYPE_BUFFER, arrives, vc::handOver(this), nullptr);
    gst_object_unref(entry);

    const GstClockTime inputDuration =
        mInput.rate.mNumerator
            ? gst_util_uint64_scale(GST_SECOND, mInput.rate.mDenominator, mInput.rate.mNumerator)
            : 0;
    mVideoLine = std::make_unique<VideoLine>(*mCuts, appsrc, inputDuration, rate, *mCounters);
    connectTap(appsink,
               {[this](GstSample* sample) { mVideoLine->take(sample); }, [this] { mVideoLine->end(); }});
    return finishBranch(output, mVideoEncoder, row->codec,
                        row->codec == MEDIA_CODEC_H264 ? profileField(profile.mH264Profile) : "", Video);
}

// From what the graph delivers to what the encoder wants. The video tee graph has done most of it already.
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
    // Black bars, where it would otherwise be left to the player to stretch the picture.
    if (scales && profile.mKeepSourceAspectRatio) caps += ", pixel-aspect-ratio=1/1";
    chain.addCaps(parseCaps(caps));
    chain.add(GstHelper::getDownloadName(api));
}

int EncoderGraph::createAudioBranch()
{
    const QvxAudioEncoderProfile& profile = mParam.mAudioProfile;
    const AudioEncoderRow* const row = EncoderTable::find(profile.mEncoder);
    if (!row) {
        QVX_LOG(WARNING, "Audio encoder %d is not supported", profile.mEncoder);
        return NOT_SUPPORTED;
    }
    Chain input(getPipeline());
    mAudioInput = input.addProxySrc(waitingSounds);
    input.add("audioconvert");
    input.addCaps(parseCaps("audio/x-raw, format=F32LE, layout=interleaved"));
    GstElement* const appsink = input.add("appsink");

    Chain output(getPipeline());
    GstElement* const appsrc = addAppSrc(output);
    output.add("audioconvert");
    output.add("audioresample");
    output.addCaps(parseCaps("audio/x-raw, rate=" + std::to_string(profile.mSampleRate) +
                             ", channels=" + std::to_string(profile.mChannel)));
    if (!input.isComplete() || !output.isComplete()) return CREATE_FAILED;
    GstElement* const encoder = EncoderTable::create(*row, profile);
    if (!encoder) return CREATE_FAILED;

    mAudioDelay = gst_util_uint64_scale(row->delay, GST_SECOND, profile.mSampleRate);
    mAudioLine = std::make_unique<SoundLine>(*mCuts, appsrc);
    connectTap(appsink,
               {[this](GstSample* sample) { mAudioLine->take(sample); }, [this] { mAudioLine->end(); }});
    return finishBranch(output, encoder, row->codec, "", Audio);
}

int EncoderGraph::finishBranch(Chain& chain, GstElement* encoder, QvxMediaCodec codec,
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

// Encoders may put their stream's start anywhere; its segment tells where it belongs.
void EncoderGraph::deliver(Stream stream, GstSample* sample)
{
    GstClockTime time = 0;
    const int sign = gst_segment_to_running_time_full(gst_sample_get_segment(sample), GST_FORMAT_TIME,
                                                      GST_BUFFER_PTS(gst_sample_get_buffer(sample)), &time);
    if (!sign) return;
    const GstClockTimeDiff delay = stream == Audio ? mAudioDelay : 0;
    std::unique_lock lock(mLock);
    const auto outputs = mOutputs;
    const bool isKey = !GST_BUFFER_FLAG_IS_SET(gst_sample_get_buffer(sample), GST_BUFFER_FLAG_DELTA_UNIT);
    if (stream == Video && isKey && mKeyFrameEntered && time >= mKeyFrame) mKeyFrame = GST_CLOCK_TIME_NONE;
    lock.unlock();
    for (const auto& output : outputs) output->push(stream, sample, sign * GstClockTimeDiff(time) - delay);
}

std::vector<std::shared_ptr<EncodedOutput>> EncoderGraph::outputs() const
{
    std::lock_guard lock(mLock);
    return mOutputs;
}

// A recording begins with what is shown now, not with what is still on its way from before.
void EncoderGraph::addOutput(const std::shared_ptr<EncodedOutput>& output)
{
    GstClockTime now = getRunningTime();
    const bool isFirst = outputs().empty();
    if (isFirst) mCuts->start(now);
    const bool joins = !isFirst && mCuts->map(now); // a paused one begins with a key frame when it goes on
    std::lock_guard lock(mLock);
    if (joins) output->beginAfter(requestKeyFrame(now));
    mOutputs.push_back(output);
}

void EncoderGraph::removeOutput(const std::shared_ptr<EncodedOutput>& output)
{
    std::lock_guard lock(mLock);
    std::erase(mOutputs, output);
}

GstClockTime EncoderGraph::catchUp()
{
    if (getState() != Running) return 0;
    const GstClockTime now = getRunningTime();
    // A picture may go to a slot that begins up to half of one earlier.
    if (mVideoLine) mVideoLine->waitFor(now + mVideoLine->getStep() / 2);
    if (mAudioLine) mAudioLine->waitFor(now);
    return now;
}

void EncoderGraph::endOutput(EncodedOutput& output, GstClockTime moment, bool goesOn)
{
    // What a paused encoder still holds stays there until it goes on, or ends.
    if (!mCuts || !mCuts->map(moment)) return goesOn ? output.close() : void();
    const auto end = [&](Stream stream, const InputLine* line) {
        if (!line) return;
        const GstClockTime last = line->getLastTime();
        const GstClockTime before = moment - std::min(moment, line->getStep());
        output.endAfter(stream, GST_CLOCK_TIME_IS_VALID(last) ? std::min(before, last) : last);
    };
    end(Video, mVideoLine.get());
    end(Audio, mAudioLine.get());
}

// GStreamer's encoders forget a request while an earlier one is on its way, so both get the same frame.
GstClockTime EncoderGraph::requestKeyFrame(GstClockTime from)
{
    if (GST_CLOCK_TIME_IS_VALID(mKeyFrame)) return mKeyFrame;
    mKeyFrameEntered = false;
    return mKeyFrame = from;
}

// The request names no time: some encoders count theirs from elsewhere, and would take a picture too early.
void EncoderGraph::onPicture(GstClockTime time)
{
    {
        std::lock_guard lock(mLock);
        if (mKeyFrameEntered || !GST_CLOCK_TIME_IS_VALID(mKeyFrame) || time < mKeyFrame) return;
        mKeyFrameEntered = true;
    }
    GstPad* const pad = gst_element_get_static_pad(mVideoEncoder, "src");
    gst_pad_send_event(pad, gst_video_event_new_upstream_force_key_unit(GST_CLOCK_TIME_NONE, TRUE, 0));
    gst_object_unref(pad);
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
    mCuts->resume(getRunningTime());
    std::lock_guard lock(mLock);
    requestKeyFrame(0);
}

void EncoderGraph::getStats(QvxEncoderStats& stats) const
{
    stats.mFrameCount = mCounters->frames;
    stats.mDropCount = mCounters->drops;
}

GstClockTime EncoderGraph::getRunningTime() const
{
    GstClock* const clock = getClock();
    const GstClockTime now = gst_clock_get_time(clock);
    gst_object_unref(clock);
    return now - std::min(now, getBaseTime());
}

int EncoderGraph::postrunPipeline()
{
    mStop = false;
    if (mPaused) mCuts->pause(getRunningTime());
    mWatcher = std::thread([this] { watch(); });
    return SUCCESS;
}

// A source that stands still must not hold up the other one, nor whoever reads the file.
void EncoderGraph::watch()
{
    std::unique_lock lock(mLock);
    while (!mStopped.wait_for(lock, watchInterval, [this] { return mStop; })) {
        lock.unlock();
        const GstClockTime now = getRunningTime();
        const bool video = mVideoLine && mVideoLine->fill(now);
        const bool audio = mAudioLine && mAudioLine->fill(now);
        if (video || audio) {
            QVX_LOG(WARNING, "No %s arrives any more.", video ? "picture" : "sound");
            for (const auto& output : outputs()) output->report(EncodedOutput::Stalled);
        }
        lock.lock();
    }
}

int EncoderGraph::predestroyPipeline()
{
    {
        std::lock_guard lock(mLock);
        mStop = true;
    }
    mStopped.notify_all();
    if (mWatcher.joinable()) mWatcher.join();
    return SUCCESS;
}

int EncoderGraph::postdestroyPipeline()
{
    mVideoLine.reset();
    mAudioLine.reset();
    mCuts.reset();
    mVideoInput = mAudioInput = mVideoEncoder = nullptr;
    return SUCCESS;
}

void EncoderGraph::onBusMessage(GstMessage* message)
{
    if (GST_MESSAGE_TYPE(message) != GST_MESSAGE_ERROR) return;
    QVX_LOG(ERROR, "The encoder has failed: %s", describeError(message).c_str());
    if (mFailed.exchange(true)) return;
    for (const auto& output : outputs()) {
        output->close();
        output->report(EncodedOutput::Failed);
    }
}

} // namespace QVXSDK::Encoder
