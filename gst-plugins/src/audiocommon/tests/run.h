// Runs audio through an element on the caller's thread, so that a property set between two buffers takes
// effect exactly there, and ThreadSanitizer sees every hand-over.
#pragma once
#include "dsp/common/tests/measure.h"
#include <gst/check/gstharness.h>
#include <gtest/gtest.h>
#include <sstream>

using measure::Sound;

class Runner {
public:
    /// `line` as in gst-launch-1.0: a factory and its settings.
    Runner(const std::string& line, int channels) : channels_(channels)
    {
        std::istringstream words(line);
        std::string factory;
        words >> factory;
        element_ = gst_element_factory_make(factory.c_str(), nullptr);
        if (!element_) throw std::runtime_error("no element " + factory);
        for (std::string setting; words >> setting;) {
            const size_t equals = setting.find('=');
            gst_util_set_object_arg(G_OBJECT(element_), setting.substr(0, equals).c_str(),
                                    setting.substr(equals + 1).c_str());
        }
        harness_ = gst_harness_new_with_element(element_, "sink", "src");
        gst_harness_set_src_caps_str(
            harness_,
            ("audio/x-raw,format=F32LE,rate=48000,layout=interleaved,channels=" + std::to_string(channels))
                .c_str());
    }
    ~Runner()
    {
        gst_harness_teardown(harness_);
        gst_object_unref(element_);
    }
    Runner(const Runner&) = delete;

    /// Interleaved samples in; what came out so far is in `out`.
    void push(std::span<const float> samples)
    {
        GstBuffer* buffer = gst_buffer_new_memdup(samples.data(), samples.size_bytes());
        GST_BUFFER_PTS(buffer) = gst_util_uint64_scale(pushed_ / channels_, GST_SECOND, measure::rate);
        pushed_ += samples.size();
        EXPECT_EQ(gst_harness_push(harness_, buffer), GST_FLOW_OK);
        pull();
    }
    void end()
    {
        gst_harness_push_event(harness_, gst_event_new_eos());
        pull();
    }
    GstElement* element() const { return element_; }
    GstHarness* harness() const { return harness_; }

    Sound out;

private:
    void pull()
    {
        while (GstBuffer* buffer = gst_harness_try_pull(harness_)) {
            const auto time = gst_util_uint64_scale_round(GST_BUFFER_PTS(buffer), measure::rate, GST_SECOND);
            EXPECT_NEAR(double(time), double(out.size() / channels_), 1) << "timestamps follow the samples";
            const size_t before = out.size();
            out.resize(before + gst_buffer_get_size(buffer) / sizeof(float));
            gst_buffer_extract(buffer, 0, &out[before], gst_buffer_get_size(buffer));
            gst_buffer_unref(buffer);
        }
    }

    int channels_;
    GstHarness* harness_;
    GstElement* element_;
    size_t pushed_ = 0;
};

/// All of `sound`, interleaved, in buffers of the frame counts that `nextSize` gives.
template <class Size>
Sound run(const std::string& element, std::span<const float> sound, int channels, Size nextSize)
{
    Runner runner(element, channels);
    for (size_t at = 0, size; at < sound.size(); at += size) {
        size = std::min<size_t>(nextSize() * channels, sound.size() - at);
        runner.push(sound.subspan(at, size));
    }
    runner.end();
    return runner.out;
}

/// The index of the first differing sample, or the length if all are equal.
inline size_t firstDifference(const Sound& a, const Sound& b)
{
    return size_t(std::mismatch(a.begin(), a.end(), b.begin(), b.end()).first - a.begin());
}
