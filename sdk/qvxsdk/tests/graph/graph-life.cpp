// A graph from its making to its end, with what comes and goes in between.
#include "qvxsdk/Graph/GraphImpl.h"
#include "test-source.h"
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
    GstElement* picture() { return impl().getVideoTee(); }
};

Mixer::QvxVideoOverlayInfo place(int x, int y, QvxResolution size)
{
    Mixer::QvxVideoOverlayInfo overlay;
    overlay.mX = x;
    overlay.mY = y;
    overlay.mSize = size;
    return overlay;
}

std::wstring wide(const std::string& utf8)
{
    glong length = 0;
    gunichar* const text = g_utf8_to_ucs4_fast(utf8.c_str(), -1, &length);
    const std::wstring result(text, text + length);
    g_free(text);
    return result;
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

// Without any source the background and the silence flow already.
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
        {
            const Flow picture(impl.getVideoTee(), "sink");
            const Flow sound(impl.getAudioTee(), "sink");
            std::this_thread::sleep_for(1s);
            EXPECT_NEAR(picture.count(), 60, 6);
            EXPECT_NEAR(sound.count(), 100, 10);
        }
        EXPECT_EQ(grab(impl.getVideoTee()).at(10, 10), blue);
        EXPECT_EQ(graph.destroyGraph(), SUCCESS);
    }
}

// Added before the run or during it, a source lies where it was put, and ids are never given twice.
TEST(GraphLife, MixesSourcesAtTheirPlaces)
{
    QvxGraph graph(makeFeature());
    int early = -1, late = -1, sound = -1;
    EXPECT_EQ(graph.addSource(camera(), early), WRONG_STATE);
    ASSERT_EQ(graph.createGraph(), SUCCESS);
    ASSERT_EQ(graph.addSource(camera(), place(100, 50, {200, 100}), early), SUCCESS);
    ASSERT_EQ(graph.runGraph(), SUCCESS);
    ASSERT_EQ(graph.addSource(camera(), place(400, 200, {100, 100}), late), SUCCESS);
    ASSERT_EQ(graph.addSource(microphone(), sound), SUCCESS);
    EXPECT_EQ(early, 0);
    EXPECT_EQ(late, 1);
    EXPECT_EQ(sound, 2);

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

// The graph is as it was before, and runs as soon as the reason is gone.
TEST(GraphLife, TakesAFailedRunBack)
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
                                 if (fps > 50 && fps < 70) ++*static_cast<std::atomic<int>*>(user);
                             },
                             &reports};
    ASSERT_EQ(graph.setVideoMixerInfo(video), SUCCESS);
    EXPECT_EQ(waitForColour(graph.picture(), 10, 10, red), red);
    std::this_thread::sleep_for(2500ms);
    EXPECT_GE(reports, 1);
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
    const Flow picture(graph.picture(), "sink");
    std::this_thread::sleep_for(1200ms);
    EXPECT_NEAR(picture.count(), 72, 8);
    EXPECT_EQ(reports, last);
}

