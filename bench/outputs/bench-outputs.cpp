// Measures what recording costs besides its encoder, as ratios in one run.
//
//   build/alone 120 bench-outputs [FRAMES [SECONDS]]
//
// 1. Three layers mixed, converted, encoded and written into an MP4, against "x264enc" alone with the same
//    frames: how much of the encoder's speed is left.
// 2. The processor time of a live graph with two recordings on one encoder, against one with a single one.
#include "qvxsdk/Encoder/EncoderGraph.h"
#include "qvxsdk/Encoder/EncoderTable.h"
#include "qvxsdk/Graph/VideoTeeGraph.h"
#include "qvxsdk/Sink/RecordSink.h"
#include <algorithm>
#include <atomic>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <gst/app/gstappsink.h>
#include <gst/app/gstappsrc.h>
#include <qvxsdk/qvxsdk.h>
#include <sys/resource.h>
#include <thread>
#include <unistd.h>
#include <vector>

using namespace QVXSDK;

namespace {

constexpr int distinctFrames = 30; // generated in advance and repeated
constexpr int maxInFlight = 40;    // frames, of which the encoder holds half

[[noreturn]] void fail(const char* what)
{
    std::fprintf(stderr, "failed: %s\n", what);
    std::exit(1);
}

GstPtr<GstElement> launch(const std::string& description)
{
    GError* error = nullptr;
    GstPtr<GstElement> pipeline(gst_parse_launch(description.c_str(), &error));
    if (!pipeline || error) fail(error->message);
    return pipeline;
}

// The pipeline keeps the element alive.
GstElement* find(const GstPtr<GstElement>& pipeline, const char* name)
{
    const GstPtr<GstElement> element(gst_bin_get_by_name(GST_BIN(pipeline.get()), name));
    if (!element) fail(name);
    return element.get();
}

std::vector<GstPtr<GstSample>> makeFrames(const std::string& format)
{
    std::string description = "videotestsrc name=source pattern=zone-plate kx2=6 ky2=6 kt=8 ! "
                              "video/x-raw, width=1920, height=1080, framerate=60/1, format=";
    description += format;
    description += " ! appsink name=sink sync=false";
    const auto pipeline = launch(description);
    g_object_set(find(pipeline, "source"), "num-buffers", distinctFrames, nullptr);
    gst_element_set_state(pipeline.get(), GST_STATE_PLAYING);
    std::vector<GstPtr<GstSample>> samples;
    while (GstSample* const sample = gst_app_sink_pull_sample(GST_APP_SINK(find(pipeline, "sink"))))
        samples.emplace_back(sample);
    gst_element_set_state(pipeline.get(), GST_STATE_NULL);
    return samples;
}

// Sends the frames as fast as they come out at the other end; returns the elapsed seconds.
double feed(GstElement* source, const std::vector<GstPtr<GstSample>>& samples, int frames,
            const std::atomic<int>& out)
{
    const gint64 start = g_get_monotonic_time();
    for (int i = 0; i < frames; ++i) {
        while (i - out > maxInFlight) g_usleep(200);
        GstSample* const sample = samples[i % samples.size()].get();
        GstBuffer* const buffer = gst_buffer_copy(gst_sample_get_buffer(sample));
        GST_BUFFER_PTS(buffer) = i * GST_SECOND / 60;
        GST_BUFFER_DURATION(buffer) = GST_SECOND / 60;
        gst_app_src_set_caps(GST_APP_SRC(source), gst_sample_get_caps(sample));
        gst_app_src_push_buffer(GST_APP_SRC(source), buffer);
    }
    while (frames - out > maxInFlight) g_usleep(200);
    return double(g_get_monotonic_time() - start) / 1e6;
}

void count(GstElement* encoder, std::atomic<int>& out)
{
    const GstPtr<GstPad> pad(gst_element_get_static_pad(encoder, "src"));
    const auto passed = [](GstPad*, GstPadProbeInfo*, gpointer data) {
        ++*static_cast<std::atomic<int>*>(data);
        return GST_PAD_PROBE_OK;
    };
    gst_pad_add_probe(pad.get(), GST_PAD_PROBE_TYPE_BUFFER, passed, &out, nullptr);
}

Encoder::QvxEncoderParam describeEncoder()
{
    Encoder::QvxEncoderParam param;
    param.mVideoProfile.mEncoder = Encoder::VIDEO_ENCODER_H264_SOFTWARE;
    param.mVideoProfile.mResultion = {1920, 1080};
    param.mVideoProfile.mBitrate = 8000;
    param.mVideoProfile.mFrameRate = {60, 1};
    param.mVideoProfile.mKeyFrameInterval = 120;
    param.mVideoProfile.mH264Profile = Encoder::H264_PROFILE_HIGH;
    return param;
}

Sink::QvxRecordParam describeFile(const std::string& path)
{
    Sink::QvxRecordParam param;
    param.mFileFormat = Sink::RECORD_FORMAT_MP4;
    param.mOutputPath.setString(std::wstring(path.begin(), path.end()).c_str());
    return param;
}

double encodeAlone(int frames)
{
    std::atomic<int> out = 0;
    const auto samples = makeFrames("I420");
    const auto pipeline =
        launch("appsrc name=source format=time  "
               "capsfilter name=filter caps=video/x-h264,profile=high ! fakesink sync=false async=false");
    // The same encoder and settings as a recording uses.
    const auto encoder =
        Encoder::EncoderTable::create(*Encoder::EncoderTable::find(Encoder::VIDEO_ENCODER_H264_SOFTWARE),
                                      describeEncoder().mVideoProfile, {60, 1});
    gst_bin_add(GST_BIN(pipeline.get()), encoder.get());
    if (!gst_element_link_many(find(pipeline, "source"), encoder.get(), find(pipeline, "filter"), nullptr))
        fail("link the encoder");
    count(encoder.get(), out);
    gst_element_set_state(pipeline.get(), GST_STATE_PLAYING);
    const double seconds = feed(find(pipeline, "source"), samples, frames, out);
    gst_element_set_state(pipeline.get(), GST_STATE_NULL);
    return seconds;
}

double record(int frames, const std::string& path)
{
    std::atomic<int> out = 0;
    const auto samples = makeFrames("BGRA");
    const auto mixer =
        launch("d3d11compositor name=m background=1 sink_1::xpos=100 sink_1::width=480 sink_1::height=270 "
               "sink_2::xpos=900 sink_2::width=480 sink_2::height=270 ! "
               "video/x-raw(memory:D3D11Memory), format=BGRA, width=1920, height=1080, framerate=60/1 ! "
               "proxysink name=out  appsrc name=source format=time ! d3d11upload ! tee name=t  "
               "t. ! queue ! m.  t. ! queue ! m.  t. ! queue ! m.");
    Graph::VideoTeeGraph tee("bench", {Graph::GRAPHICS_API_D3D11, "I420", "2:3:5:1", false, false});
    Encoder::EncoderGraph encoder("bench", describeEncoder(), false);
    encoder.setInput({true, false, "I420", {1920, 1080}, {60, 1}});
    Sink::RecordSink file("bench", describeFile(path), true, false, [](Graph::QvxRecordEvent) {});
    if (tee.createPipeline() || encoder.createPipeline()) fail("create the pipelines");
    tee.setProxySink(find(mixer, "out"));
    GstElement* const branch = tee.addBranch();
    encoder.setInputProxySinks(branch, nullptr);
    const GstPtr<GstIterator> all(
        gst_bin_iterate_all_by_element_factory_name(GST_BIN(encoder.getPipeline()), "x264enc"));
    GValue found = G_VALUE_INIT;
    if (gst_iterator_next(all.get(), &found) != GST_ITERATOR_OK) fail("find the encoder");
    count(GST_ELEMENT(g_value_get_object(&found)), out);
    g_value_unset(&found);
    if (file.start() || encoder.runPipeline() || tee.runPipeline()) fail("run the pipelines");
    encoder.addOutput(file.getOutput());
    tee.linkBranch(branch);
    gst_element_set_state(mixer.get(), GST_STATE_PLAYING);
    const double seconds = feed(find(mixer, "source"), samples, frames, out);
    Encoder::QvxEncoderStats stats;
    encoder.getStats(stats);
    if (stats.mDropCount)
        std::printf("%llu frames were lost\n", static_cast<unsigned long long>(stats.mDropCount));
    gst_element_set_state(mixer.get(), GST_STATE_NULL);
    return seconds;
}

double processorTime()
{
    rusage usage{};
    getrusage(RUSAGE_SELF, &usage);
    return double(usage.ru_utime.tv_sec + usage.ru_stime.tv_sec) +
           double(usage.ru_utime.tv_usec + usage.ru_stime.tv_usec) / 1e6;
}

// Returns the processor time of a live graph.
double recordLive(int recordings, int seconds, const std::string& path)
{
    Graph::QvxGraphFeature feature;
    feature.mVideo.mEnabled = feature.mVideo.mValue.mMixer.mEnabled = true;
    feature.mVideo.mValue.mMixer.mValue.mResolution = {1920, 1080};
    feature.mVideo.mValue.mMixer.mValue.mFrameRate = {60, 1};
    Graph::QvxGraph graph(feature);
    int encoder = -1, id = -1;
    if (graph.createGraph() || graph.runGraph() || graph.createEncoder(describeEncoder(), encoder))
        fail("run a graph");
    for (int i = 0; i < recordings; ++i)
        if (graph.addRecord(describeFile(path + std::to_string(i)), encoder, id)) fail("record");
    const double start = processorTime();
    std::this_thread::sleep_for(std::chrono::seconds(seconds));
    const double used = processorTime() - start;
    std::ignore = graph.destroyGraph();
    return used;
}

} // namespace

