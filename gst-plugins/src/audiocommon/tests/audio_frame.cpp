// What the frame promises to every element, shown with two elements of the test's own.
#include "gst-plugins/src/audiocommon/element.h"
#include "gst-plugins/src/audiocommon/tests/run.h"
#include <thread>

using namespace vc::audio;
using namespace std::chrono_literals;

// Fades in over each block, so that a block that starts at another sample sounds different.
class Blocks : public Engine {
public:
    bool wholeBlocks() const override { return true; }
    void process(Block block) override
    {
        for (const Channel channel : block) {
            ASSERT_EQ(channel.size(), blockFrames);
            for (size_t i = 0; i < blockFrames; ++i) channel[i] *= float(i + 1) / blockFrames;
        }
    }
};
static const Description blocks = {
    "testblocks", "TestBlocks", "Blocks",
    "Blocks",     {},           [](const Settings&) {
                                       return std::unique_ptr<Engine>(new Blocks); }};

// Takes 100 ms to load its file.
class Slow : public Engine {
public:
    void process(Block block) override
    {
        ++processed;
        for (float& sample : block[0]) sample = loaded;
    }
    float loaded = 0;
    static inline std::atomic<int> processed = 0;
};
static const Property slowProperties[] = {{.name = "file", .type = Property::text, .rebuilds = true}};
static const Description slow = {
    "testslow", "TestSlow", "Slow", "Slow", slowProperties, [](const Settings& settings) {
        auto engine = std::make_unique<Slow>();
        if (!settings.text("file").empty()) std::this_thread::sleep_for(100ms);
        engine->loaded = float(settings.text("file").size());
        return std::unique_ptr<Engine>(std::move(engine));
    }};

TEST(AudioFrame, GivesWholeBlocksAndLosesNothing)
{
    for (const int channels : {1, 2}) {
        const Sound sound = measure::noise(0, 1.0025);
        Sound expected = sound;
        for (size_t i = 0; i < expected.size(); ++i) expected[i] *= float(i / channels % 480 + 1) / 480;
        std::mt19937 random(3);
        const Sound pieces = run("testblocks", sound, channels, [&] { return 1 + random() % 1000; });
        const Sound tens = run("testblocks", sound, channels, [] { return 480; });
        EXPECT_EQ(pieces.size(), sound.size());
        EXPECT_EQ(firstDifference(pieces, expected), expected.size());
        EXPECT_EQ(firstDifference(tens, expected), expected.size());
    }
}

TEST(AudioFrame, ReportsItsLatency)
{
    GstElement* pipeline = gst_parse_launch(
        "audiotestsrc is-live=true samplesperbuffer=441 ! testblocks ! fakesink sync=true", nullptr);
    gst_element_set_state(pipeline, GST_STATE_PLAYING);
    gst_element_get_state(pipeline, nullptr, nullptr, GST_SECOND);
    GstQuery* query = gst_query_new_latency();
    ASSERT_TRUE(gst_element_query(pipeline, query));
    GstClockTime latency;
    gst_query_parse_latency(query, nullptr, &latency, nullptr);
    EXPECT_GE(latency, 10 * GST_MSECOND + gst_util_uint64_scale(441, GST_SECOND, 48000));
    gst_query_unref(query);
    gst_element_set_state(pipeline, GST_STATE_NULL);
    gst_object_unref(pipeline);
}

TEST(AudioFrame, SlowSetterDelaysNoBuffer)
{
    GstElement* pipeline = gst_parse_launch(
        "audiotestsrc is-live=true samplesperbuffer=480 ! testslow name=slow ! fakesink", nullptr);
    GstElement* element = gst_bin_get_by_name(GST_BIN(pipeline), "slow");
    gst_element_set_state(pipeline, GST_STATE_PLAYING);
    while (Slow::processed < 5) std::this_thread::sleep_for(1ms);
    const int before = Slow::processed;
    g_object_set(element, "file", "four", nullptr);
    // 100 ms are ten buffers; the old engine went on with them. Blocked, it would have been none.
    EXPECT_GE(Slow::processed - before, 5);
    gst_element_set_state(pipeline, GST_STATE_NULL);
    gst_object_unref(element);
    gst_object_unref(pipeline);
}

int main(int argc, char** argv)
{
    testing::InitGoogleTest(&argc, argv);
    gst_init(&argc, &argv);
    registerElement(nullptr, blocks);
    registerElement(nullptr, slow);
    return RUN_ALL_TESTS();
}