// What was mixed at that moment, over black where the graph is transparent.
TEST(GraphLife, TakesSnapshots)
{
    const std::string folder = testing::TempDir();
    for (const QvxBackgroundType background : {BACKGROUND_COLOR, BACKGROUND_TRANSPARENT}) {
        auto feature = makeFeature({1920, 1080});
        feature.mVideo.mValue.mMixer.mValue.mBackground.mType = background;
        RunningGraph graph(feature);
        int id;
        ASSERT_EQ(graph.addSource(camera(), place(100, 50, {200, 100}), id), SUCCESS);
        EXPECT_EQ(waitForColour(graph.picture(), 150, 100, red), red);
        for (const auto& [format, name] :
             {std::pair(IMAGE_FORMAT_JPEG, "ü.jpg"), {IMAGE_FORMAT_PNG, "ü.png"}}) {
            const std::string path = folder + name;
            const auto start = std::chrono::steady_clock::now();
            ASSERT_EQ(graph.takeSnapshot(format, wide(path).c_str()), SUCCESS);
            EXPECT_LT(std::chrono::steady_clock::now() - start, 1s * slower);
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
}

// One graph in another; nobody may show himself, and two who try it at once don't wait for each other.
TEST(GraphLife, ShowsOtherGraphs)
{
    RunningGraph shown, outer;
    int cameraId, id;
    ASSERT_EQ(shown.addSource(camera({640, 360}), cameraId), SUCCESS);
    ASSERT_EQ(outer.addSource(graphSource(shown), place(0, 0, {320, 180}), id), SUCCESS);
    EXPECT_EQ(waitForColour(outer.picture(), 100, 100, red), red);
    EXPECT_EQ(grab(outer.picture()).at(400, 200), blue);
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
        if (round % 2) {
            EXPECT_EQ(one.removeSource(ids[0]), QVXSDK::SUCCESS);
        }
    }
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
    EXPECT_LE(distance(waitForColour(outer.picture(), 100, 100, violet), violet), 2);
    EXPECT_EQ(grab(outer.picture()).at(500, 100), blue);
}

// Whoever reads a graph may want another format; transparent parts are black in those without alpha.
TEST(GraphLife, ConvertsForItsReaders)
{
    auto feature = makeFeature();
    feature.mVideo.mValue.mMixer.mValue.mBackground.mType = BACKGROUND_TRANSPARENT;
    RunningGraph graph(feature);
    struct Reader {
        std::mutex lock;
        std::string format;
        int luma = -1;
    } reader;
    const auto read = [](GstSample* sample, void* user) {
        GstMapInfo map;
        gst_buffer_map(gst_sample_get_buffer(sample), &map, GST_MAP_READ);
        auto* const self = static_cast<Reader*>(user);
        std::lock_guard guard(self->lock);
        self->format =
            gst_structure_get_string(gst_caps_get_structure(gst_sample_get_caps(sample), 0), "format");
        self->luma = map.data[0];
        gst_buffer_unmap(gst_sample_get_buffer(sample), &map);
    };
    QvxResolution size;
    QvxFrameRate rate;
    int id = -1;
    ASSERT_EQ(graph.impl().addGraphVideoSink(VIDEO_FORMAT_NV12, size, rate, read, &reader, id), SUCCESS);
    EXPECT_EQ(size, QvxResolution(640, 360));
    std::this_thread::sleep_for(300ms);
    EXPECT_EQ(graph.impl().removeGraphAudioSink(id), OPERATION_FAILED);
    EXPECT_EQ(graph.removePreview(id), INVALID_PARAMETER);
    EXPECT_EQ(graph.impl().removeGraphVideoSink(id), SUCCESS);
    EXPECT_EQ(reader.format, "NV12");
    EXPECT_EQ(reader.luma, 16);
}

// A graph that another one shows may go first.
TEST(GraphLife, OutlivesTheGraphItShows)
{
    RunningGraph outer;
    int id;
    {
        RunningGraph shown;
        ASSERT_EQ(outer.addSource(graphSource(shown), id), SUCCESS);
    }
    const Flow picture(outer.picture(), "sink");
    std::this_thread::sleep_for(500ms);
    EXPECT_GT(picture.count(), 20);
    EXPECT_EQ(outer.removeSource(id), SUCCESS);
}

// Two graphs use each other's cameras; neither waits for the other.
TEST(GraphLife, RefersToSourcesOfOtherGraphs)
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
                EXPECT_EQ(waitForColour(graph.picture(), 50, 50, red), red);
            }
            EXPECT_EQ(graph.removeSource(id), SUCCESS);
        }
    };
    std::thread other([&] { refer(two, one, first); });
    refer(one, two, second);
    other.join();
    refer(one, one, first);
    EXPECT_EQ(waitForColour(one.picture(), 50, 50, blue), blue);
    EXPECT_EQ(waitForColour(one.picture(), 450, 50, red), red);

    // The camera goes first.
    ASSERT_EQ(one.addSource(reference(two, second), id), SUCCESS);
    ASSERT_EQ(two.removeSource(second), SUCCESS);
    EXPECT_EQ(one.removeSource(id), SUCCESS);
}

