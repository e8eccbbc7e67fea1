// Cameras in graphs: what the mix shows, what the host receives, and hot-plugging.
#include "qvxsdk/DataFlow/Probe.h"
#include "source-graph.h"
#include <condition_variable>
#include <csignal>
#include <future>
#include <mutex>
#include <qvxsdk/Source/Event/QvxSourceEventMessage.h>

#include "test-window.h"

using namespace tests;
using Source::Controller::QvxVideoSourceController;

namespace {

constexpr std::uint32_t yellow = 0xc0c001;
const std::string modes = "formats=YUY2:1280x720@60+YUY2:320x240@60/30+NV12:320x240@60+MJPG:1280x720@60+"
                          "MJPG:320x240@60+H264:320x240@60+HEVC:320x240@60";

// Tiny frames, so that a slow machine keeps up.
constexpr QvxResolution tiny{320, 240};

Source::QvxVideoSourceProperty tinyCamera(const Device::QvxDevice& device = devices().at(0))
{
    return cameraSource(device, VIDEO_FORMAT_YUY2, tiny);
}

GstClockTime latencyAt(GstPad* pad)
{
    const GstPtr<GstQuery> query(gst_query_new_latency());
    GstClockTime latency = 0;
    EXPECT_TRUE(gst_pad_query(pad, query.get()));
    gst_query_parse_latency(query.get(), nullptr, &latency, nullptr);
    return latency;
}

class TinyCamera : public testing::Environment {
    void SetUp() override
    {
        vc::harness::Cameras cameras;
        cameras.unplug("2");
        cameras.plug("port=2," + modes);
        EXPECT_TRUE(within(
            patience, [] { return devices().size() == 1 && devices().at(0).mCapabilities.size() == 7; }));
    }
};
const auto* const tinyCameraIsThere = testing::AddGlobalTestEnvironment(new TinyCamera);

} // namespace

TEST(Camera, IsShownInEveryFormatThatItHas)
{
    const Device::QvxVideoSourceDevice device = devices().at(0);
    for (const auto& mode : device.mCapabilities) {
        SCOPED_TRACE(testing::Message() << mode.mFormat << " " << mode.mResolution.mHeight);
        if (slower > 1 && mode.mResolution.mHeight > tiny.mHeight) continue;
        RunningGraph shown(cameraSource(device, mode.mFormat, mode.mResolution), mode.mResolution);
        // Raw HD frames use BT.709, so the same values give other colours than in SD and JPEG.
        const bool isHD = mode.mResolution.mHeight >= 720 && mode.mFormat != VIDEO_FORMAT_JPEG;
        EXPECT_TRUE(shown.shows(isHD ? 0xc3b400 : yellow));
        EXPECT_TRUE(shown.moves());
    }
}

