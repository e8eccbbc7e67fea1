#include "qvxsdk/Pipeline/BasePipeline.h"
#include "qvxsdk/Pipeline/GstHelper.h"
#include <chrono>
#include <filesystem>
#include <functional>
#include <gst/app/gstappsrc.h>
#include <gst/pbutils/pbutils.h>
#include <gtest/gtest.h>
#include <qvxsdk/QvxCore.h>
#include <qvxsdk/QvxResult.h>
#include <thread>
#include <unistd.h>

using namespace QVXSDK;
using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

namespace {

// A pipeline from a launch line.
class Launched : public BasePipeline {
public:
    Launched(std::string line, bool wait, bool drain) : BasePipeline("launched", wait, drain), mLine(line) {}
    ~Launched() override { endPipeline(); }

    QvxResult runResult = SUCCESS;              // of prerunPipeline
    std::function<void(GstMessage*)> onMessage; // set before createPipeline

    GstElement* find(const char* name) // borrowed
    {
        GstElement* const element = gst_bin_get_by_name(GST_BIN(getPipeline()), name);
        if (element) gst_object_unref(element);
        return element;
    }

private:
    QvxResult implementPipeline() override
    {
        GstElement* const bin = gst_parse_bin_from_description_full(mLine.c_str(), FALSE, nullptr,
                                                                    GST_PARSE_FLAG_FATAL_ERRORS, nullptr);
        if (!bin) return CREATE_FAILED;
        addElement(bin);
        return SUCCESS;
    }
    QvxResult prerunPipeline() override { return runResult; }
    void onBusMessage(GstMessage* message) override
    {
        if (onMessage) onMessage(message);
    }

    const std::string mLine;
};

class Pipeline : public testing::Test {
protected:
    static void SetUpTestSuite()
    {
        EXPECT_EQ(QvxCore::init(Log::LOG_LEVEL_NONE, Log::LOG_TYPE_REALTIME, nullptr), QVXSDK::SUCCESS);
    }
    static void TearDownTestSuite() { QvxCore::uninit(); }
};

template <class F>
double secondsOf(F work)
{
    const auto start = Clock::now();
    work();
    return std::chrono::duration<double>(Clock::now() - start).count();
}

// 0 for a file without an index.
double secondsIn(const std::filesystem::path& file)
{
    GstDiscoverer* const discoverer = gst_discoverer_new(10 * GST_SECOND, nullptr);
    GstDiscovererInfo* const info =
        gst_discoverer_discover_uri(discoverer, ("file://" + file.string()).c_str(), nullptr);
    double seconds = 0;
    if (info && gst_discoverer_info_get_result(info) == GST_DISCOVERER_OK)
        seconds = double(gst_discoverer_info_get_duration(info)) / GST_SECOND;
    if (info) gst_discoverer_info_unref(info);
    g_object_unref(discoverer);
    return seconds;
}

} // namespace

TEST_F(Pipeline, LifeCycleResults)
{
    Launched wrong("nosuchelement", true, false);
    EXPECT_EQ(wrong.runPipeline(), NOT_RUNNING);
    EXPECT_EQ(wrong.createPipeline(), CREATE_FAILED);
    EXPECT_EQ(wrong.getState(), BasePipeline::NotCreated);
    EXPECT_EQ(wrong.getPipeline(), nullptr);

    Launched pipeline("fakesrc ! fakesink", true, false);
    ASSERT_EQ(pipeline.createPipeline(), SUCCESS);
    GstElement* const first = pipeline.getPipeline();
    EXPECT_EQ(pipeline.createPipeline(), SUCCESS);
    EXPECT_EQ(pipeline.getPipeline(), first);
    pipeline.runResult = INVALID_PARAMETER;
    EXPECT_EQ(pipeline.runPipeline(), INVALID_PARAMETER);
    EXPECT_EQ(pipeline.getState(), BasePipeline::Created);
    pipeline.runResult = SUCCESS;
    EXPECT_EQ(pipeline.runPipeline(), SUCCESS);
    EXPECT_EQ(pipeline.getState(), BasePipeline::Running);
    EXPECT_EQ(pipeline.destroyPipeline(), SUCCESS);
    EXPECT_EQ(pipeline.destroyPipeline(), SUCCESS);
    EXPECT_EQ(pipeline.createPipeline(), SUCCESS); // and once more from the start
    EXPECT_EQ(pipeline.runPipeline(), SUCCESS);
}

TEST_F(Pipeline, ErrorEndsTheWaitForPlaying)
{
    // The error comes from the stream, after PLAYING was accepted.
    Launched pipeline("fakesrc ! identity error-after=1 ! fakesink", true, false);
    ASSERT_EQ(pipeline.createPipeline(), SUCCESS);
    for (int i = 0; i < 2; ++i) {
        EXPECT_EQ(pipeline.runPipeline(), OPERATION_FAILED);
        EXPECT_EQ(pipeline.getState(), BasePipeline::Created);
    }
}