// Without a standing mixer the graph shows its one source, scaled or as it is.
TEST(GraphLife, PassesASingleSourceOn)
{
    for (const bool passThrough : {true, false}) {
        auto feature = makeFeature({640, 360});
        feature.mVideo.mValue.mMixer.mEnabled = passThrough;
        feature.mVideo.mValue.mMixer.mValue.mPassThrough = passThrough;
        feature.mAudio.mValue.mMixer.mEnabled = false;
        QvxGraph graph(feature);
        ASSERT_EQ(graph.createGraph(), SUCCESS);
        int id, sound;
        if (passThrough) {
            EXPECT_EQ(graph.runGraph(), NOT_READY);
        }
        ASSERT_EQ(graph.addSource(camera({320, 180}, 30), id), SUCCESS);
        EXPECT_EQ(graph.addSource(camera(), id), INVALID_PARAMETER);
        ASSERT_EQ(graph.addSource(microphone(), sound), SUCCESS);
        sourcesFail = true;
        EXPECT_EQ(graph.runGraph(), FAILED);
        sourcesFail = false;
        ASSERT_EQ(graph.runGraph(), SUCCESS);
        GraphImpl& impl = *GraphImpl::of(&graph);
        const Picture picture = grab(impl.getVideoTee());
        EXPECT_EQ(picture.width, passThrough ? 640 : 320);
        EXPECT_EQ(picture.at(100, 100), red);
        const Flow pictures(impl.getVideoTee(), "sink");
        const Flow sounds(impl.getAudioTee(), "sink");
        std::this_thread::sleep_for(500ms);
        EXPECT_NEAR(pictures.count(), 15, 4);
        EXPECT_NEAR(sounds.count(), 50, 10);
        EXPECT_EQ(graph.removeSource(0), WRONG_STATE);
        EXPECT_EQ(graph.removeSource(sound), WRONG_STATE);
        EXPECT_EQ(graph.destroyGraph(), SUCCESS);
    }
}

// A device that takes long to open holds nobody else up, and is there before the graph can end.
TEST(GraphLife, StaysFreeWhileADeviceOpens)
{
    RunningGraph graph;
    int first;
    ASSERT_EQ(graph.addSource(camera(), first), SUCCESS);
    for (const bool fails : {true, false}) {
        startMs = 1000;
        sourcesFail = fails;
        std::thread opening([&] {
            int id = -1;
            EXPECT_EQ(graph.addSource(camera(), id), fails ? FAILED : SUCCESS);
        });
        std::this_thread::sleep_for(300ms);
        const auto start = std::chrono::steady_clock::now();
        EXPECT_EQ(graph.setVideoOverlayInfo(first, place(10, 10, {100, 100})), SUCCESS);
        EXPECT_LT(std::chrono::steady_clock::now() - start, 100ms * slower);
        if (!fails) {
            EXPECT_EQ(graph.destroyGraph(), SUCCESS);
            EXPECT_GT(std::chrono::steady_clock::now() - start, 400ms);
        }
        opening.join();
        startMs = 0;
        sourcesFail = false;
    }
}

// One that takes long to close is out of the picture at once.
TEST(GraphLife, StaysFreeWhileADeviceCloses)
{
    RunningGraph graph;
    int first, second;
    ASSERT_EQ(graph.addSource(camera(), place(0, 0, {100, 100}), first), SUCCESS);
    ASSERT_EQ(graph.addSource(camera(), place(200, 0, {100, 100}), second), SUCCESS);
    EXPECT_EQ(waitForColour(graph.picture(), 250, 50, red), red);
    stopMs = 1000 * slower;
    std::thread closing([&] { EXPECT_EQ(graph.removeSource(second), SUCCESS); });
    std::this_thread::sleep_for(200ms);
    const auto start = std::chrono::steady_clock::now();
    EXPECT_EQ(graph.getSourceController(second), nullptr);
    EXPECT_EQ(graph.setVideoOverlayInfo(first, place(10, 10, {100, 100})), SUCCESS);
    EXPECT_LT(std::chrono::steady_clock::now() - start, 100ms * slower);
    EXPECT_EQ(waitForColour(graph.picture(), 250, 50, blue), blue);
    EXPECT_LT(std::chrono::steady_clock::now() - start, 700ms * slower);
    stopMs = 0;
    EXPECT_EQ(graph.destroyGraph(), SUCCESS); // waits for it
    closing.join();
}
