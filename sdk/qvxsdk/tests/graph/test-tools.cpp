#include "test-tools.h"
#include "platform/text/text.h"
#include "qvxsdk/DataFlow/Probe.h"
#include <algorithm>
#include <condition_variable>
#include <gst/app/gstappsink.h>
#include <gst/video/video.h>
#include <memory>
#include <mutex>
#include <qvxsdk/QvxCore.h>

namespace tests {
namespace {

// GStreamer and the SDK run as long as the tests do.
class Sdk : public testing::Environment {
    void SetUp() override
    {
        EXPECT_EQ(QvxCore::init(Log::LOG_LEVEL_WARNING, Log::LOG_TYPE_REALTIME, nullptr), QVXSDK::SUCCESS);
    }
    void TearDown() override { QvxCore::uninit(); }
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

Encoder::QvxEncoderParam encoderParam(int video, int audio)
{
    constexpr unsigned fps = 30;
    Encoder::QvxEncoderParam param;
    param.mVideoProfile.mEncoder = Encoder::QvxVideoEncoder(video);
    param.mVideoProfile.mResultion = {320, 180};
    param.mVideoProfile.mBitrate = 500;
    param.mVideoProfile.mFrameRate = {fps, 1};
    param.mVideoProfile.mKeyFrameInterval = 10 * fps;
    param.mAudioProfile = {Encoder::QvxAudioEncoder(audio), 48000, 2, 128000};
    return param;
}

Sink::QvxRecordParam file(const std::filesystem::path& path, int format)
{
    Sink::QvxRecordParam param;
    param.mFileFormat = format;
    param.mOutputPath.setString(vc::text::toWide(path.string()).c_str());
    return param;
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

Consumer::Consumer(GstElement* tee)
{
    if (std::string(G_OBJECT_TYPE_NAME(tee)) != "GstTee") return;
    mTee = vc::addRef(tee);
    mBranch.reset(gst_element_request_pad_simple(tee, "src_%u"));
    g_signal_emit_by_name(mBranch.get(), "linked", mBranch.get()); // the demand begins with the link
}

Consumer::~Consumer()
{
    if (mBranch && GST_PAD_PARENT(mBranch.get())) gst_element_release_request_pad(mTee.get(), mBranch.get());
}

Flow::Flow(GstElement* element, const char* pad, bool consumes)
    : mPad(gst_element_get_static_pad(element, pad))
{
    const auto passed = [](GstPad*, GstPadProbeInfo*, gpointer data) {
        auto* const self = static_cast<Flow*>(vc::tsan::acquire(data));
        const gint64 now = g_get_monotonic_time();
        const gint64 last = self->mLast.exchange(now);
        if (last) self->mPauseMs = std::max(self->mPauseMs.load(), int((now - last) / 1000));
        ++self->mCount;
        return GST_PAD_PROBE_OK;
    };
    mProbe =
        gst_pad_add_probe(mPad.get(), GST_PAD_PROBE_TYPE_BUFFER, passed, vc::tsan::release(this), nullptr);
    if (consumes) mConsumer.emplace(element);
}

Flow::~Flow()
{
    gst_pad_remove_probe(mPad.get(), mProbe);
    if (GST_PAD_IS_SRC(mPad.get())) return;
    // The stream lock of a sink pad waits for a running probe.
    GST_PAD_STREAM_LOCK(mPad.get());
    GST_PAD_STREAM_UNLOCK(mPad.get());
}

bool Flow::advances(int buffers) const
{
    return waitFor([&, target = count() + buffers] { return count() >= target; });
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

} // namespace

Picture grab(GstElement* element)
{
    const auto grab = std::make_shared<Grab>();
    const GstPtr<GstPad> pad(gst_element_get_static_pad(element, "sink"));
    DataFlow::addProbe(pad.get(), GST_PAD_PROBE_TYPE_BUFFER, [grab](GstPad* pad, GstPadProbeInfo* info) {
        const GstPtr<GstCaps> caps(gst_pad_get_current_caps(pad));
        const std::lock_guard guard(grab->lock);
        grab->picture = pictureOf(GST_PAD_PROBE_INFO_BUFFER(info), caps.get());
        grab->done.notify_all();
        return GST_PAD_PROBE_REMOVE;
    });
    const Consumer consumer(element);
    std::unique_lock guard(grab->lock);
    EXPECT_TRUE(grab->done.wait_for(guard, std::chrono::seconds(30), [&] { return grab->picture.width; }));
    return std::move(grab->picture);
}

Picture readPicture(const std::string& path)
{
    const std::string line = "filesrc location=\"" + path +
                             "\" ! decodebin ! videoconvert ! video/x-raw,format=BGRA ! appsink name=sink";
    const GstPtr<GstElement> pipeline(gst_parse_launch(line.c_str(), nullptr));
    const GstPtr<GstElement> sink(gst_bin_get_by_name(GST_BIN(pipeline.get()), "sink"));
    gst_element_set_state(pipeline.get(), GST_STATE_PLAYING);
    const GstPtr<GstSample> sample(gst_app_sink_try_pull_sample(GST_APP_SINK(sink.get()), 30 * GST_SECOND));
    gst_element_set_state(pipeline.get(), GST_STATE_NULL);
    return sample ? pictureOf(gst_sample_get_buffer(sample.get()), gst_sample_get_caps(sample.get()))
                  : Picture{};
}

std::uint32_t waitForColour(GstElement* element, int x, int y, std::uint32_t colour)
{
    const Consumer consumer(element);
    std::uint32_t seen = 0;
    waitFor([&] { return (seen = grab(element).at(x, y)) == colour; });
    return seen;
}

std::map<std::string, int> liveObjects()
{
    // An answer owns what it names: to free it would free the objects under their owners.
    static auto* const answers = new std::vector<GstStructure*>;
    std::map<std::string, int> objects;
    GList* const tracers = gst_tracing_get_active_tracers();
    for (GList* tracer = tracers; tracer; tracer = tracer->next) {
        GstStructure* list = nullptr;
        g_signal_emit_by_name(tracer->data, "get-live-objects", &list);
        const GValue* const values = list ? gst_structure_get_value(list, "live-objects-list") : nullptr;
        for (guint i = 0; values && i < gst_value_list_get_size(values); ++i) {
            const GstStructure* const entry = gst_value_get_structure(gst_value_list_get_value(values, i));
            const GValue* const object = gst_structure_get_value(entry, "object");
            ++objects[G_VALUE_TYPE_NAME(object)];
        }
        answers->push_back(list);
    }
    g_list_free_full(tracers, gst_object_unref);
    return objects;
}

} // namespace tests
