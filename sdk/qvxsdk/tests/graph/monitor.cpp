// The audio monitor plays on the default output.
#include "qvxsdk/Pipeline/Chain.h"
#include "qvxsdk/Sink/AudioMonitorSink.h"
#include "tests/harness/sound.h"
#include <gst/app/gstappsink.h>
#include <gtest/gtest.h>
#include <qvxsdk/QvxCore.h>

using namespace QVXSDK;

namespace {

// A tone of 480 samples at a time.
class Tone : public BasePipeline {
public:
    Tone(int channels, Sink::AudioMonitorSink* monitor)
        : BasePipeline("tone", true, false), mChannels(channels), mMonitor(monitor)
    {
    }
    ~Tone() override { endPipeline(); }
    GstElement* end = nullptr;

private:
    QvxResult implementPipeline() override
    {
        Chain chain(getPipeline());
        GstElement* const source = chain.add("audiotestsrc");
        chain.addCaps(parseCaps("audio/x-raw, format=F32LE, rate=48000, layout=interleaved, channels=" +
                                std::to_string(mChannels)));
        end = chain.add(mMonitor ? "appsink" : "proxysink");
        if (!chain.isComplete()) return FAILED;
        g_object_set(source, "is-live", TRUE, "samplesperbuffer", 480, "freq", 440.0, "volume", 0.25,
                     nullptr);
        if (!mMonitor) return SUCCESS;
        GstAppSinkCallbacks callbacks{};
        callbacks.new_sample = [](GstAppSink* sink, gpointer monitor) {
            GstSample* const sample = gst_app_sink_pull_sample(sink);
            static_cast<Sink::AudioMonitorSink*>(monitor)->pushBuffer(gst_sample_get_buffer(sample));
            gst_sample_unref(sample);
            return GST_FLOW_OK;
        };
        gst_app_sink_set_callbacks(GST_APP_SINK(end), &callbacks, mMonitor, nullptr);
        return SUCCESS;
    }
    const int mChannels;
    Sink::AudioMonitorSink* const mMonitor;
};

} // namespace

TEST(AudioMonitor, PlaysBuffersAndPipelines)
{
    const vc::harness::Sound sound(vc::harness::Sound::around);
    EXPECT_EQ(QvxCore::init(Log::LOG_LEVEL_WARNING, Log::LOG_TYPE_REALTIME, nullptr), QVXSDK::SUCCESS);
    for (const bool buffers : {true, false}) {
        Sink::AudioMonitorSink monitor("monitor", 2, true, buffers);
        ASSERT_EQ(monitor.createPipeline(), SUCCESS);
        Tone tone(2, buffers ? &monitor : nullptr);
        ASSERT_EQ(tone.createPipeline(), SUCCESS);
        ASSERT_EQ(tone.runPipeline(), SUCCESS);
        if (!buffers) monitor.setProxySink(tone.end);
        monitor.followClock(tone);
        ASSERT_EQ(monitor.runPipeline(), SUCCESS);
        double level = 0;
        EXPECT_TRUE(vc::harness::eventually([&] {
            return std::abs((level = sound.level("speaker.monitor", 440)) + 12) < 1;
        })) << level;
        EXPECT_EQ(tone.destroyPipeline(), SUCCESS);
        EXPECT_EQ(monitor.destroyPipeline(), SUCCESS);
        EXPECT_LT(sound.level("speaker.monitor", 440), -60);
    }
    QvxCore::uninit();
}