// Several threads decode it, and hold frames back. The mixers must know how many, or video lags behind audio.
TEST(Camera, ReportsTheDelayOfDecodingAFastMode)
{
    constexpr unsigned fps = 480; // which are more pixels than in 1080p60
    constexpr GstClockTime frame = GST_SECOND / fps;
    vc::harness::Cameras cameras;
    cameras.plug("port=3,serial=FAST,formats=H264:640x480@480+HEVC:640x480@480");
    ASSERT_TRUE(within(patience, [] { return devices().size() == 2; }));
    for (const auto& [format, decoder] :
         {std::pair(VIDEO_FORMAT_H264, "avdec_h264"), {VIDEO_FORMAT_H265, "avdec_h265"}}) {
        SCOPED_TRACE(decoder);
        auto property = cameraSource(devices().at(1), format);
        property.mFrameRate = {fps, 1};
        RunningGraph shown(property, tiny);
        ASSERT_TRUE(shown.moves());
        const GstPtr<GstElement> element = findElement(shown, decoder);
        ASSERT_TRUE(element);
        const GstPtr<GstPad> input(gst_element_get_static_pad(element.get(), "sink")),
            output(gst_element_get_static_pad(element.get(), "src"));

        struct Times {
            std::atomic<GstClockTime> newest = 0, delay = GST_SECOND;
        };
        const auto times = std::make_shared<Times>();
        const gulong arriving = DataFlow::addProbe(
            input.get(), GST_PAD_PROBE_TYPE_BUFFER, [times](GstPad*, GstPadProbeInfo* info) {
                times->newest = GST_BUFFER_PTS(GST_PAD_PROBE_INFO_BUFFER(info));
                return GST_PAD_PROBE_OK;
            });
        const gulong leaving = DataFlow::addProbe(
            output.get(), GST_PAD_PROBE_TYPE_BUFFER, [times](GstPad*, GstPadProbeInfo* info) {
                const GstClockTime time = GST_BUFFER_PTS(GST_PAD_PROBE_INFO_BUFFER(info));
                if (times->newest > time)
                    times->delay = std::min<GstClockTime>(times->delay, times->newest - time);
                return GST_PAD_PROBE_OK;
            });
        EXPECT_TRUE(Flow(element.get(), "src", false).advances(60));
        gst_pad_remove_probe(input.get(), arriving);
        gst_pad_remove_probe(output.get(), leaving);
        EXPECT_NEAR(double(times->delay) / frame, 2, 0.5);
        const GstPtr<GstPad> camera(gst_pad_get_peer(input.get()));
        EXPECT_GE(latencyAt(output.get()), latencyAt(camera.get()) + times->delay - frame / 2);
    }
    cameras.unplug("3");
    ASSERT_TRUE(within(patience, [] { return devices().size() == 1; }));
}

// The harness's JPEG frames are full-range. Read as limited range, their colours are more saturated.
TEST(Camera, JpegRangeDependsOnTheModel)
{
    vc::harness::Cameras cameras;
    for (const auto& [product, colour] : {std::pair("6d10", yellow), {"4d24", yellow}, {"7a06", 0xcbcc00}}) {
        SCOPED_TRACE(product);
        cameras.plug("port=3,serial=JPEG,product=" + std::string(product) + "," + modes);
        ASSERT_TRUE(within(patience, [] { return devices().size() == 2; }));
        EXPECT_TRUE(RunningGraph(cameraSource(devices().at(1), VIDEO_FORMAT_JPEG, tiny), tiny).shows(colour));
        cameras.unplug("3");
        ASSERT_TRUE(within(patience, [] { return devices().size() == 1; }));
    }
}

TEST(Camera, IsRefusedInAModeThatItDoesNotHave)
{
    RunningGraph target(tiny);
    const auto refused = [&](auto change) {
        auto property = tinyCamera();
        change(property);
        int id = -1;
        return target.graph.addSource(property, id) == INVALID_PARAMETER;
    };
    EXPECT_TRUE(refused([](auto& property) { property.mDevice.mId = {}; }));
    EXPECT_TRUE(refused([](auto& property) { property.mFormat = VIDEO_FORMAT_UYVY; }));
    EXPECT_TRUE(refused([](auto& property) { property.mResolution = {800, 600}; }));
    EXPECT_TRUE(refused([](auto& property) { property.mFrameRate = {30000, 1001}; }));
    EXPECT_TRUE(refused([](auto& property) {
        EXPECT_EQ(property.mProcessorParam.enableProcessor(
                      Source::Processor::Video::QvxVideoFaceStickerProcessor()),
                  QVXSDK::SUCCESS);
    }));
}

