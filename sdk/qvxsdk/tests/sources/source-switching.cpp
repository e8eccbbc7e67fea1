// In real time: effects are switched 200 times while the camera is recorded, and no frame is missing.
#include "source-graph.h"
#include "tests/harness/media.h"
#include "tests/harness/process.h"
#include <mutex>
#include <qvxsdk/Source/Processor/Video/QvxVideoProcessorParam.h>

using namespace tests;
using namespace Source::Processor;
using namespace Source::Processor::Video;

namespace {

constexpr QvxResolution size{640, 480}; // one that the harness's camera has

// The timestamps of the frames that a source delivers to its graph.
struct Times {
    explicit Times(const RunningGraph& graph)
    {
        GstElement* const pipeline = GraphImpl::of(&graph.graph)->findSource(graph.id)->getPipeline();
        GstIterator* const sinks =
            gst_bin_iterate_all_by_element_factory_name(GST_BIN(pipeline), "proxysink");
        GValue sink = G_VALUE_INIT;
        EXPECT_EQ(gst_iterator_next(sinks, &sink), GST_ITERATOR_OK);
        pad = gst_element_get_static_pad(GST_ELEMENT(g_value_get_object(&sink)), "sink");
        g_value_unset(&sink);
        gst_iterator_free(sinks);
        probe = gst_pad_add_probe(
            pad, GST_PAD_PROBE_TYPE_BUFFER,
            [](GstPad*, GstPadProbeInfo* info, gpointer data) {
                auto& self = *static_cast<Times*>(data);
                const std::lock_guard guard(self.lock);
                self.times.push_back(GST_BUFFER_PTS(GST_PAD_PROBE_INFO_BUFFER(info)));
                return GST_PAD_PROBE_OK;
            },
            this, nullptr);
    }
    GstClockTime longestGap()
    {
        const std::lock_guard guard(lock);
        GstClockTime longest = 0;
        for (std::size_t i = 1; i < times.size(); ++i) {
            EXPECT_TRUE(GST_CLOCK_TIME_IS_VALID(times[i]));
            longest = std::max(longest, times[i] - times[i - 1]);
        }
        return longest;
    }
    ~Times()
    {
        gst_pad_remove_probe(pad, probe);
        gst_object_unref(pad);
    }

    std::mutex lock;
    std::vector<GstClockTime> times;
    GstPad* pad;
    gulong probe;
};

int record(QvxGraph& graph, const std::filesystem::path& file)
{
    Encoder::QvxEncoderParam encoder;
    encoder.mVideoProfile.mEncoder = Encoder::VIDEO_ENCODER_H264_SOFTWARE;
    encoder.mVideoProfile.mResultion = size;
    encoder.mVideoProfile.mBitrate = 2000;
    encoder.mVideoProfile.mFrameRate = {60, 1};
    encoder.mVideoProfile.mKeyFrameInterval = 120;
    encoder.mAudioProfile = {Encoder::AUDIO_ENCODER_AAC, 48000, 2, 128000};
    int encoderId = -1, id = -1;
    EXPECT_EQ(graph.createEncoder(encoder, encoderId), SUCCESS);
    Sink::QvxRecordParam param;
    param.mFileFormat = Sink::RECORD_FORMAT_MP4;
    param.mOutputPath.setString(file.wstring().c_str());
    EXPECT_EQ(graph.addRecord(param, encoderId, id), SUCCESS);
    return id;
}

} // namespace

TEST(VideoEffectsLive, AreSwitched200TimesWhileRecording)
{
    RunningGraph shown(cameraSource(devices().at(0), VIDEO_FORMAT_YUY2, size), size);
    ASSERT_TRUE(shown.moves());
    const vc::harness::Folder folder;
    const int recordId = record(shown.graph, folder / "effects.mp4");
    QvxVideoProcessorParam off, on;
    QvxVideoBlurProcessor blur;
    blur.strength = 1;
    EXPECT_EQ(on.enableProcessor(blur), QVXSDK::SUCCESS);
    std::this_thread::sleep_for(1s);
    {
        Times seen(shown);
        for (int i = 0; i < 200; ++i) {
            ASSERT_EQ(shown.controller().setVideoProcessorParam(on), SUCCESS);
            std::this_thread::sleep_for(10ms);
            ASSERT_EQ(shown.controller().setVideoProcessorParam(off), SUCCESS);
        }
        std::printf("%zu pictures, the longest gap is %.1f ms\n", seen.times.size(),
                    double(seen.longestGap()) / GST_MSECOND);
        EXPECT_LT(seen.longestGap(), 2.5 * GST_SECOND / 60);
    }
    EXPECT_EQ(shown.graph.removeRecord(recordId), SUCCESS);
    const vc::harness::Media file(folder / "effects.mp4");
    EXPECT_LT(file.longestGap(file.video()), 2.5 / 60);
    EXPECT_NEAR(file.video().frames, file.video().duration * 60, 2);
}
