// A graph's life cycle, with sources added and removed along the way.
#include "platform/text/text.h"
#include "qvxsdk/DataFlow/Probe.h"
#include "qvxsdk/DataFlow/Snapshot.h"
#include "qvxsdk/Graph/GraphImpl.h"
#include "test-source.h"
#include <array>
#include <future>
#include <span>
#include <thread>

using namespace tests;
using namespace std::chrono_literals;

namespace {

struct RunningGraph : QvxGraph {
    explicit RunningGraph(const QvxGraphFeature& feature = makeFeature()) : QvxGraph(feature)
    {
        EXPECT_EQ(createGraph(), SUCCESS);
        EXPECT_EQ(runGraph(), SUCCESS);
    }
    GraphImpl& impl() { return *GraphImpl::of(this); }
    GstElement* video() { return impl().getVideoTee(); }
};

Mixer::QvxVideoOverlayInfo place(int x, int y, QvxResolution size)
{
    Mixer::QvxVideoOverlayInfo overlay;
    overlay.mX = x;
    overlay.mY = y;
    overlay.mSize = size;
    return overlay;
}

// The largest difference of a channel.
int distance(std::uint32_t one, std::uint32_t two)
{
    int most = 0;
    for (int shift = 0; shift < 32; shift += 8)
        most = std::max(most, std::abs(int(one >> shift & 255) - int(two >> shift & 255)));
    return most;
}

} // namespace

// The background and silence flow without any source.
TEST(GraphLife, RunsWithoutSources)
{
    QvxGraph graph(makeFeature());
    EXPECT_EQ(graph.runGraph(), NOT_RUNNING);
    EXPECT_EQ(graph.destroyGraph(), NOT_RUNNING);
    for (int round = 0; round < 2; ++round) {
        ASSERT_EQ(graph.createGraph(), SUCCESS);
        EXPECT_EQ(graph.createGraph(), NOT_RUNNING);
        ASSERT_EQ(graph.runGraph(), SUCCESS);
        EXPECT_EQ(graph.runGraph(), NOT_RUNNING);
        GraphImpl& impl = *GraphImpl::of(&graph);
        EXPECT_TRUE(Flow(impl.getVideoTee(), "sink").advances(30));
        EXPECT_TRUE(Flow(impl.getAudioTee(), "sink").advances(50));
        EXPECT_EQ(grab(impl.getVideoTee()).at(10, 10), blue);
        EXPECT_EQ(graph.destroyGraph(), SUCCESS);
    }
}

// The element can end up with blocks of 0 samples when another thread changes their size.
TEST(GraphLife, ChangesTheMixersSilenceOnItsOwnThread)
{
    struct Changes {
        const std::thread::id caller = std::this_thread::get_id();
        std::atomic<int> byCaller = 0, byStream = 0;
    };
    const auto changes = std::make_shared<Changes>();
    const auto watch = [changes](GstElement* element) {
        if (std::string(G_OBJECT_TYPE_NAME(element)) != "GstAudioTestSrc") return;
        const auto count = [changes, element](GParamSpec*) {
            if (GST_STATE(element) == GST_STATE_NULL) return;
            ++(std::this_thread::get_id() == changes->caller ? changes->byCaller : changes->byStream);
        };
        DataFlow::connectSignal<GParamSpec*>(element, "notify::samplesperbuffer", count);
    };
    RunningGraph graph;
    DataFlow::connectSignal<GstElement*>(graph.impl().getPipeline(), "element-added", watch);
    const Flow mixed(graph.impl().getAudioTee(), "sink");
    int id = -1;
    ASSERT_EQ(graph.addSource(microphone(), id), SUCCESS);
    EXPECT_TRUE(waitFor([&] { return changes->byStream > 0; }));
    EXPECT_EQ(changes->byCaller, 0);
}