// Ending a recording whose video has stalled: the file gets its index, also the second time.
TEST_F(Pipeline, EndOfStreamPassesAStalledBranch)
{
    const std::filesystem::path file = testing::TempDir() + std::to_string(getpid()) + "-sdk-stalled.mp4";
    Launched feeder("audiotestsrc is-live=true ! audio/x-raw,rate=48000 ! proxysink name=sound "
                    "videotestsrc is-live=true ! video/x-raw,width=64,height=64 ! valve name=valve ! "
                    "proxysink name=picture",
                    true, false);
    Launched recorder(
        "proxysrc name=sound ! queue ! avenc_aac ! queue ! mux. "
        "proxysrc name=picture ! queue ! x264enc speed-preset=ultrafast tune=zerolatency ! queue ! mux. "
        "mp4mux name=mux ! filesink location=" +
            file.string(),
        false, true);
    for (int round = 0; round < 2; ++round) {
        std::filesystem::remove(file);
        ASSERT_EQ(feeder.createPipeline(), SUCCESS);
        ASSERT_EQ(recorder.createPipeline(), SUCCESS);
        for (const char* name : {"sound", "picture"})
            g_object_set(recorder.find(name), "proxysink", feeder.find(name), nullptr);
        ASSERT_EQ(feeder.runPipeline(), SUCCESS);
        recorder.followClock(feeder);
        ASSERT_EQ(recorder.runPipeline(), SUCCESS);
        std::this_thread::sleep_for(1500ms);
        g_object_set(feeder.find("valve"), "drop", TRUE, nullptr);
        std::this_thread::sleep_for(2s); // until the audio has filled every queue
        recorder.endPipeline();
        feeder.endPipeline();
        EXPECT_GT(secondsIn(file), 1);
    }
    std::filesystem::remove(file);
}

// The sink is blocked, so EOS never arrives. What was written before is kept.
TEST_F(Pipeline, AFrozenSinkIsGivenUp)
{
    const std::filesystem::path file = testing::TempDir() + std::to_string(getpid()) + "-sdk-frozen.raw";
    Launched feeder("audiotestsrc is-live=true ! proxysink name=sound", false, false);
    Launched pipeline(
        "proxysrc name=sound ! queue max-size-buffers=3 ! identity name=stuck ! filesink buffer-mode=2 "
        "location=" +
            file.string(),
        false, true);
    std::atomic<bool> started = false;
    pipeline.onMessage = [&](GstMessage* message) {
        if (GST_MESSAGE_TYPE(message) == GST_MESSAGE_STREAM_START) started = true;
    };
    ASSERT_EQ(feeder.createPipeline(), SUCCESS);
    ASSERT_EQ(pipeline.createPipeline(), SUCCESS);
    g_object_set(pipeline.find("sound"), "proxysink", feeder.find("sound"), nullptr);
    ASSERT_EQ(pipeline.runPipeline(), SUCCESS);
    ASSERT_EQ(feeder.runPipeline(), SUCCESS);
    while (!started || std::filesystem::file_size(file) == 0) std::this_thread::sleep_for(10ms);
    GstPad* const pad = gst_element_get_static_pad(pipeline.find("stuck"), "src");
    gst_pad_add_probe(
        pad, GST_PAD_PROBE_TYPE_BLOCK_DOWNSTREAM,
        [](GstPad*, GstPadProbeInfo*, gpointer) { return GST_PAD_PROBE_OK; }, nullptr, nullptr);
    gst_object_unref(pad);
    std::this_thread::sleep_for(2s); // until all queues are full and the feeder is stuck
    const auto written = std::filesystem::file_size(file);
    const double seconds = secondsOf([&] { EXPECT_EQ(pipeline.destroyPipeline(), SUCCESS); });
    EXPECT_GT(written, 0u);
    EXPECT_GE(std::filesystem::file_size(file), written);
    std::filesystem::remove(file);
    EXPECT_GT(seconds, 4.9);
}

// The caller frees what the callback uses, right after the pipeline is gone.
TEST_F(Pipeline, NoCallbackOutlivesThePipeline)
{
    for (int i = 0; i < 50; ++i) {
        auto seen = std::make_unique<std::vector<int>>();
        std::atomic<bool> busy = false;
        Launched pipeline("fakesrc ! fakesink", false, false);
        pipeline.onMessage = [&](GstMessage* message) {
            busy = true;
            std::this_thread::sleep_for(1ms);
            seen->push_back(GST_MESSAGE_TYPE(message));
        };
        ASSERT_EQ(pipeline.createPipeline(), SUCCESS);
        ASSERT_EQ(pipeline.runPipeline(), SUCCESS);
        while (!busy) std::this_thread::yield();
        pipeline.endPipeline();
        seen.reset();
    }
}

// A pipeline that removes itself when it fails.
TEST_F(Pipeline, MayBeDestroyedByItsOwnCallback)
{
    auto pipeline = std::make_unique<Launched>("fakesrc ! identity error-after=5 ! fakesink", false, false);
    std::atomic<bool> ran = false;
    std::atomic<bool> gone = false;
    pipeline->onMessage = [&](GstMessage* message) {
        if (GST_MESSAGE_TYPE(message) != GST_MESSAGE_ERROR) return;
        while (!ran) std::this_thread::yield();
        std::atomic<bool>& told = gone; // this function is gone as well then
        pipeline.reset();
        told = true;
    };
    ASSERT_EQ(pipeline->createPipeline(), SUCCESS);
    ASSERT_EQ(pipeline->runPipeline(), SUCCESS);
    ran = true;
    for (int i = 0; i < 500 && !gone; ++i) std::this_thread::sleep_for(10ms);
    EXPECT_TRUE(gone);
}