TEST(Camera, ChangesWhileItRuns)
{
    RunningGraph shown(tinyCamera(), tiny);
    const auto& camera = shown.controller();
    ASSERT_TRUE(shown.moves());

    EXPECT_EQ(camera.setFreezeState(true), SUCCESS);
    std::this_thread::sleep_for(200ms * slower); // frames still in flight
    const unsigned frozen = numberOf(grab(shown.tee));
    for (int i = 0; i < 10; ++i) EXPECT_EQ(numberOf(grab(shown.tee)), frozen);
    EXPECT_EQ(camera.setFreezeState(false), SUCCESS);
    EXPECT_TRUE(shown.moves());

    // The same values, read as the full range, are softer.
    EXPECT_EQ(camera.setYUVFullToLimitedState(true), SUCCESS);
    EXPECT_TRUE(shown.shows(0xb6b50d));
    EXPECT_EQ(camera.setYUVFullToLimitedState(false), SUCCESS);
    EXPECT_TRUE(shown.shows(yellow));

    EXPECT_EQ(camera.setBufferingTimeMS(-1), INVALID_PARAMETER);
    EXPECT_EQ(camera.setBufferingTimeMS(40), SUCCESS);
    int milliseconds = 0;
    EXPECT_EQ(camera.getBufferingTimeMS(milliseconds), SUCCESS);
    EXPECT_EQ(milliseconds, 40);
    // Tone mapping can be enabled on an 8-bit source too.
    EXPECT_EQ(camera.setToneMapping({1000}), WRONG_STATE);
    EXPECT_EQ(camera.setHDR2SDR({true, {1000}}), SUCCESS);
    EXPECT_EQ(camera.setToneMapping({2000}), SUCCESS);
    EXPECT_TRUE(shown.moves());
}

namespace {

struct Received {
    std::mutex lock;
    std::condition_variable arrived;
    int count = 0;
    QvxResolution size;
    std::uint32_t yellow = 0;
    const QvxVideoSourceController* stops = nullptr;

    static void frame(QvxVideoFormat format, QvxResolution size, const std::uint8_t* bytes,
                      std::uint64_t length, void* user)
    {
        Received& self = *static_cast<Received*>(user);
        EXPECT_EQ(format, VIDEO_FORMAT_BGRA);
        EXPECT_EQ(length, std::uint64_t(size.mWidth) * size.mHeight * 4);
        std::lock_guard guard(self.lock);
        ++self.count;
        self.size = size;
        std::memcpy(&self.yellow,
                    bytes + (std::size_t(size.mHeight / 4) * size.mWidth + size.mWidth * 3 / 16) * 4, 4);
        if (self.stops) {
            EXPECT_EQ(std::exchange(self.stops, nullptr)->stopFrameCallback(), QVXSDK::SUCCESS);
        }
        self.arrived.notify_all();
    }
    bool waitFor(int wanted)
    {
        std::unique_lock guard(lock);
        return arrived.wait_for(guard, patience, [&] { return count >= wanted; });
    }
};

} // namespace

TEST(Camera, DeliversFramesToTheHost)
{
    RunningGraph shown(tinyCamera(), tiny);
    const auto& camera = shown.controller();
    Received received;
    EXPECT_EQ(camera.startFrameCallback({320, 240}, -1, Received::frame, &received), INVALID_PARAMETER);
    EXPECT_EQ(camera.startFrameCallback({320, 240}, 0, nullptr, nullptr), INVALID_PARAMETER);
    ASSERT_EQ(camera.startFrameCallback({320, 240}, 0, Received::frame, &received), SUCCESS);
    EXPECT_EQ(camera.startFrameCallback({320, 240}, 0, Received::frame, &received), WRONG_STATE);
    ASSERT_TRUE(received.waitFor(10));
    EXPECT_TRUE(isNear(received.yellow, yellow)) << std::hex << received.yellow;
    EXPECT_EQ(camera.stopFrameCallback(), SUCCESS);
    EXPECT_EQ(camera.stopFrameCallback(), WRONG_STATE);
    const int count = received.count;

    // One that stops itself is not called again.
    received.stops = &camera;
    ASSERT_EQ(camera.startFrameCallback(tiny, 10, Received::frame, &received), SUCCESS);
    EXPECT_TRUE(received.waitFor(count + 1));
    std::this_thread::sleep_for(100ms);
    EXPECT_EQ(received.count, count + 1);
    EXPECT_EQ(received.size, tiny);

    QvxImageFrame frame;
    EXPECT_EQ(camera.captureFrame(VIDEO_FORMAT_BGRA, nullptr), INVALID_PARAMETER);
    ASSERT_EQ(camera.captureFrame(VIDEO_FORMAT_I420, &frame), SUCCESS);
    EXPECT_EQ(frame.mPlaneCount, 3);
    EXPECT_EQ(frame.mWidth, tiny.mWidth);
    EXPECT_NEAR(frame.mData[0][tiny.mHeight / 4 * frame.mStride[0] + tiny.mWidth * 3 / 16], 162, 3);
    camera.releaseFrame(&frame);
    EXPECT_EQ(frame.mData[0], nullptr);

    const std::string path = testing::TempDir() + "camera.png";
    ASSERT_EQ(camera.takeSnapshot(IMAGE_FORMAT_PNG, std::wstring(path.begin(), path.end()).c_str()), SUCCESS);
    EXPECT_TRUE(isNear(readPicture(path).at(tiny.mWidth * 3 / 16, tiny.mHeight / 4), yellow));
}