// A source appears at its overlay whether it is added before or during the run. Ids are never reused.
TEST(GraphLife, MixesSourcesAtTheirOverlays)
{
    QvxGraph graph(makeFeature());
    int early = -1, late = -1, audio = -1;
    EXPECT_EQ(graph.addSource(camera(), early), WRONG_STATE);
    ASSERT_EQ(graph.createGraph(), SUCCESS);
    ASSERT_EQ(graph.addSource(camera(), place(100, 50, {200, 100}), early), SUCCESS);
    ASSERT_EQ(graph.runGraph(), SUCCESS);
    ASSERT_EQ(graph.addSource(camera(), place(400, 200, {100, 100}), late), SUCCESS);
    ASSERT_EQ(graph.addSource(microphone(), audio), SUCCESS);
    EXPECT_EQ(early, 0);
    EXPECT_EQ(late, 1);
    EXPECT_EQ(audio, 2);

    GstElement* const mixed = GraphImpl::of(&graph)->getVideoTee();
    EXPECT_EQ(waitForColour(mixed, 450, 250, red), red);
    EXPECT_EQ(waitForColour(mixed, 110, 60, red), red);
    EXPECT_EQ(grab(mixed).at(90, 60), blue);

    ASSERT_EQ(graph.setVideoOverlayInfo(early, place(0, 0, {80, 80})), SUCCESS);
    EXPECT_EQ(waitForColour(mixed, 110, 60, blue), blue);
    EXPECT_EQ(grab(mixed).at(10, 10), red);
    Mixer::QvxVideoOverlayInfo kept;
    ASSERT_EQ(graph.getVideoOverlayInfo(early, kept), SUCCESS);
    EXPECT_EQ(kept.mSize, QvxResolution(80, 80));

    EXPECT_EQ(graph.removeSource(early), SUCCESS);
    EXPECT_EQ(graph.removeSource(early), UNKNOWN_SOURCE_ID);
    EXPECT_EQ(waitForColour(mixed, 10, 10, blue), blue);
    EXPECT_EQ(waitForColour(mixed, 450, 250, red), red);
    ASSERT_EQ(graph.destroyGraph(), SUCCESS);
    EXPECT_EQ(sourcesAlive, 0);
    ASSERT_EQ(graph.createGraph(), SUCCESS);
    ASSERT_EQ(graph.addSource(camera(), early), SUCCESS);
    EXPECT_EQ(early, 3);
}

// The graph is unchanged, and runs once the cause is gone.
TEST(GraphLife, RollsBackAFailedRun)
{
    QvxGraph graph(makeFeature());
    ASSERT_EQ(graph.createGraph(), SUCCESS);
    int first, second;
    ASSERT_EQ(graph.addSource(camera(), first), SUCCESS);
    ASSERT_EQ(graph.addSource(microphone(), second), SUCCESS);
    sourcesFail = true;
    EXPECT_EQ(graph.runGraph(), FAILED);
    sourcesFail = false;
    ASSERT_EQ(graph.runGraph(), SUCCESS);
    GstElement* const mixed = GraphImpl::of(&graph)->getVideoTee();
    EXPECT_EQ(waitForColour(mixed, 10, 10, red), red);

    const int before = sourcesAlive;
    sourcesFail = true;
    EXPECT_EQ(graph.addSource(camera(), first), FAILED);
    sourcesFail = false;
    EXPECT_EQ(sourcesAlive, before);
}

