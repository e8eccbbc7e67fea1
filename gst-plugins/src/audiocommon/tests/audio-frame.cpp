// The base class's guarantees, tested with two elements defined here.
#include "gst-plugins/src/audiocommon/element.h"
#include "gst-plugins/src/audiocommon/tests/run.h"
#include "platform/log/log.h"
#include "tests/harness/process.h"
#include <gmock/gmock.h>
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
static const Property slowProperties[] = {{.label = "file", .type = Property::text, .rebuilds = true}};
static const Description slow = {
    "testslow", "TestSlow", "Slow", "Slow", slowProperties, [](const Settings& settings) {
        auto engine = std::make_unique<Slow>();
        if (!settings.text("file").empty()) std::this_thread::sleep_for(100ms);
        engine->loaded = float(settings.text("file").size());
        return std::unique_ptr<Engine>(std::move(engine));
    }};

TEST(AudioElementBase, ReblocksWithoutLoss)
{
    for (const int channels : {1, 2}) {
        const Sound sound = measure::noise(0, 1.0025);
        Sound expected = sound;
        for (size_t i = 0; i < expected.size(); ++i) expected[i] *= float(i / channels % 480 + 1) / 480;
        const auto heard = [&](auto nextSize) {
            Sound result = run("testblocks", sound, channels, nextSize);
            std::copy_n(expected.begin(), 480 * channels, result.begin()); // it fades in
            return result;
        };
        std::mt19937 random(3);
        const Sound pieces = heard([&] { return 1 + random() % 1000; });
        const Sound tens = heard([] { return 480; });
        EXPECT_EQ(pieces.size(), sound.size());
        EXPECT_EQ(firstDifference(pieces, expected), expected.size());
        EXPECT_EQ(firstDifference(tens, expected), expected.size());
    }
}

TEST(AudioElementBase, KeepsTimestampsAcrossAGap)
{
    Runner runner("testblocks", 1);
    const auto push = [&](GstClockTime time) {
        GstBuffer* buffer = gst_buffer_new_and_alloc(100 * sizeof(float));
        GST_BUFFER_PTS(buffer) = time;
        gst_buffer_memset(buffer, 0, 0, 100 * sizeof(float));
        gst_harness_push(runner.harness(), buffer);
    };
    push(0);
    push(GST_SECOND);
    gst_harness_push_event(runner.harness(), gst_event_new_eos());
    for (const GstClockTime time : {GstClockTime(0), GstClockTime(GST_SECOND)}) {
        GstBuffer* buffer = gst_harness_try_pull(runner.harness());
        ASSERT_TRUE(buffer);
        EXPECT_EQ(GST_BUFFER_PTS(buffer), time);
        EXPECT_EQ(gst_buffer_get_size(buffer), 100 * sizeof(float));
        gst_buffer_unref(buffer);
    }
}

TEST(AudioElementBase, CopiesSharedBuffers)
{
    // After a tee, two branches share the same buffer.
    Runner runner("testslow", 1);
    GstBuffer* shared = gst_buffer_new_and_alloc(480 * sizeof(float));
    gst_buffer_memset(shared, 0, 0x3f, 480 * sizeof(float));
    gst_harness_push(runner.harness(), gst_buffer_ref(shared));
    GstBuffer* processed = gst_harness_pull(runner.harness());
    float before, after;
    constexpr size_t last = 479 * sizeof(float);
    gst_buffer_extract(shared, last, &before, sizeof(float));
    gst_buffer_extract(processed, last, &after, sizeof(float));
    EXPECT_GT(before, 0.5);
    EXPECT_LT(after, 0.1);
    gst_buffer_unref(shared);
    gst_buffer_unref(processed);
}

TEST(AudioElementBase, ReportsItsLatency)
{
    Runner runner("testblocks", 1);
    runner.push(measure::noise(0, 0.01));
    EXPECT_EQ(gst_harness_query_latency(runner.harness()), 10 * GST_MSECOND);
}

TEST(AudioElementBase, SlowSetterDelaysNoBuffer)
{
    Runner runner("testslow", 1);
    std::atomic<bool> done = false;
    std::thread streaming([&] {
        for (const Sound block(480); !done; std::this_thread::sleep_for(1ms)) runner.push(block);
    });
    while (Slow::processed < 5) std::this_thread::yield();
    const int before = Slow::processed;
    g_object_set(runner.element(), "file", "four", nullptr);
    // The old engine kept running while the new one was built. A blocking setter would have let one buffer
    // through at most.
    EXPECT_GE(Slow::processed - before, 5);
    const int after = Slow::processed;
    while (Slow::processed < after + 2) std::this_thread::yield();
    done = true;
    streaming.join();
    EXPECT_EQ(runner.out.back(), 4);
}

// Inverts the polarity: the worst case for a click.
class Inverter : public Engine {
public:
    void process(Block block) override
    {
        for (float& sample : block[0]) sample = -sample;
    }
};
static const Description inverter = {
    "testinverter", "TestInverter", "Inverter", "Inverter", {}, [](const Settings&) {
        return std::unique_ptr<Engine>(new Inverter);
    }};

