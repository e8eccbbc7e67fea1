#include "test-source.h"
#include "platform/tsan.h"
#include "qvxsdk/AppSrc.h"
#include "qvxsdk/Chain.h"
#include "qvxsdk/Graph/TeeBranch.h"
#include "qvxsdk/GstHelper.h"
#include <condition_variable>
#include <gst/app/gstappsink.h>
#include <gst/video/video.h>
#include <map>
#include <memory>
#include <mutex>
#include <qvxsdk/QvxCore.h>

namespace tests {

std::atomic<bool> sourcesFail = false;
std::atomic<int> sourcesAlive = 0;
std::atomic<int> screensMade = 0;
std::atomic<int> cameraPattern = redPattern;

namespace {

using Source::BaseSource;
using Source::SourceArguments;

std::string textureCaps(QvxResolution size, QvxFrameRate rate)
{
    return "video/x-raw(memory:D3D11Memory), format=BGRA, width=" + std::to_string(size.mWidth) +
           ", height=" + std::to_string(size.mHeight) + ", framerate=" + std::to_string(rate.mNumerator) +
           "/" + std::to_string(rate.mDenominator);
}

class SmallSource : public BaseSource {
public:
    explicit SmallSource(const SourceArguments& arguments)
        : BaseSource(arguments.pipelineName, true, false), mSourceId(arguments.sourceId)
    {
        ++sourcesAlive;
    }
    ~SmallSource() override { --sourcesAlive; }
    int getSourceId() const override { return mSourceId; }
    void attachProxySrc(GstElement* proxysrc) override
    {
        g_object_set(proxysrc, "proxysink", mSink, nullptr);
    }

protected:
    int prerunPipeline() override { return sourcesFail ? FAILED : SUCCESS; }
    const int mSourceId;
    GstElement* mSink = nullptr;
};

// A red picture, which other sources may refer to.
class Camera : public SmallSource {
public:
    explicit Camera(const SourceArguments& arguments)
        : SmallSource(arguments),
          mProperty(*static_cast<const Source::QvxVideoSourceProperty*>(arguments.property))
    {
    }
    void addReferenceProxyBranch(const void* reference, GstElement* proxysrc) override
    {
        Chain chain(getPipeline());
        GstElement* const sink = chain.add("proxysink");
        chain.play();
        g_object_set(proxysrc, "proxysink", sink, nullptr);
        EXPECT_TRUE(linkToTee(mTee, sink));
        EXPECT_TRUE(mReferences.emplace(reference, sink).second);
    }
    void removeReference(const void* reference) override
    {
        const auto found = mReferences.find(reference);
        if (found == mReferences.end()) return;
        unlinkFromTee(found->second);
        GstHelper::dropElement(found->second);
        mReferences.erase(found);
    }
    ~Camera() override { destroyPipeline(); }
    const Source::QvxSourceProperty& getProperty() const override { return mProperty; }
    bool hasVideo() const override { return true; }
    bool hasAudio() const override { return false; }
    QvxResolution getResolution() const override { return mProperty.mResolution; }
    QvxFrameRate getFrameRate() const override { return mProperty.mFrameRate; }

private:
    int implementPipeline() override
    {
        Chain chain(getPipeline());
        GstElement* const source = chain.add("d3d11testsrc");
        chain.addCaps(parseCaps(textureCaps(mProperty.mResolution, mProperty.mFrameRate)));
        mTee = chain.add("tee");
        mSink = chain.add("proxysink");
        if (!chain.isComplete()) return CREATE_FAILED;
        g_object_set(source, "is-live", TRUE, "pattern", cameraPattern.load(), nullptr);
        return SUCCESS;
    }
    const Source::QvxVideoSourceProperty mProperty;
    GstElement* mTee = nullptr;
    std::map<const void*, GstElement*> mReferences;
};

// A screen that is red, and is built anew whenever somebody says that it changed.
class Screen : public SmallSource {
public:
    explicit Screen(const SourceArguments& arguments)
        : SmallSource(arguments),
          mProperty(*static_cast<const Source::QvxScreenSourceProperty*>(arguments.property))
    {
        ++screensMade;
    }
    ~Screen() override { destroyPipeline(); }
    const Source::QvxSourceProperty& getProperty() const override { return mProperty; }
    bool hasVideo() const override { return true; }
    bool hasAudio() const override { return false; }

private:
    int implementPipeline() override
    {
        Chain chain(getPipeline());
        GstElement* const source = chain.add("d3d11testsrc");
        chain.addCaps(parseCaps(textureCaps(mProperty.mScreen.mResolution, mProperty.mFrameRate)));
        mSink = chain.add("proxysink");
        if (!chain.isComplete()) return CREATE_FAILED;
        g_object_set(source, "is-live", TRUE, "pattern", redPattern, nullptr);
        return SUCCESS;
    }
    const Source::QvxScreenSourceProperty mProperty;
};

class Reference : public SmallSource {
public:
    explicit Reference(const SourceArguments& arguments)
        : SmallSource(arguments),
          mProperty(*static_cast<const Source::QvxReferenceSourceProperty*>(arguments.property)),
          mOther(arguments.otherGraph)
    {
        EXPECT_TRUE(arguments.takeVideo);
    }
    ~Reference() override { destroyPipeline(); }
    const Source::QvxSourceProperty& getProperty() const override { return mProperty; }
    bool hasVideo() const override { return true; }
    bool hasAudio() const override { return false; }

private:
    int implementPipeline() override
    {
        Chain chain(getPipeline());
        GstElement* const source = chain.addProxySrc(3);
        mSink = chain.add("proxysink");
        if (!chain.isComplete()) return CREATE_FAILED;
        mOther->addReferenceProxy(mProperty.mSourceId, this, source);
        return SUCCESS;
    }
    int predestroyPipeline() override
    {
        if (getState() != NotCreated && GraphAccess::isGraphAlive(mProperty.mGraph))
            mOther->releaseReferenceSource(mProperty.mSourceId, this);
        return SUCCESS;
    }
    const Source::QvxReferenceSourceProperty mProperty;
    GraphAccess* const mOther;
};

class Microphone : public SmallSource {
public:
    explicit Microphone(const SourceArguments& arguments)
        : SmallSource(arguments),
          mProperty(*static_cast<const Source::QvxAudioSourceProperty*>(arguments.property))
    {
    }
    ~Microphone() override { destroyPipeline(); }
    const Source::QvxSourceProperty& getProperty() const override { return mProperty; }
    bool hasVideo() const override { return false; }
    bool hasAudio() const override { return true; }
    int getChannels() const override { return mProperty.mChannels; }

private:
    int implementPipeline() override
    {
        Chain chain(getPipeline());
        GstElement* const source = chain.add("audiotestsrc");
        chain.addCaps(parseCaps("audio/x-raw, format=F32LE, layout=interleaved, rate=48000, channels=" +
                                std::to_string(mProperty.mChannels)));
        mSink = chain.add("proxysink");
        if (!chain.isComplete()) return CREATE_FAILED;
        g_object_set(source, "is-live", TRUE, "samplesperbuffer", 480, nullptr);
        return SUCCESS;
    }
    const Source::QvxAudioSourceProperty mProperty;
};

class ShownGraph : public SmallSource {
public:
    explicit ShownGraph(const SourceArguments& arguments)
        : SmallSource(arguments),
          mProperty(*static_cast<const Source::QvxGraphSourceProperty*>(arguments.property)),
          mOther(arguments.otherGraph), mVideo(arguments.takeVideo), mAudio(arguments.takeAudio)
    {
    }
    ~ShownGraph() override { destroyPipeline(); }
    const Source::QvxSourceProperty& getProperty() const override { return mProperty; }
    bool hasVideo() const override { return mVideo; }
    bool hasAudio() const override { return mAudio; }
    void attachAudioProxySrc(GstElement* proxysrc) override
    {
        g_object_set(proxysrc, "proxysink", mAudioSink, nullptr);
    }

private:
    GstElement* addBranch(GstElement*& sink)
    {
        Chain chain(getPipeline());
        GstElement* const source = chain.add("appsrc");
        sink = chain.add("proxysink");
        g_object_set(source, "is-live", TRUE, "format", GST_FORMAT_TIME, "do-timestamp", TRUE, nullptr);
        return source;
    }
    int implementPipeline() override
    {
        int result = SUCCESS;
        if (mVideo) {
            mVideoSource = addBranch(mSink);
            QvxResolution size;
            QvxFrameRate rate;
            const auto push = [](GstSample* sample, void* user) {
                GstElement* const source = vc::takeBack(static_cast<ShownGraph*>(user))->mVideoSource;
                pushNow(source, sample);
            };
            result = mOther->addGraphVideoSink(VIDEO_FORMAT_BGRA, size, rate, push, vc::handOver(this),
                                               mVideoSinkId);
        }
        if (result == SUCCESS && mAudio)
            result = mOther->addGraphAudioSink(addBranch(mAudioSink), mAudioSinkId);
        return result;
    }
    int predestroyPipeline() override
    {
        if (GraphAccess::isGraphAlive(mProperty.mGraph)) {
            if (mVideoSinkId >= 0) mOther->removeGraphVideoSink(mVideoSinkId);
            if (mAudioSinkId >= 0) mOther->removeGraphAudioSink(mAudioSinkId);
        }
        mVideoSinkId = mAudioSinkId = -1;
        return SUCCESS;
    }

