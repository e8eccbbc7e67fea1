// Video effects that are switched while a camera runs: the picture changes, and none is lost.
#include "qvxsdk/Source/Processor/Video/VideoEffects.h"
#include "source-graph.h"
#include "tests/harness/media.h"
#include "tests/harness/process.h"
#include <qvxsdk/Source/Processor/Video/QvxVideoProcessorParam.h>

using namespace tests;
using namespace Source::Processor;
using namespace Source::Processor::Video;

namespace {

// How far apart neighbouring pixels are: a soft picture has no edges.
int sharpness(const Picture& picture)
{
    int sharpest = 0;
    for (int x = 1; x < picture.width; ++x)
        sharpest = std::max(sharpest, std::abs(int(picture.at(x, picture.height / 4) >> 8 & 255) -
                                               int(picture.at(x - 1, picture.height / 4) >> 8 & 255)));
    return sharpest;
}

// The times of the pictures that a source gives its graph.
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
    encoder.mVideoProfile.mResultion = small;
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

TEST(VideoEffects, AreSwitched200TimesWithoutALoss)
{
    RunningGraph shown(cameraSource(devices().at(0)));
    ASSERT_TRUE(shown.moves());
    const auto& camera = shown.controller();
    QvxVideoProcessorParam off, on;
    QvxVideoBlurProcessor blur;
    blur.strength = 1;
    on.enableProcessor(blur);
    // One without an element is left out, and the others work.
    on.enableProcessor(QvxVideoATANRProcessor());

    const vc::harness::Folder folder;
    const int recordId = record(shown.graph, folder / "effects.mp4");
    const int sharp = sharpness(grab(shown.tee));
    {
        Times seen(shown);
        for (int i = 0; i < 200 / slower; ++i) {
            ASSERT_EQ(camera.setVideoProcessorParam(on), SUCCESS);
            const bool look = i % 20 == 0;
            EXPECT_TRUE(!look || within(patience, [&] { return sharpness(grab(shown.tee)) < sharp / 4; }));
            ASSERT_EQ(camera.setVideoProcessorParam(off), SUCCESS);
            EXPECT_TRUE(!look ||
                        within(patience, [&] { return sharpness(grab(shown.tee)) > sharp * 3 / 4; }));
        }
        EXPECT_LT(seen.longestGap(), 2.5 * GST_SECOND / 60);
    }
    EXPECT_EQ(shown.graph.removeRecord(recordId), SUCCESS);
    const vc::harness::Media file(folder / "effects.mp4");
    EXPECT_LT(file.longestGap(file.video()), 2.5 / 60);
    EXPECT_NEAR(file.video().frames, file.video().duration * 60, 2);
    QvxVideoProcessorParam now;
    EXPECT_EQ(camera.getVideoProcessorParam(now), SUCCESS);
    EXPECT_FALSE(now.isProcessorEnabled(BLUR));
    EXPECT_TRUE(shown.moves());
}

// A source that is added with effects, and a picture of it that is not yet changed by them.
TEST(VideoEffects, AreThereFromTheStart)
{
    auto property = cameraSource(devices().at(0));
    QvxVideoBlurProcessor blur;
    blur.strength = 1;
    property.mProcessorParam.enableProcessor(blur);
    RunningGraph shown(property);
    EXPECT_TRUE(within(patience, [&] { return shown.yellow() != blue; }));
    EXPECT_LT(sharpness(grab(shown.tee)), 40);

    const std::string path = testing::TempDir() + "background.bmp";
    const std::wstring file(path.begin(), path.end());
    EXPECT_EQ(shown.controller().saveVideoMattingBackground(file.c_str()), SUCCESS);
    const Picture saved = readPicture(path);
    EXPECT_EQ(saved.height, small.mHeight);
    EXPECT_GT(sharpness(saved), 80);
    EXPECT_EQ(shown.controller().saveVideoMattingBackground(L"/nowhere/background.bmp"), FAILED);
}

TEST(VideoEffects, PerspectiveMapsTheCorners)
{
    QvxVideoPerspectiveTransformProcessor values;
    values.sourceRect = {100, 50, 400, 300};
    values.topLeft = {10, 20};
    values.topRight = {620, 0};
    values.bottomLeft = {60, 460};
    values.bottomRight = {500, 400};
    const Matrix m = getPerspective(values);
    EXPECT_EQ(m[8], 1);
    const auto expectAt = [&](int x, int y, const auto& point) {
        const double w = m[6] * x + m[7] * y + m[8];
        EXPECT_NEAR((m[0] * x + m[1] * y + m[2]) / w, point.x, 1e-6);
        EXPECT_NEAR((m[3] * x + m[4] * y + m[5]) / w, point.y, 1e-6);
    };
    expectAt(100, 50, values.topLeft);
    expectAt(500, 50, values.topRight);
    expectAt(100, 350, values.bottomLeft);
    expectAt(500, 350, values.bottomRight);
}