static bool isBypassed(GstElement* element)
{
    gboolean bypassed = FALSE;
    g_object_get(element, "bypass", &bypassed, nullptr);
    return bypassed;
}

static float largestStep(const Sound& sound)
{
    float step = 0;
    for (size_t i = 1; i < sound.size(); ++i) step = std::max(step, std::abs(sound[i] - sound[i - 1]));
    return step;
}
// The tone's own steps, and the fade's.
constexpr double smoothStep = 0.25 * 2 * std::numbers::pi * 200 / 48000 * 1.2;

TEST(AudioElementBase, EffectsComeAndGoWithoutClicks)
{
    Runner runner("testinverter", 1);
    std::atomic<bool> done = false;
    const Sound tone = measure::tone(200, -12, 0.01);
    std::thread streaming([&] {
        for (; !done; std::this_thread::sleep_for(1ms)) runner.push(tone);
    });
    for (int i = 0; i < 10; ++i) {
        std::this_thread::sleep_for(20ms);
        g_object_set(runner.element(), "bypass", gboolean(i % 2 == 0), nullptr);
    }
    g_object_set(runner.element(), "bypass", TRUE, nullptr);
    EXPECT_TRUE(vc::harness::eventually([&] { return isBypassed(runner.element()); }));
    done = true;
    streaming.join();
    runner.push(tone);
    EXPECT_LT(largestStep(runner.out), smoothStep);
    EXPECT_LT(*std::min_element(runner.out.begin(), runner.out.end()), -0.2);
    EXPECT_EQ(Sound(runner.out.end() - 480, runner.out.end()), tone) << "nothing is left of it";
}

// The setter returns, and the fade takes place when the stream resumes.
TEST(AudioElementBase, AStalledStreamResumesWithoutAClick)
{
    Runner runner("testinverter", 1);
    const Sound tone = measure::tone(200, -12, 0.01);
    const auto resume = [&] {
        for (int i = 0; i < 5; ++i) runner.push(tone);
    };
    resume();
    g_object_set(runner.element(), "bypass", TRUE, nullptr);
    EXPECT_FALSE(isBypassed(runner.element()));
    resume();
    EXPECT_TRUE(isBypassed(runner.element()));
    EXPECT_EQ(Sound(runner.out.end() - 480, runner.out.end()), tone);
    for (const bool bypass : {false, true, false})
        g_object_set(runner.element(), "bypass", gboolean(bypass), nullptr);
    resume();
    EXPECT_FALSE(isBypassed(runner.element()));
    EXPECT_NE(Sound(runner.out.end() - 480, runner.out.end()), tone);
    EXPECT_LT(largestStep(runner.out), smoothStep);
}

// The gain depends on the length of a path property.
class Path : public Engine {
public:
    void process(Block block) override
    {
        for (float& sample : block[0]) sample = length;
    }
    void update(const Settings& settings) override { length = float(settings.text("file").size()); }
    float length = 0;
};
static const Property pathProperties[] = {{"file", Property::path}};
static const Description path = {
    "testpath", "TestPath",     "Path",
    "Path",     pathProperties, [](const Settings&) {
                                     return std::unique_ptr<Engine>(new Path); }};

TEST(AudioElementBase, TakesPathsFromTheSdkAndFromACommandLine)
{
    Runner runner("testpath file=/tmp/one", 1);
    runner.push(Sound(480));
    EXPECT_EQ(runner.out.back(), 8);
    const char16_t twelve[] = u"/tmp/zwölf.d";
    GVariant* bytes = g_variant_new_fixed_array(G_VARIANT_TYPE_BYTE, twelve, sizeof(twelve), 1);
    g_object_set(runner.element(), "file", bytes, nullptr);
    runner.push(Sound(480));
    EXPECT_EQ(runner.out.back(), 13) << "bytes in UTF-8";
}

static const Description broken = {
    "testbroken", "TestBroken", "Broken", "Broken", {}, [](const Settings&) -> std::unique_ptr<Engine> {
        throw std::runtime_error("the model is missing");
    }};

TEST(AudioElementBase, AFailedEngineIsLoggedAndPassesAudioThrough)
{
    const vc::harness::Folder logs;
    ASSERT_TRUE(vc::log::start({.root = logs.path()}));
    const Sound tone = measure::tone(200, -12, 0.05);
    Runner runner("testbroken", 1);
    runner.push(tone);
    runner.end();
    EXPECT_EQ(runner.out, tone);
    const std::filesystem::path file = *std::filesystem::directory_iterator(vc::log::folder());
    vc::log::stop();
    EXPECT_THAT(vc::harness::contents(file), testing::ContainsRegex("testbroken.*the model is missing"));
}

int main(int argc, char** argv)
{
    testing::InitGoogleTest(&argc, argv);
    gst_init(&argc, &argv);
    registerElement(nullptr, blocks);
    registerElement(nullptr, slow);
    registerElement(nullptr, inverter);
    registerElement(nullptr, path);
    registerElement(nullptr, broken);
    return RUN_ALL_TESTS();
}