TEST(GraphLife, ChangesItsSettingsWhileItRuns)
{
    auto feature = makeFeature();
    feature.mVideo.mValue.mHDR.mEnabled = true;
    QvxGraph hdr(feature);
    RunningGraph graph;
    EXPECT_EQ(hdr.createGraph(), SUCCESS);
    EXPECT_EQ(hdr.runGraph(), SUCCESS);

    Mixer::QvxVideoMixerParam video;
    ASSERT_EQ(graph.getVideoMixerInfo(video), SUCCESS);
    video.mBackground.mColor = {255, 0, 0, 255};
    video.mLatency = 20;
    std::atomic<int> reports = 0;
    video.mFpsInfo.mEnabled = true;
    video.mFpsInfo.mValue = {[](const int&, const int&, const double& fps, void* user) {
                                 if (fps > 0 && fps < 70) ++*static_cast<std::atomic<int>*>(user);
                             },
                             &reports};
    ASSERT_EQ(graph.setVideoMixerInfo(video), SUCCESS);
    EXPECT_EQ(waitForColour(graph.video(), 10, 10, red), red);
    const Flow frames(graph.video(), "sink");
    EXPECT_TRUE(waitFor([&] { return reports > 0; }));
    video.mFpsInfo.mEnabled = false;
    ASSERT_EQ(graph.setVideoMixerInfo(video), SUCCESS);
    const int last = reports;

    video.mLatency = 1001;
    EXPECT_EQ(graph.setVideoMixerInfo(video), INVALID_PARAMETER);
    EXPECT_EQ(graph.setAudioMixerInfo({5000}), INVALID_PARAMETER);
    EXPECT_EQ(graph.setAudioMixerInfo({30}), SUCCESS);
    EXPECT_EQ(graph.setHDRToneMapping({500}), WRONG_STATE);
    EXPECT_EQ(hdr.setHDRToneMapping({50}), INVALID_PARAMETER);
    EXPECT_EQ(hdr.setHDRToneMapping({500}), SUCCESS);
    HDR::QvxHDRToneMapping toneMapping;
    ASSERT_EQ(hdr.getHDRToneMapping(toneMapping), SUCCESS);
    EXPECT_EQ(toneMapping.mMaxLuminance, 500);
    EXPECT_EQ(graph.startPreview(), NOT_SUPPORTED);
    EXPECT_TRUE(frames.advances(72));
    EXPECT_EQ(reports, last);
}

// A snapshot shows the current mix, over black where the graph is transparent. The graph is otherwise idle.
TEST(GraphLife, TakesSnapshots)
{
    const std::string folder = testing::TempDir();
    for (const QvxBackgroundType background : {BACKGROUND_COLOR, BACKGROUND_TRANSPARENT}) {
        auto feature = makeFeature({1920, 1080});
        feature.mVideo.mValue.mMixer.mValue.mBackground.mType = background;
        RunningGraph graph(feature);
        int id;
        ASSERT_EQ(graph.addSource(camera(), place(100, 50, {200, 100}), id), SUCCESS);
        EXPECT_EQ(waitForColour(graph.video(), 150, 100, red), red);
        for (const auto& [format, name] :
             {std::pair(IMAGE_FORMAT_JPEG, "ü.jpg"), {IMAGE_FORMAT_PNG, "ü.png"}}) {
            const std::string path = folder + name;
            ASSERT_EQ(graph.takeSnapshot(format, vc::text::toWide(path).c_str()), SUCCESS);
            const Picture picture = readPicture(path);
            EXPECT_EQ(picture.width, 1920);
            EXPECT_LT(distance(picture.at(150, 100), red), 10);
            EXPECT_LT(distance(picture.at(1000, 900), background == BACKGROUND_COLOR ? blue : 0xff000000),
                      10);
            std::remove(path.c_str());
        }
        EXPECT_EQ(graph.takeSnapshot(IMAGE_FORMAT_BGRA, L"/tmp/x"), INVALID_PARAMETER);
        EXPECT_EQ(graph.takeSnapshot(IMAGE_FORMAT_PNG, L"/nowhere/x.png"), FAILED);
        ASSERT_EQ(graph.destroyGraph(), SUCCESS);
        EXPECT_EQ(graph.takeSnapshot(IMAGE_FORMAT_PNG, L"/tmp/x"), NOT_READY);
    }
    auto hdr = makeFeature({320, 180});
    hdr.mVideo.mValue.mHDR.mEnabled = true;
    hdr.mVideo.mValue.mMixer.mValue.mBackground.mType = BACKGROUND_TRANSPARENT;
    RunningGraph graph(hdr);
    const std::string path = folder + "hdr.png";
    ASSERT_EQ(graph.takeSnapshot(IMAGE_FORMAT_PNG, vc::text::toWide(path).c_str()), SUCCESS);
    EXPECT_EQ(readPicture(path).at(100, 100), 0xff000000) << "opaque, like a recording";
    std::remove(path.c_str());
}

