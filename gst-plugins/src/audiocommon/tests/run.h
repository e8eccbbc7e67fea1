// Runs sound through an element in a real pipeline.
#pragma once
#include "dsp/common/tests/measure.h"
#include <gst/app/app.h>
#include <gst/gst.h>
#include <gtest/gtest.h>

using measure::Sound;

/// Interleaved `sound` through `pipeline`, in buffers of the frame counts that `nextSize` gives.
template <class Size>
static Sound run(const std::string& element, const Sound& sound, int channels, Size nextSize)
{
    const std::string line = "appsrc name=in format=time caps=audio/x-raw,format=F32LE,rate=48000,"
                             "layout=interleaved,channels=" +
                             std::to_string(channels) + " ! " + element + " ! appsink name=out sync=false";
    GstElement* pipeline = gst_parse_launch(line.c_str(), nullptr);
    GstElement* in = gst_bin_get_by_name(GST_BIN(pipeline), "in");
    GstElement* out = gst_bin_get_by_name(GST_BIN(pipeline), "out");
    g_object_set(in, "max-bytes", guint64(0), nullptr);
    gst_element_set_state(pipeline, GST_STATE_PLAYING);

    const size_t frames = sound.size() / channels;
    for (size_t at = 0, size; at < frames; at += size) {
        size = std::min<size_t>(nextSize(), frames - at);
        GstBuffer* buffer = gst_buffer_new_memdup(&sound[at * channels], size * channels * sizeof(float));
        GST_BUFFER_PTS(buffer) = gst_util_uint64_scale(at, GST_SECOND, measure::rate);
        gst_app_src_push_buffer(GST_APP_SRC(in), buffer);
    }
    gst_app_src_end_of_stream(GST_APP_SRC(in));

    Sound result;
    while (GstSample* sample = gst_app_sink_pull_sample(GST_APP_SINK(out))) {
        GstBuffer* buffer = gst_sample_get_buffer(sample);
        const auto time = gst_util_uint64_scale_round(GST_BUFFER_PTS(buffer), measure::rate, GST_SECOND);
        EXPECT_NEAR(double(time), double(result.size() / channels), 1) << "timestamps follow the samples";
        GstMapInfo map;
        gst_buffer_map(buffer, &map, GST_MAP_READ);
        const auto* samples = reinterpret_cast<const float*>(map.data);
        result.insert(result.end(), samples, samples + map.size / sizeof(float));
        gst_buffer_unmap(buffer, &map);
        gst_sample_unref(sample);
    }
    gst_element_set_state(pipeline, GST_STATE_NULL);
    gst_object_unref(in);
    gst_object_unref(out);
    gst_object_unref(pipeline);
    return result;
}

/// The place of the first sample that differs; the length when all are equal.
inline size_t firstDifference(const Sound& a, const Sound& b)
{
    return size_t(std::mismatch(a.begin(), a.end(), b.begin(), b.end()).first - a.begin());
}
