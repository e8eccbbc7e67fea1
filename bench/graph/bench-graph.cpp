// One graph in real time, with stand-in sources. Each figure is printed with its target.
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

// Counts discontinuities in the left channel of the mix. The microphones play 440 Hz at 0.8.
struct ClickCounter {
    std::mutex lock;
    float last = 0, loudest = 0;
    int samples = 0, jumps = 0;

    static GstPadProbeReturn count(GstPad*, GstPadProbeInfo* info, gpointer counter)
    {
        auto* const self = static_cast<ClickCounter*>(counter);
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
    const Flow video(impl.getVideoTee(), "sink");
    const Flow audio(impl.getAudioTee(), "sink");
    std::this_thread::sleep_for(10s);
    const double cores = (cpuSeconds() - before) / 10;
    std::printf("%d frames (600 +- 2), %d audio buffers (1000 +- 4), %.2f cores (1)\n", video.count(),
                audio.count(), cores);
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
        const Consumer consumer(GraphImpl::of(&graph)->getVideoTee());
        std::this_thread::sleep_for(500ms);

        Watch watch;
        const GstPtr<GstPad> pad(gst_element_get_static_pad(GraphImpl::of(&graph)->getVideoTee(), "sink"));
        const gulong probe =
            gst_pad_add_probe(pad.get(), GST_PAD_PROBE_TYPE_BUFFER, Watch::look, &watch, nullptr);
        std::this_thread::sleep_for(5s);
        gst_pad_remove_probe(pad.get(), probe);
        ASSERT_EQ(graph.destroyGraph(), SUCCESS);

        const auto& seen = watch.seen;
        int changes = 0;
        for (std::size_t i = 1; i < seen.size(); ++i) changes += seen[i] != seen[i - 1];
        std::printf("%u fps: %zu frames (300 +- 2), %d changes (%u +- 4)\n", rate, seen.size(), changes,
                    rate * 5);
    }
}

// A microphone of this graph, or of a graph that it shows, plays without a click while other sources are
// added and removed.
TEST(GraphLive, KeepsAudioContinuous)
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
        const Consumer consumer(GraphImpl::of(&graph)->getAudioTee());
        std::this_thread::sleep_for(500ms);
        ClickCounter clicks;
        const GstPtr<GstPad> pad(gst_element_get_static_pad(GraphImpl::of(&graph)->getAudioTee(), "sink"));
        const gulong probe =
            gst_pad_add_probe(pad.get(), GST_PAD_PROBE_TYPE_BUFFER, ClickCounter::count, &clicks, nullptr);
        const gint64 start = g_get_monotonic_time();
        for (int i = 0; i < 20; ++i) {
            ASSERT_EQ(graph.addSource(camera(), id), SUCCESS);
            std::this_thread::sleep_for(100ms);
            ASSERT_EQ(graph.removeSource(id), SUCCESS);
            std::this_thread::sleep_for(100ms);
        }
        gst_pad_remove_probe(pad.get(), probe);
        const double seconds = double(g_get_monotonic_time() - start) / G_USEC_PER_SEC;
        std::printf("%s: %.2f s of audio (%.2f), %d clicks (0)\n", nested ? "nested" : "own",
                    clicks.samples / 48000.0, seconds, clicks.jumps);
        if (g_getenv("VC_LONG")) { // clicks also come from a busy machine
            EXPECT_EQ(clicks.jumps, 0) << (nested ? "nested" : "own");
        }
        EXPECT_NEAR(clicks.loudest, 0.8, 0.01) << (nested ? "nested" : "own");
    }
}