// Cycles are refused, also when two graphs try to show each other at the same time.
TEST(GraphLife, ShowsOtherGraphs)
{
    RunningGraph shown, outer;
    int cameraId, id;
    ASSERT_EQ(shown.addSource(camera({640, 360}), cameraId), SUCCESS);
    ASSERT_EQ(outer.addSource(graphSource(shown), place(0, 0, {320, 180}), id), SUCCESS);
    EXPECT_EQ(waitForColour(outer.video(), 100, 100, red), red);
    EXPECT_EQ(grab(outer.video()).at(400, 200), blue);
    EXPECT_EQ(outer.addSource(graphSource(outer), id), INVALID_PARAMETER);
    EXPECT_EQ(shown.addSource(graphSource(outer), id), INVALID_PARAMETER);

    for (int round = 0; round < 20; ++round) {
        RunningGraph one, two;
        int ids[2] = {-1, -1};
        QvxResult results[2];
        std::thread other([&] { results[1] = two.addSource(graphSource(one), ids[1]); });
        results[0] = one.addSource(graphSource(two), ids[0]);
        other.join();
        EXPECT_EQ((results[0] == SUCCESS) + (results[1] == SUCCESS), 1);
        if (round % 2 && results[0] == SUCCESS) {
            EXPECT_EQ(one.removeSource(ids[0]), QVXSDK::SUCCESS);
        }
    }
}

// Its one microphone is heard.
TEST(GraphLife, ShowsAGraphWithoutAnAudioMixer)
{
    QvxGraphFeature feature;
    feature.mAudio.mEnabled = true;
    QvxGraph shown(feature);
    RunningGraph outer;
    int id;
    ASSERT_EQ(shown.createGraph(), SUCCESS);
    ASSERT_EQ(shown.addSource(microphone(1), id), SUCCESS);
    ASSERT_EQ(shown.runGraph(), SUCCESS);
    ASSERT_EQ(outer.addSource(graphSource(shown), id), SUCCESS);
    GstElement* const tee = outer.impl().getAudioTee();
    const Consumer consumer(tee);
    const GstPtr<GstPad> pad(gst_element_get_static_pad(tee, "sink"));
    EXPECT_TRUE(waitFor([&] {
        const GstPtr<GstSample> sample(DataFlow::waitForFrame(pad.get(), 1s));
        const BufferMap map(sample ? gst_sample_get_buffer(sample.get()) : nullptr, GST_MAP_READ);
        return map && std::ranges::any_of(std::span(map.data<float>(), map.size() / sizeof(float)),
                                          [](float value) { return value > 0.1F; });
    }));
}

// Where the inner graph is transparent, the outer one shows through.
TEST(GraphLife, KeepsTransparencyBetweenGraphs)
{
    auto feature = makeFeature();
    feature.mVideo.mValue.mMixer.mValue.mBackground.mType = BACKGROUND_TRANSPARENT;
    RunningGraph shown(feature), outer;
    int cameraId, id;
    auto half = place(0, 0, {320, 360});
    half.mAlpha = 50;
    ASSERT_EQ(shown.addSource(camera(), half, cameraId), SUCCESS);
    ASSERT_EQ(outer.addSource(graphSource(shown), id), SUCCESS);
    constexpr std::uint32_t violet = 0xff80007f;
    EXPECT_LE(distance(waitForColour(outer.video(), 100, 100, violet), violet), 2);
    EXPECT_EQ(grab(outer.video()).at(500, 100), blue);
}

// Demand reaches a graph through the graphs that show it, separately for video and audio.
TEST(GraphLife, MixesOnlyForConsumers)
{
    RunningGraph shown, outer, clock;
    int id;
    ASSERT_EQ(shown.addSource(camera(), id), SUCCESS);
    ASSERT_EQ(shown.addSource(microphone(), id), SUCCESS);
    ASSERT_EQ(outer.addSource(graphSource(shown), id), SUCCESS);
    const Flow time(clock.video(), "sink");
    const Flow video(shown.video(), "sink", false), audio(shown.impl().getAudioTee(), "sink", false);
    for (int round = 0; round < 3; ++round) {
        for (const auto& [tee, wanted, other] :
             {std::tuple(outer.video(), &video, &audio), {outer.impl().getAudioTee(), &audio, &video}}) {
            const int before = other->count();
            const Flow consumer(tee, "sink");
            EXPECT_TRUE(wanted->advances(10));
            EXPECT_TRUE(consumer.advances(10));
            EXPECT_LE(other->count(), before + 1);
        }
        const int before = video.count() + audio.count();
        EXPECT_TRUE(time.advances(10));
        EXPECT_LE(video.count() + audio.count(), before + 1);
    }
}