TEST(Camera, ReportsItsFrameRate)
{
    RunningGraph shown(tinyCamera(), tiny);
    static std::atomic<double> told;
    told = 0;
    const auto tell = [](const int&, const int&, const double& fps, void*) { told = fps; };
    ASSERT_EQ(shown.controller().setFPSInfo({true, {tell, nullptr}}), SUCCESS);
    EXPECT_TRUE(within(patience, [] { return std::abs(told - 60) < 6; })) << told;
    EXPECT_EQ(shown.controller().setFPSInfo({}), SUCCESS);
}

TEST(Camera, IsShownInAWindow)
{
    const TestWindow window(0);
    RunningGraph shown(tinyCamera(), tiny);
    const auto& camera = shown.controller();
    EXPECT_EQ(camera.stopPreview(), WRONG_STATE);
    ASSERT_EQ(camera.showPreview(window.handle(), FLIP_METHOD_HORIZONTAL), SUCCESS);
    EXPECT_EQ(camera.showPreview(window.handle(), FLIP_METHOD_NONE), WRONG_STATE);
    // The picture is 480 wide in the middle, and mirrored: yellow lies on the right.
    const auto seen = [&] {
        return window.pixels().at(std::size_t(90) * windowSize.mWidth + 80 + 480 * 13 / 16);
    };
    EXPECT_TRUE(within(patience, [&] { return isNear(seen(), yellow); })) << std::hex << seen();
    EXPECT_EQ(camera.stopPreview(), SUCCESS);
    EXPECT_TRUE(shown.moves());
}

// Two equal cameras without a serial number: the port tells which is which.
TEST(Camera, ReturnsAfterReplugging)
{
    vc::harness::Cameras cameras;
    cameras.unplug("2");
    cameras.plug("port=3,serial=," + modes);
    cameras.plug("port=4,serial=," + modes);
    ASSERT_TRUE(within(patience, [] { return devices().size() == 2; }));
    const Device::QvxVideoSourceDevice first = devices().at(0);
    const std::string otherId = devices().at(1).mId.getString();
    EXPECT_NE(first.mId.getString(), otherId);

    static std::atomic<int> errors;
    errors = 0;
    auto property = tinyCamera(first);
    property.mDevice.mPath = {}; // a host may keep the id alone
    property.mEventCallback = [](int, Source::QvxSourceEvent event,
                                 const Source::Event::QvxSourceEventMessage*,
                                 void*) { errors += event == Source::Event::SOURCE_EVENT_ERROR; };
    RunningGraph shown(property, tiny);
    ASSERT_TRUE(shown.moves());
    cameras.unplug("3");
    cameras.unplug("4");
    EXPECT_TRUE(within(patience, [] { return errors == 1 && devices().size() == 0; })) << errors;
    EXPECT_EQ(shown.graph.removeSource(shown.id), SUCCESS);

    cameras.plug("port=4,serial=," + modes);
    cameras.plug("port=3,serial=," + modes);
    ASSERT_TRUE(within(patience, [] { return devices().size() == 2; }));
    EXPECT_EQ(devices().at(0).mId.getString(), otherId);
    EXPECT_EQ(devices().at(1).mId, first.mId);
    ASSERT_EQ(shown.graph.addSource(property, shown.id), SUCCESS);
    EXPECT_TRUE(shown.moves());
    EXPECT_TRUE(cameras.state("3").streaming);
    EXPECT_FALSE(cameras.state("4").streaming);
    EXPECT_EQ(shown.graph.removeSource(shown.id), QVXSDK::SUCCESS);
    cameras.unplug("3");
    cameras.unplug("4");
    cameras.plug("port=2," + modes);
    EXPECT_TRUE(within(patience, [] { return devices().size() == 1; }));
}

