// What an output hears while the host exchanges one scene for another.
#include "qvxsdk/Graph/GraphInputs.h"
#include "test-tools.h"
#include "tests/harness/tone.h"
#include <algorithm>
#include <array>
#include <cmath>
#include <gst/app/gstappsink.h>
#include <gst/app/gstappsrc.h>
#include <numbers>
#include <span>

using namespace tests;
using namespace std::chrono_literals;
using vc::harness::decibel, vc::harness::toneLevel;

namespace {

constexpr int rate = 48000, block = rate / 100;
constexpr double amplitude = 0.25, hz[] = {440, 1000}; // of the left and right channel

// Scenes capture the same music with timestamps that differ by up to a millisecond.
struct Scene {
    double volume;
    GstClockTime delay;
    DataFlow::Feed feed{};

    void deliver(int first) const
    {
        const GstPtr<GstBuffer> buffer(gst_buffer_new_allocate(nullptr, block * 2 * sizeof(float), nullptr));
        GST_BUFFER_PTS(buffer.get()) = gst_util_uint64_scale(guint64(first), GST_SECOND, rate) + delay;
        GST_BUFFER_DURATION(buffer.get()) = 10 * GST_MSECOND;
        if (volume == 0) GST_BUFFER_FLAG_SET(buffer.get(), GST_BUFFER_FLAG_GAP); // as a mixer marks silence
        {
            const BufferMap map(buffer.get(), GST_MAP_WRITE);
            for (int i = 0; i < 2 * block; ++i)
                map.data<float>()[i] = float(
                    volume * amplitude * std::sin(2 * std::numbers::pi * hz[i % 2] * (first + i / 2) / rate));
        }
        const GstPtr<GstCaps> caps(gst_caps_from_string("audio/x-raw, format=F32LE, layout=interleaved, "
                                                        "rate=48000, channels=2, channel-mask=(bitmask)3"));
        const GstPtr<GstSample> sample(gst_sample_new(buffer.get(), caps.get(), nullptr, nullptr));
        feed.samples.notify(sample.get(), 0);
    }
};

using Channels = std::array<std::vector<float>, 2>;

Channels hearSwitch(const Scene& before, const Scene& after)
{
    const GstPtr<GstElement> pipeline(
        gst_parse_launch("appsrc name=in ! appsink name=out sync=false", nullptr));
    const GstPtr<GstElement> in(gst_bin_get_by_name(GST_BIN(pipeline.get()), "in"));
    const GstPtr<GstElement> out(gst_bin_get_by_name(GST_BIN(pipeline.get()), "out"));
    const DataFlow::Demand demand;
    const DataFlow::Demand::Claim consumer(demand);
    GraphAudioInput input(in.get(), demand, rate, 2);
    gst_element_set_state(pipeline.get(), GST_STATE_PLAYING);

    input.attach(before.feed);
    for (int i = 0; i < 10; ++i) before.deliver(i * block);
    input.detach();
    input.attach(after.feed);
    for (int i = 10; i < 30; ++i) {
        before.deliver(i * block);
        after.deliver(i * block - block / 3);
    }
    gst_app_src_end_of_stream(GST_APP_SRC(in.get()));

    Channels heard;
    while (const GstPtr<GstSample> sample{gst_app_sink_pull_sample(GST_APP_SINK(out.get()))}) {
        GstBuffer* const buffer = gst_sample_get_buffer(sample.get());
        const BufferMap map(buffer, GST_MAP_READ);
        const bool isGap = GST_BUFFER_FLAG_IS_SET(buffer, GST_BUFFER_FLAG_GAP); // mixers skip it
        for (std::size_t i = 0; i < map.size() / sizeof(float); ++i)
            heard[i % 2].push_back(isGap ? 0 : map.data<float>()[i]);
    }
    gst_element_set_state(pipeline.get(), GST_STATE_NULL);
    return heard;
}

// Each sample of a sine is predicted by the two before it; the residual, relative to the tone, is a click.
double loudestClick(const std::vector<float>& samples, double tone)
{
    const double turn = 2 * std::cos(2 * std::numbers::pi * tone / rate);
    double loudest = 0;
    for (std::size_t i = 2; i < samples.size(); ++i)
        loudest =
            std::max(loudest, std::abs(samples[i] - turn * samples[i - 1] + samples[i - 2]) / amplitude);
    return loudest;
}

} // namespace

TEST(GraphInputs, FadeFromOneSceneToTheNext)
{
    const Scene music{1, 0}, delayedMusic{1, 1310 * GST_USECOND}, silence{0, 0};
    for (const auto& [before, after] : {std::pair(&music, &delayedMusic),
                                        {&delayedMusic, &music},
                                        {&music, &silence},
                                        {&silence, &music}}) {
        Channels heard;
        std::chrono::steady_clock::time_point start;
        do { // a detached scene is heard for 250 ms, and a busy machine may take longer for the switch
            start = std::chrono::steady_clock::now();
            heard = hearSwitch(*before, *after);
        } while (std::chrono::steady_clock::now() - start > 200ms);
        for (const int channel : {0, 1}) {
            const std::span<const float> samples = heard[channel];
            ASSERT_NEAR(double(samples.size()), 30 * block - block / 3, 100) << "lost or repeated";
            EXPECT_LT(loudestClick(heard[channel], hz[channel]), 0.02);
            EXPECT_NEAR(toneLevel(samples.first(5 * block), hz[channel], rate),
                        decibel(before->volume * amplitude), 0.1);
            EXPECT_NEAR(toneLevel(samples.last(5 * block), hz[channel], rate),
                        decibel(after->volume * amplitude), 0.1);
        }
    }
}