// A mixer that was held up does not work through the frames that it has missed.
TEST(GraphLife, SkipsToThePresentWhenLate)
{
    RunningGraph graph;
    const auto times = std::make_shared<std::array<std::atomic<GstClockTime>, 2>>();
    const GstPtr<GstPad> pad(gst_element_get_static_pad(graph.video(), "sink"));
    DataFlow::addProbe(pad.get(), GST_PAD_PROBE_TYPE_BUFFER, [times](GstPad*, GstPadProbeInfo* info) {
        const bool isFirst = !(*times)[0];
        (*times)[!isFirst] = GST_BUFFER_PTS(GST_PAD_PROBE_INFO_BUFFER(info)) + 1;
        if (isFirst) std::this_thread::sleep_for(1s);
        return isFirst ? GST_PAD_PROBE_OK : GST_PAD_PROBE_REMOVE;
    });
    const Consumer consumer(graph.video());
    ASSERT_TRUE(waitFor([&] { return (*times)[1] > 0; }));
    EXPECT_GT((*times)[1] - (*times)[0], 700 * GST_MSECOND);
}

// With a mixer, the last frame bridges a switch and disappears only if no graph source follows.
TEST(GraphLife, BridgesASwitchOfGraphSources)
{
    auto redFeature = makeFeature();
    redFeature.mVideo.mValue.mMixer.mValue.mBackground.mColor = {255, 0, 0, 255};
    RunningGraph first(redFeature), second(redFeature), outer;
    int id;
    ASSERT_EQ(outer.addSource(graphSource(first), id), SUCCESS);
    const Flow frames(outer.video(), "sink");
    ASSERT_EQ(waitForColour(outer.video(), 10, 10, red), red);
    const auto others = std::make_shared<std::atomic<int>>(0);
    const GstPtr<GstPad> pad(gst_element_get_static_pad(outer.video(), "sink"));
    DataFlow::addProbe(pad.get(), GST_PAD_PROBE_TYPE_BUFFER, [others](GstPad*, GstPadProbeInfo* info) {
        *others += *BufferMap(GST_PAD_PROBE_INFO_BUFFER(info), GST_MAP_READ).data<std::uint32_t>() != red;
        return GST_PAD_PROBE_OK;
    });
    for (RunningGraph* next : {&second, &first, &second}) {
        ASSERT_EQ(outer.removeSource(id), SUCCESS);
        EXPECT_TRUE(frames.advances(2));
        ASSERT_EQ(outer.addSource(graphSource(*next), id), SUCCESS);
        EXPECT_TRUE(frames.advances(5));
    }
    EXPECT_EQ(*others, 0);
    ASSERT_EQ(outer.removeSource(id), SUCCESS);
    EXPECT_EQ(waitForColour(outer.video(), 10, 10, blue), blue);
}

// Without a mixer, one graph source provides the video, and consumers keep the size that they started with.
TEST(GraphLife, ShowsOneGraphWithoutAMixer)
{
    auto feature = makeFeature();
    feature.mVideo.mValue.mMixer.mEnabled = false;
    RunningGraph large, small(makeFeature({320, 180})), output(feature);
    EXPECT_EQ(output.takeSnapshot(IMAGE_FORMAT_PNG, L"/tmp/x"), OPERATION_FAILED);
    int id, second;
    ASSERT_EQ(output.addSource(graphSource(large), id), SUCCESS);
    EXPECT_EQ(output.addSource(graphSource(small, true, false), second), FAILED);
    ASSERT_EQ(output.addSource(graphSource(small), second), SUCCESS); // its audio only
    const auto* const controller =
        static_cast<const Source::Controller::QvxGraphSourceController*>(output.getSourceController(second));
    EXPECT_EQ(controller->takeSnapshot(IMAGE_FORMAT_PNG, L"/tmp/x"), OPERATION_FAILED);
    {
        const Flow frames(output.video(), "sink");
        EXPECT_TRUE(frames.advances(2));
        ASSERT_EQ(output.removeSource(id), SUCCESS);
        ASSERT_EQ(output.addSource(graphSource(small), id), SUCCESS);
        EXPECT_TRUE(frames.advances(30));
        EXPECT_EQ(grab(output.video()).width, 640);
    }
    ASSERT_EQ(output.removeSource(id), SUCCESS);
    ASSERT_EQ(output.addSource(graphSource(small), id), SUCCESS);
    EXPECT_EQ(grab(output.video()).width, 320);
}