    const Source::QvxGraphSourceProperty mProperty;
    GraphAccess* const mOther;
    const bool mVideo, mAudio;
    GstElement* mVideoSource = nullptr;
    GstElement* mAudioSink = nullptr;
    int mVideoSinkId = -1, mAudioSinkId = -1;
};

// GStreamer and the SDK run as long as the tests do.
class Sdk : public testing::Environment {
    void SetUp() override { QvxCore::init(Log::LOG_LEVEL_WARNING, Log::LOG_TYPE_REALTIME, nullptr); }
    void TearDown() override
    {
        EXPECT_EQ(sourcesAlive, 0);
        QvxCore::uninit();
    }
};
const auto* const sdk = testing::AddGlobalTestEnvironment(new Sdk);

} // namespace

QvxGraphFeature makeFeature(QvxResolution size, unsigned rate)
{
    QvxGraphFeature feature;
    feature.mAudio.mEnabled = feature.mAudio.mValue.mMixer.mEnabled = true;
    feature.mVideo.mEnabled = feature.mVideo.mValue.mMixer.mEnabled = true;
    auto& mixer = feature.mVideo.mValue.mMixer.mValue;
    mixer.mResolution = size;
    mixer.mFrameRate = {rate, 1};
    mixer.mBackground.mColor = {0, 0, 255, 255};
    return feature;
}

Source::QvxVideoSourceProperty camera(QvxResolution size, unsigned rate)
{
    Source::QvxVideoSourceProperty property;
    property.mResolution = size;
    property.mFrameRate = {rate, 1};
    return property;
}

Source::QvxAudioSourceProperty microphone(int channels)
{
    Source::QvxAudioSourceProperty property;
    property.mChannels = channels;
    property.mSampleRate = 48000;
    return property;
}

Source::QvxScreenSourceProperty screen(QvxResolution size)
{
    Source::QvxScreenSourceProperty property;
    property.mScreen.mResolution = size;
    property.mFrameRate = {60, 1};
    return property;
}

Source::QvxReferenceSourceProperty reference(QvxGraph& graph, int sourceId)
{
    Source::QvxReferenceSourceProperty property;
    property.mGraph = &graph;
    property.mSourceId = sourceId;
    return property;
}

Source::QvxGraphSourceProperty graphSource(QvxGraph& shown, bool video, bool audio)
{
    Source::QvxGraphSourceProperty property;
    property.mGraph = &shown;
    property.mVideo = video;
    property.mAudio = audio;
    return property;
}

Flow::Flow(GstElement* element, const char* pad) : mPad(gst_element_get_static_pad(element, pad))
{
    const auto passed = [](GstPad*, GstPadProbeInfo*, gpointer data) {
        auto* const self = static_cast<Flow*>(vc::takeBack(data));
        const gint64 now = g_get_monotonic_time();
        const gint64 last = self->mLast.exchange(now);
        if (last) self->mPauseMs = std::max(self->mPauseMs.load(), int((now - last) / 1000));
        ++self->mCount;
        return GST_PAD_PROBE_OK;
    };
    mProbe = gst_pad_add_probe(mPad, GST_PAD_PROBE_TYPE_BUFFER, passed, vc::handOver(this), nullptr);
}

Flow::~Flow()
{
    gst_pad_remove_probe(mPad, mProbe);
    gst_object_unref(mPad);
}

namespace {

struct Grab {
    std::mutex lock;
    std::condition_variable done;
    Picture picture;
};

Picture pictureOf(GstBuffer* buffer, GstCaps* caps)
{
    GstVideoInfo video;
    gst_video_info_from_caps(&video, caps);
    GstVideoFrame frame;
    gst_video_frame_map(&frame, &video, buffer, GST_MAP_READ);
    Picture picture{GST_VIDEO_FRAME_WIDTH(&frame), GST_VIDEO_FRAME_HEIGHT(&frame), {}};
    for (int y = 0; y < picture.height; ++y) {
        const auto* const row = reinterpret_cast<const std::uint32_t*>(
            static_cast<const char*>(GST_VIDEO_FRAME_PLANE_DATA(&frame, 0)) +
            std::ptrdiff_t(y) * GST_VIDEO_FRAME_PLANE_STRIDE(&frame, 0));
        picture.pixels.insert(picture.pixels.end(), row, row + picture.width);
    }
    gst_video_frame_unmap(&frame);
    return picture;
}

GstPadProbeReturn copyFrame(GstPad* pad, GstPadProbeInfo* info, gpointer data)
{
    const std::shared_ptr<Grab>& grab = *static_cast<std::shared_ptr<Grab>*>(vc::takeBack(data));
    GstCaps* const caps = gst_pad_get_current_caps(pad);
    std::lock_guard guard(grab->lock);
    grab->picture = pictureOf(GST_PAD_PROBE_INFO_BUFFER(info), caps);
    gst_caps_unref(caps);
    grab->done.notify_all();
    return GST_PAD_PROBE_REMOVE;
}

} // namespace

Picture grab(GstElement* element)
{
    const auto grab = std::make_shared<Grab>();
    GstPad* const pad = gst_element_get_static_pad(element, "sink");
    gst_pad_add_probe(pad, GST_PAD_PROBE_TYPE_BUFFER, copyFrame,
                      vc::handOver(new std::shared_ptr<Grab>(grab)),
                      [](gpointer data) { delete static_cast<std::shared_ptr<Grab>*>(data); });
    gst_object_unref(pad);
    std::unique_lock guard(grab->lock);
    EXPECT_TRUE(grab->done.wait_for(guard, std::chrono::seconds(5), [&] { return grab->picture.width; }));
    return std::move(grab->picture);
}

Picture readPicture(const std::string& path)
{
    const std::string line = "filesrc location=\"" + path +
                             "\" ! decodebin ! videoconvert ! video/x-raw,format=BGRA ! appsink name=sink";
    GstElement* const pipeline = gst_parse_launch(line.c_str(), nullptr);
    GstElement* const sink = gst_bin_get_by_name(GST_BIN(pipeline), "sink");
    gst_element_set_state(pipeline, GST_STATE_PLAYING);
    Picture picture;
    if (GstSample* const sample = gst_app_sink_try_pull_sample(GST_APP_SINK(sink), 5 * GST_SECOND)) {
        picture = pictureOf(gst_sample_get_buffer(sample), gst_sample_get_caps(sample));
        gst_sample_unref(sample);
    }
    gst_element_set_state(pipeline, GST_STATE_NULL);
    gst_object_unref(sink);
    gst_object_unref(pipeline);
    return picture;
}

std::uint32_t waitForColour(GstElement* element, int x, int y, std::uint32_t colour)
{
    const gint64 end = g_get_monotonic_time() + 2 * slower * G_USEC_PER_SEC;
    std::uint32_t seen;
    do seen = grab(element).at(x, y);
    while (seen != colour && g_get_monotonic_time() < end);
    return seen;
}

} // namespace tests

// In place of the SDK's own factory: see CMakeLists.txt.
extern "C" QVXSDK::Source::BaseSource* __wrap__ZN6QVXSDK6Source12createSourceERKNS0_15SourceArgumentsE(
    const QVXSDK::Source::SourceArguments& arguments)
{
    switch (arguments.property->mType) {
    case QVXSDK::Source::SOURCE_TYPE_VIDEO:
        return new tests::Camera(arguments);
    case QVXSDK::Source::SOURCE_TYPE_AUDIO:
        return new tests::Microphone(arguments);
    case QVXSDK::Source::SOURCE_TYPE_SCREEN:
        return new tests::Screen(arguments);
    case QVXSDK::Source::SOURCE_TYPE_GRAPH:
        return new tests::ShownGraph(arguments);
    case QVXSDK::Source::SOURCE_TYPE_REFERENCE:
        return new tests::Reference(arguments);
    default:
        return nullptr;
    }
}
