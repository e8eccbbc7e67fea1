// A camera that delivers P010: passed through as HDR, tone-mapped, or carrying an SDR signal.
#include "source-graph.h"
#include "tests/harness/process.h"
#include <qvxsdk/Source/Event/QvxSourceEventMessage.h>

#include "test-window.h"

using namespace tests;

namespace {

constexpr QvxResolution tiny{320, 240};
// The camera's first bar is grey at 60 % of the signal range. Read as PQ that is 244 nits, which a peak of
// 203 nits clips and a peak of 3000 compresses.
constexpr std::uint32_t sdrGrey = 0x999999, white = 0xffffff, compressedGrey = 0xf2f2f2;

class HdrCamera : public testing::Test {
protected:
    void SetUp() override
    {
        cameras.unplug("2");
        ASSERT_TRUE(within(patience, [] { return devices().size() == 0; }));
        cameras.plug("port=2,formats=NV12:320x240@30+P010:320x240@60/30");
        ASSERT_TRUE(within(patience, [] { return devices().size() == 1; }));
        property = cameraSource(devices().at(0), VIDEO_FORMAT_P010, tiny);
    }

    template <class Read>
    static testing::AssertionResult becomes(Read read, std::uint32_t colour)
    {
        if (within(patience, [&] { return isNear(read(), colour); })) return testing::AssertionSuccess();
        return testing::AssertionFailure() << "it is " << std::to_string(read() & 255);
    }

    vc::harness::Cameras cameras;
    Source::QvxVideoSourceProperty property;
};

} // namespace

TEST_F(HdrCamera, IsToneMappedInAnSdrGraphAndFollowsTheSignal)
{
    property.mHDR2SDR = {true, {203}};
    RunningGraph shown(property, tiny);
    const auto grey = [&] { return grab(shown.tee).at(20, 60); };
    EXPECT_TRUE(becomes(grey, white));
    EXPECT_EQ(cameras.state("2").format, "P010/320x240@60:1");

    EXPECT_EQ(shown.controller().setToneMapping({3000}), SUCCESS);
    EXPECT_TRUE(becomes(grey, compressedGrey));
    EXPECT_EQ(shown.controller().setToneMapping({203}), SUCCESS);

    for (int round = 0; round < 3; ++round) {
        EXPECT_EQ(shown.controller().setHDR2SDR({false, {203}}), SUCCESS);
        EXPECT_TRUE(becomes(grey, sdrGrey));
        EXPECT_TRUE(shown.moves());
        EXPECT_EQ(shown.controller().setHDR2SDR({true, {203}}), SUCCESS);
        EXPECT_TRUE(becomes(grey, white));
    }
}

TEST_F(HdrCamera, OpenPreviewIsToneMappedExactlyOnce)
{
    property.mHDRGraph = true;
    RunningGraph shown(property, tiny);
    const TestWindow window(0);
    ASSERT_EQ(shown.controller().showPreview(window.handle(), FLIP_METHOD_NONE), SUCCESS);
    const auto grey = [&] { return window.pixels().at(std::size_t(90) * windowSize.mWidth + 80 + 30); };
    EXPECT_TRUE(becomes(grey, compressedGrey)); // by the preview's own mapper

    EXPECT_EQ(shown.controller().setHDR2SDR({true, {203}}), SUCCESS);
    EXPECT_TRUE(becomes(grey, white));
    EXPECT_EQ(shown.controller().setToneMapping({3000}), SUCCESS);
    EXPECT_TRUE(becomes(grey, compressedGrey)); // a second mapping would make it white

    EXPECT_EQ(shown.controller().setToneMapping({203}), SUCCESS);
    EXPECT_TRUE(becomes(grey, white));
    EXPECT_EQ(shown.controller().setHDR2SDR({false, {203}}), SUCCESS);
    EXPECT_TRUE(becomes(grey, compressedGrey));
}

TEST_F(HdrCamera, ItsOwnRecordingHasTheMetadataOfTheGraph)
{
    Graph::QvxGraphFeature feature = makeFeature(tiny);
    feature.mVideo.mValue.mHDR.mEnabled = true;
    auto& metadata = feature.mVideo.mValue.mHDR.mValue.mMetadata;
    metadata.mMaxCLL = 1000;
    metadata.mMaxFALL = 400;
    QvxGraph graph(feature);
    ASSERT_EQ(graph.createGraph(), SUCCESS);
    ASSERT_EQ(graph.runGraph(), SUCCESS);
    property.mHDRGraph = true;
    int id = -1;
    ASSERT_EQ(graph.addSource(property, id), SUCCESS);
    const auto& camera =
        *static_cast<const Source::Controller::QvxVideoSourceController*>(graph.getSourceController(id));

    const auto encoder = encoderParam(Encoder::VIDEO_ENCODER_H265_SOFTWARE);
    const vc::harness::Folder folder;
    const std::filesystem::path path = folder / "hdr.mp4";
    EXPECT_EQ(camera.startSourceRecord(encoder, file(path, 99), false), NOT_SUPPORTED);
    ASSERT_EQ(camera.startSourceRecord(encoder, file(path), false), SUCCESS);
    EXPECT_TRUE(within(patience, [&] { return std::filesystem::exists(path); })); // with the first frames
    ASSERT_EQ(camera.stopSourceRecord(), SUCCESS);
    const std::string frame =
        vc::harness::outputOf({"ffprobe", "-v", "error", "-show_frames", "-read_intervals", "%+#1", path});
    EXPECT_NE(frame.find("max_content=1000"), std::string::npos) << frame;
}

TEST_F(HdrCamera, UnpluggingIsReported)
{
    static std::atomic<int> errors;
    property.mEventCallback = [](int, Source::QvxSourceEvent event,
                                 const Source::Event::QvxSourceEventMessage*,
                                 void*) { errors += event == Source::Event::SOURCE_EVENT_ERROR; };
    RunningGraph shown(property, tiny);
    ASSERT_TRUE(shown.moves());
    cameras.unplug("2");
    EXPECT_TRUE(within(patience, [] { return errors == 1; }));
    EXPECT_EQ(shown.graph.removeSource(shown.id), SUCCESS);
    cameras.plug("port=2");
}