TEST(GraphLife, ChecksItsFeature)
{
    const struct {
        QvxResolution size;
        QvxGraphicsAPI api;
        bool hdr;
        QvxResult result;
    } cases[] = {{{16384, 360}, GRAPHICS_API_D3D11, false, INVALID_PARAMETER},
                 {{640, 16384}, GRAPHICS_API_D3D11, false, INVALID_PARAMETER},
                 {{0, 360}, GRAPHICS_API_D3D11, false, INVALID_PARAMETER},
                 {{640, 360}, GRAPHICS_API_VULKAN, false, INVALID_PARAMETER},
                 {{640, 360}, GRAPHICS_API_NONE, true, INVALID_PARAMETER},
                 {{640, 360}, GRAPHICS_API_NONE, false, SUCCESS}};
    for (const auto& [size, api, hdr, result] : cases) {
        auto feature = makeFeature(size);
        feature.mVideo.mValue.mGraphicsAPI = api;
        feature.mVideo.mValue.mHDR.mEnabled = hdr;
        QvxGraph graph(feature);
        ASSERT_EQ(graph.createGraph(), result) << size.mWidth << "x" << size.mHeight << " on " << api;
        if (result != SUCCESS) continue;
        ASSERT_EQ(graph.runGraph(), SUCCESS);
        EXPECT_EQ(grab(GraphImpl::of(&graph)->getVideoTee()).at(10, 10), blue);
    }
}

// A shown graph may be destroyed first.
TEST(GraphLife, OutlivesTheGraphItShows)
{
    RunningGraph outer;
    int id;
    {
        RunningGraph shown;
        ASSERT_EQ(outer.addSource(graphSource(shown), id), SUCCESS);
    }
    EXPECT_TRUE(Flow(outer.video(), "sink").advances(20));
    EXPECT_TRUE(Flow(outer.impl().getAudioTee(), "sink").advances(20));
    EXPECT_EQ(outer.removeSource(id), SUCCESS);
}

// Two graphs use each other's cameras; neither waits for the other.
TEST(GraphLife, ReferencesSourcesOfOtherGraphs)
{
    RunningGraph one, two;
    int first, second, id;
    ASSERT_EQ(one.addSource(camera(), place(400, 0, {100, 100}), first), SUCCESS);
    ASSERT_EQ(two.addSource(camera(), place(400, 0, {100, 100}), second), SUCCESS);
    EXPECT_EQ(one.addSource(reference(two, 7), id), UNKNOWN_SOURCE_ID);
    const auto refer = [](RunningGraph& graph, RunningGraph& other, int camera) {
        for (int round = 0; round < 20; ++round) {
            int id = -1;
            EXPECT_EQ(graph.addSource(reference(other, camera), place(0, 0, {100, 100}), id), SUCCESS);
            if (round % 10 == 0) {
                EXPECT_EQ(waitForColour(graph.video(), 50, 50, red), red);
            }
            EXPECT_EQ(graph.removeSource(id), SUCCESS);
        }
    };
    std::thread other([&] { refer(two, one, first); });
    refer(one, two, second);
    other.join();
    refer(one, one, first);
    EXPECT_EQ(waitForColour(one.video(), 50, 50, blue), blue);
    EXPECT_EQ(waitForColour(one.video(), 450, 50, red), red);

    // The camera is removed first.
    ASSERT_EQ(one.addSource(reference(two, second), id), SUCCESS);
    ASSERT_EQ(two.removeSource(second), SUCCESS);
    EXPECT_EQ(one.removeSource(id), SUCCESS);
}