// The process above this test plays the camera, so the camera does not reply while that is stopped.
TEST(Camera, DoesNotBlockItsGraphWhileItOpens)
{
    RunningGraph target(tiny);
    const auto property = tinyCamera();
    kill(getppid(), SIGSTOP);
    auto opening =
        std::async(std::launch::async, [&] { return target.graph.addSource(property, target.id); });
    EXPECT_EQ(opening.wait_for(300ms), std::future_status::timeout);
    auto change = std::async(std::launch::async, [&] { return target.graph.setAudioMixerInfo({30}); });
    EXPECT_EQ(change.wait_for(patience), std::future_status::ready);
    kill(getppid(), SIGCONT);
    EXPECT_EQ(change.get(), SUCCESS);
    EXPECT_EQ(opening.get(), SUCCESS);
    EXPECT_TRUE(target.moves());
}

// The second graph gets the frames of the first, and keeps running without it.
TEST(Camera, IsOpenedOnceForTwoGraphs)
{
    RunningGraph owner(tinyCamera(), tiny);
    ASSERT_TRUE(owner.moves());
    RunningGraph second(reference(owner.graph, owner.id), tiny);
    EXPECT_TRUE(second.shows(yellow));
    EXPECT_TRUE(second.moves());
    EXPECT_EQ(second.graph.removeSource(second.id), SUCCESS);
    EXPECT_TRUE(owner.moves());
}

TEST(Camera, IsShownByAGraphInsideAnother)
{
    RunningGraph inner(tinyCamera(), tiny);
    RunningGraph outer(graphSource(inner.graph), tiny);
    EXPECT_TRUE(outer.shows(yellow));
    EXPECT_TRUE(outer.moves());

    // Its audio is delivered too.
    GstBin* const source = GST_BIN(GraphImpl::of(&outer.graph)->findSource(outer.id)->getPipeline());
    const Flow audio(GraphImpl::of(&inner.graph)->getAudioTee(), "sink", false);
    EXPECT_TRUE(Flow(GraphImpl::of(&outer.graph)->getAudioTee(), "sink").advances(20));
    EXPECT_GT(audio.count(), 0);
    const auto& controller = *static_cast<const Source::Controller::QvxGraphSourceController*>(
        outer.graph.getSourceController(outer.id));
    const int elements = GST_BIN_NUMCHILDREN(source);
    for (const bool on : {true, false, true, false}) {
        EXPECT_EQ(controller.setMonitorState(on), SUCCESS);
        EXPECT_EQ(GST_BIN_NUMCHILDREN(source), elements + on);
        EXPECT_TRUE(!on || audio.advances(5)) << "the monitor alone keeps the inner graph's audio running";
    }
}