int main(int argc, char** argv)
{
    const int frames = argc > 1 ? std::atoi(argv[1]) : 600;
    const int seconds = argc > 2 ? std::atoi(argv[2]) : 5;
    const std::string folder =
        std::filesystem::temp_directory_path() / ("bench-outputs-" + std::to_string(getpid()));
    std::filesystem::create_directory(folder);
    if (QvxCore::init(Log::LOG_LEVEL_WARNING, Log::LOG_TYPE_REALTIME, nullptr) != SUCCESS) return 1;

    double alone = 1e9, whole = 1e9;
    for (int round = 0; round < 2; ++round) {
        alone = std::min(alone, encodeAlone(frames));
        whole = std::min(whole, record(frames, folder + "/a.mp4"));
    }
    std::printf("mix, encode, write  %.2f x the speed of the encoder alone, %.1f x real time\n",
                alone / whole, frames / 60. / whole);
    double one = 0, two = 0;
    for (int round = 0; round < 3; ++round) {
        one += recordLive(1, seconds, folder + "/one");
        two += recordLive(2, seconds, folder + "/two");
    }
    std::printf("a second recording  %+.1f %% processor time\n", 100 * (two / one - 1));
    std::filesystem::remove_all(folder);
    QvxCore::uninit();
    return 0;
}