// Without a standing mixer the graph shows its one source, scaled or as it is.
TEST(GraphLife, ForwardsASingleSource)
{
    for (const bool passThrough : {true, false}) {
        auto feature = makeFeature({640, 360});
        feature.mVideo.mValue.mMixer.mEnabled = passThrough;
        feature.mVideo.mValue.mMixer.mValue.mPassThrough = passThrough;
        feature.mAudio.mValue.mMixer.mEnabled = false;
        QvxGraph graph(feature);
        ASSERT_EQ(graph.createGraph(), SUCCESS);
        int id, audio;
        if (passThrough) {
            EXPECT_EQ(graph.runGraph(), NOT_READY);
        }
        ASSERT_EQ(graph.addSource(camera({320, 180}, 30), id), SUCCESS);
        EXPECT_EQ(graph.addSource(camera(), id), INVALID_PARAMETER);
        ASSERT_EQ(graph.addSource(microphone(), audio), SUCCESS);
        sourcesFail = true;
        EXPECT_EQ(graph.runGraph(), FAILED);
        sourcesFail = false;
        ASSERT_EQ(graph.runGraph(), SUCCESS);
        GraphImpl& impl = *GraphImpl::of(&graph);
        const Picture picture = grab(impl.getVideoTee());
        EXPECT_EQ(picture.width, passThrough ? 640 : 320);
        EXPECT_EQ(picture.at(100, 100), red);
        EXPECT_TRUE(Flow(impl.getVideoTee(), "sink").advances(10));
        EXPECT_TRUE(Flow(impl.getAudioTee(), "sink").advances(10));
        EXPECT_EQ(graph.removeSource(0), WRONG_STATE);
        EXPECT_EQ(graph.removeSource(audio), WRONG_STATE);
        EXPECT_EQ(graph.destroyGraph(), SUCCESS);
    }
}

// A device that is slow to open blocks no other call, and destroyGraph waits for it.
TEST(GraphLife, StaysUsableWhileADeviceOpens)
{
    RunningGraph graph;
    int first;
    ASSERT_EQ(graph.addSource(camera(), first), SUCCESS);
    for (const bool fails : {true, false}) {
        sourcesBlock = true;
        sourcesFail = fails;
        std::jthread opening([&] {
            int id = -1;
            EXPECT_EQ(graph.addSource(camera(), id), fails ? FAILED : SUCCESS);
        });
        ASSERT_TRUE(waitFor([] { return sourcesBlocked == 1; }));
        EXPECT_EQ(graph.setVideoOverlayInfo(first, place(10, 10, {100, 100})), SUCCESS);
        auto destroyed =
            std::async(std::launch::async, [&] { return fails ? SUCCESS : graph.destroyGraph(); });
        EXPECT_TRUE(fails || destroyed.wait_for(200ms) == std::future_status::timeout);
        sourcesBlock = false;
        EXPECT_EQ(destroyed.get(), SUCCESS);
    }
    EXPECT_EQ(sourcesAlive, 0);
}

// A device that is slow to close leaves the mix at once.
TEST(GraphLife, StaysUsableWhileADeviceCloses)
{
    RunningGraph graph;
    int first, second;
    ASSERT_EQ(graph.addSource(camera(), place(0, 0, {100, 100}), first), SUCCESS);
    ASSERT_EQ(graph.addSource(camera(), place(200, 0, {100, 100}), second), SUCCESS);
    EXPECT_EQ(waitForColour(graph.video(), 250, 50, red), red);
    sourcesBlock = true;
    const std::jthread closing([&] { EXPECT_EQ(graph.removeSource(second), SUCCESS); });
    ASSERT_TRUE(waitFor([] { return sourcesBlocked == 1; }));
    EXPECT_EQ(graph.getSourceController(second), nullptr);
    EXPECT_EQ(graph.setVideoOverlayInfo(first, place(10, 10, {100, 100})), SUCCESS);
    EXPECT_EQ(waitForColour(graph.video(), 250, 50, blue), blue);
    sourcesBlock = false;
    EXPECT_EQ(graph.destroyGraph(), SUCCESS); // waits for it
}