// Graphs that mix in ten bits, that only scale their one source, and that show it as it is.
TEST(Camera, IsShownByEveryKindOfGraph)
{
    enum Kind { HDR, PassThrough, Bare };
    for (const Kind kind : {HDR, PassThrough, Bare}) {
        SCOPED_TRACE(kind);
        QvxGraphFeature feature = makeFeature(tiny);
        auto& video = feature.mVideo.mValue;
        video.mHDR.mEnabled = kind == HDR;
        video.mMixer.mValue.mPassThrough = kind == PassThrough;
        video.mMixer.mEnabled = kind != Bare;
        QvxGraph graph(feature);
        int id = -1;
        ASSERT_EQ(graph.createGraph(), SUCCESS);
        ASSERT_EQ(graph.addSource(tinyCamera(), id), SUCCESS);
        ASSERT_EQ(graph.runGraph(), SUCCESS);
        const std::string path = testing::TempDir() + "graph.png";
        const std::wstring wide(path.begin(), path.end());
        EXPECT_TRUE(within(patience, [&] {
            return graph.takeSnapshot(IMAGE_FORMAT_PNG, wide.c_str()) == SUCCESS &&
                   isNear(readPicture(path).at(tiny.mWidth * 3 / 16, tiny.mHeight / 4), yellow);
        }));
    }
}

// The second one is refused and does not disturb the first, which may not have started yet.
TEST(Camera, IsHeldByOneGraph)
{
    RunningGraph second(tiny), owner(tinyCamera(), tiny);
    EXPECT_EQ(second.graph.addSource(tinyCamera(), second.id), DEVICE_NOT_OPENED);
    EXPECT_TRUE(owner.moves());
    EXPECT_EQ(second.graph.addSource(tinyCamera(), second.id), DEVICE_NOT_OPENED);
    EXPECT_TRUE(owner.moves());
    EXPECT_EQ(owner.graph.removeSource(owner.id), SUCCESS);
    EXPECT_EQ(second.graph.addSource(tinyCamera(), second.id), SUCCESS);
    EXPECT_TRUE(second.moves());
}

TEST(Camera, LeavesNothingBehind)
{
    const auto useEverything = [] {
        const TestWindow window(0);
        RunningGraph owner(tinyCamera(), tiny);
        ASSERT_TRUE(owner.moves());
        RunningGraph second(reference(owner.graph, owner.id), tiny), outer(graphSource(owner.graph), tiny);
        EXPECT_TRUE(second.moves() && outer.moves());
        const auto& camera = owner.controller();
        Received received;
        QvxImageFrame frame;
        EXPECT_EQ(camera.setFreezeState(true), SUCCESS);
        EXPECT_EQ(camera.showPreview(window.handle(), FLIP_METHOD_CLOCKWISE), SUCCESS);
        EXPECT_EQ(camera.startFrameCallback(tiny, 0, Received::frame, &received), SUCCESS);
        EXPECT_EQ(camera.captureFrame(VIDEO_FORMAT_BGRA, &frame), SUCCESS);
        EXPECT_TRUE(received.waitFor(3));
        EXPECT_EQ(camera.setFreezeState(false), SUCCESS);
        EXPECT_EQ(camera.stopFrameCallback(), SUCCESS);
    };
    useEverything(); // creates the objects that are cached
    const auto before = liveObjects();
    EXPECT_FALSE(before.empty()) << "GST_TRACERS=leaks is not set.";
    useEverything();
    EXPECT_TRUE(within(patience, [&] { return liveObjects() == before; }))
        << testing::PrintToString(before) << "\n"
        << testing::PrintToString(liveObjects());
}

// The camera of an idle graph keeps capturing, and processes frames only for those who ask.
TEST(Camera, ProcessesNothingInAnIdleGraph)
{
    RunningGraph shown(tinyCamera(), tiny);
    ASSERT_TRUE(shown.moves());
    shown.consumer.reset();
    const Flow captured(findElement(shown, "capssetter").get(), "sink"),
        processed(findElement(shown, "d3d11upload").get(), "sink");
    EXPECT_TRUE(captured.advances(20));
    EXPECT_LE(processed.count(), 3); // those that were in flight
    QvxImageFrame frame;
    EXPECT_EQ(shown.controller().captureFrame(VIDEO_FORMAT_BGRA, &frame), SUCCESS);
}
