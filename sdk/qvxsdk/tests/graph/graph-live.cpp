// In real time: a full picture, frame by frame, for less than one core.
#include "qvxsdk/Graph/GraphImpl.h"
#include "test-source.h"
#include <algorithm>
#include <chrono>
#include <cmath>
#include <mutex>
#include <thread>

using namespace tests;
using namespace std::chrono_literals;

namespace {

// Samples one pixel of every frame.
struct Watch {
    std::mutex lock;
    std::vector<std::uint32_t> seen;

    static GstPadProbeReturn look(GstPad*, GstPadProbeInfo* info, gpointer watch)
    {
        GstMapInfo map;
        gst_buffer_map(GST_PAD_PROBE_INFO_BUFFER(info), &map, GST_MAP_READ);
        const std::uint32_t pixel = *reinterpret_cast<const std::uint32_t*>(map.data + 400);
        gst_buffer_unmap(GST_PAD_PROBE_INFO_BUFFER(info), &map);
        auto* const self = static_cast<Watch*>(watch);
        std::lock_guard guard(self->lock);
        self->seen.push_back(pixel);
        return GST_PAD_PROBE_OK;
    }
};

// Listens to the left channel of the mix, and counts where it jumps. The microphones play 440 Hz at 0.8.
struct Ear {
    std::mutex lock;
    float last = 0, loudest = 0;
    int samples = 0, jumps = 0;

    static GstPadProbeReturn listen(GstPad*, GstPadProbeInfo* info, gpointer ear)
    {
        auto* const self = static_cast<Ear*>(ear);
        std::lock_guard guard(self->lock);
        GstMapInfo map;
        gst_buffer_map(GST_PAD_PROBE_INFO_BUFFER(info), &map, GST_MAP_READ);
        const auto* const samples = reinterpret_cast<const float*>(map.data);
        for (gsize i = 0; i < map.size / sizeof(float); i += 2) {
            // A tone of 440 Hz at full scale moves by 0.058 at most from one sample to the next.
            self->jumps += self->samples++ && std::abs(samples[i] - self->last) > 0.07F;
            self->last = samples[i];
            self->loudest = std::max(self->loudest, samples[i]);
        }
        gst_buffer_unmap(GST_PAD_PROBE_INFO_BUFFER(info), &map);
        return GST_PAD_PROBE_OK;
    }
};

} // namespace

TEST(GraphLive, MixesEveryFrameForLessThanACore)
{
    QvxGraph graph(makeFeature({1920, 1080}));
    ASSERT_EQ(graph.createGraph(), SUCCESS);
    ASSERT_EQ(graph.runGraph(), SUCCESS);
    GraphImpl& impl = *GraphImpl::of(&graph);
    std::this_thread::sleep_for(300ms);
    const double before = cpuSeconds();
    const Flow picture(impl.getVideoTee(), "sink");
    const Flow sound(impl.getAudioTee(), "sink");
    std::this_thread::sleep_for(10s);
    const int pictures = picture.count(), sounds = sound.count();
    const double cores = (cpuSeconds() - before) / 10;
    std::printf("%d pictures, %d sounds, %.2f cores\n", pictures, sounds, cores);
    EXPECT_NEAR(pictures, 600, 2);
    EXPECT_NEAR(sounds, 1000, 4);
    EXPECT_LT(cores, 1);
}

// A camera that changes its colour with every frame: each of them is shown, and for as long as the next.
TEST(GraphLive, ShowsEveryFrameOfASource)
{
    for (const unsigned rate : {60u, 30u}) {
        QvxGraph graph(makeFeature());
        ASSERT_EQ(graph.createGraph(), SUCCESS);
        ASSERT_EQ(graph.runGraph(), SUCCESS);
        int id;
        cameraPattern = blinkingPattern;
        ASSERT_EQ(graph.addSource(camera({640, 360}, rate), id), SUCCESS);
        cameraPattern = redPattern;
        std::this_thread::sleep_for(500ms);

        Watch watch;
        GstPad* const pad = gst_element_get_static_pad(GraphImpl::of(&graph)->getVideoTee(), "sink");
        const gulong probe = gst_pad_add_probe(pad, GST_PAD_PROBE_TYPE_BUFFER, Watch::look, &watch, nullptr);
        std::this_thread::sleep_for(5s);
        gst_pad_remove_probe(pad, probe);
        gst_object_unref(pad);
        ASSERT_EQ(graph.destroyGraph(), SUCCESS);

        const auto& seen = watch.seen;
        int changes = 0;
        for (std::size_t i = 1; i < seen.size(); ++i) changes += seen[i] != seen[i - 1];
        EXPECT_NEAR(int(seen.size()), 300, 2);
        EXPECT_NEAR(changes, int(rate) * 5, 4);
    }
}

// A microphone of this graph, or of a graph that it shows, sounds on without a click while others come and
// go.
TEST(GraphLive, KeepsSoundWhole)
{
    for (const bool nested : {false, true}) {
        QvxGraph graph(makeFeature()), shown(makeFeature());
        for (QvxGraph* each : {&graph, &shown}) {
            ASSERT_EQ(each->createGraph(), SUCCESS);
            ASSERT_EQ(each->runGraph(), SUCCESS);
        }
        int id;
        ASSERT_EQ((nested ? shown : graph).addSource(microphone(), id), SUCCESS);
        if (nested) {
            ASSERT_EQ(graph.addSource(graphSource(shown, false, true), id), SUCCESS);
        }
        std::this_thread::sleep_for(500ms);
        Ear ear;
        GstPad* const pad = gst_element_get_static_pad(GraphImpl::of(&graph)->getAudioTee(), "sink");
        const gulong probe = gst_pad_add_probe(pad, GST_PAD_PROBE_TYPE_BUFFER, Ear::listen, &ear, nullptr);
        const gint64 start = g_get_monotonic_time();
        for (int i = 0; i < 20; ++i) {
            ASSERT_EQ(graph.addSource(camera(), id), SUCCESS);
            std::this_thread::sleep_for(100ms);
            ASSERT_EQ(graph.removeSource(id), SUCCESS);
            std::this_thread::sleep_for(100ms);
        }
        gst_pad_remove_probe(pad, probe);
        gst_object_unref(pad);
        const double seconds = double(g_get_monotonic_time() - start) / G_USEC_PER_SEC;
        EXPECT_NEAR(ear.samples, seconds * 48000, 4800);
        EXPECT_EQ(ear.jumps, 0) << (nested ? "nested" : "own");
        EXPECT_NEAR(ear.loudest, 0.8, 0.01) << (nested ? "nested" : "own");
    }
}
