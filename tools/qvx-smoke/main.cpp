// Records what a graph composes, and tells what came of it: the shortest program that uses the SDK,
// its smoke test and its benchmark.
//
//     qvx-smoke                          ten seconds at 1080p60 into a file, whose path it prints
//     qvx-smoke --seconds 60 --size 1280x720 --fps 30 --output /tmp/film.mp4
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <qvxsdk/qvxsdk.h>
#include <string>
#include <thread>
#include <unistd.h>

using namespace QVXSDK;

namespace {

struct Options {
    int seconds = 10;
    QvxResolution size{1920, 1080};
    QvxFrameRate rate{60, 1};
    std::string output;
};

[[noreturn]] void fail(const char* what, int result = 0)
{
    std::fprintf(stderr, "qvx-smoke: %s (%d)\n", what, result);
    std::exit(1);
}

void check(const char* what, QvxResult result)
{
    if (result != SUCCESS) fail(what, result);
}

Options parse(int count, char** arguments)
{
    Options options;
    for (int i = 1; i < count; i += 2) {
        const std::string name = arguments[i];
        if (i + 1 >= count) fail(("no value for " + name).c_str());
        const char* value = arguments[i + 1];
        if (name == "--seconds" && (options.seconds = std::atoi(value)) > 0) continue;
        if (name == "--size" && std::sscanf(value, "%dx%d", &options.size.mWidth, &options.size.mHeight) == 2)
            continue;
        if (name == "--fps" && (options.rate.mNumerator = static_cast<unsigned>(std::atoi(value)))) continue;
        if (name == "--output" && *value) {
            options.output = value;
            continue;
        }
        fail(("don't know " + name + " " + value).c_str());
    }
    if (options.output.empty()) options.output = "/tmp/qvx-smoke-" + std::to_string(getpid()) + ".mp4";
    return options;
}

Graph::QvxGraphFeature describeGraph(const Options& options)
{
    Graph::QvxGraphFeature feature;
    feature.mAudio.mEnabled = true;
    feature.mAudio.mValue.mMixer.mEnabled = true;
    feature.mVideo.mEnabled = true;
    auto& mixer = feature.mVideo.mValue.mMixer;
    mixer.mEnabled = true;
    mixer.mValue.mResolution = options.size;
    mixer.mValue.mFrameRate = options.rate;
    mixer.mValue.mBackground.mColor = QvxColor(20, 110, 90, 255);
    return feature;
}

Encoder::QvxEncoderParam describeEncoder(const Options& options)
{
    Encoder::QvxEncoderParam param;
    param.mVideoProfile.mEncoder = Encoder::VIDEO_ENCODER_H264_SOFTWARE;
    param.mVideoProfile.mResultion = options.size;
    param.mVideoProfile.mBitrate = 6000;
    param.mVideoProfile.mFrameRate = options.rate;
    param.mVideoProfile.mKeyFrameInterval = static_cast<int>(2 * options.rate.mNumerator);
    param.mVideoProfile.mH264Profile = Encoder::H264_PROFILE_HIGH;
    param.mAudioProfile = {Encoder::AUDIO_ENCODER_AAC, 48000, 2, 160000};
    return param;
}

} // namespace

int main(int count, char** arguments)
{
    const Options options = parse(count, arguments);
    check("start the SDK", QvxCore::init(Log::LOG_LEVEL_WARNING, Log::LOG_TYPE_REALTIME, nullptr));
    {
        Graph::QvxGraph graph(describeGraph(options));
        check("create the graph", graph.createGraph());
        check("run the graph", graph.runGraph());

        int encoder = -1;
        check("create the encoder", graph.createEncoder(describeEncoder(options), encoder));
        Sink::QvxRecordParam record;
        record.mFileFormat = Sink::RECORD_FORMAT_MP4;
        record.mOutputPath.setString(std::wstring(options.output.begin(), options.output.end()).c_str());
        int recordId = -1;
        check("start recording", graph.addRecord(record, encoder, recordId));
        std::this_thread::sleep_for(std::chrono::seconds(options.seconds));
        check("finish the recording", graph.removeRecord(recordId));

        Encoder::QvxEncoderStats stats;
        check("read the encoder's counters", graph.getEncoderStats(encoder, stats));
        std::printf("%s\n%llu frames, %llu dropped\n", options.output.c_str(),
                    static_cast<unsigned long long>(stats.mFrameCount),
                    static_cast<unsigned long long>(stats.mDropCount));
        check("destroy the encoder", graph.destroyEncoder(encoder));
        check("destroy the graph", graph.destroyGraph());
    }
    QvxCore::uninit();
    return 0;
}
