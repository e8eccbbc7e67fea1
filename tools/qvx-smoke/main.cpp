// Records what a graph composes, and reports the result. It is the shortest program that uses the SDK, and
// serves as its smoke test.
//
//     qvx-smoke                                  ten seconds at 1080p60 into a file, whose path it prints
//     qvx-smoke --seconds 60 --size 1280x720 --fps 30 --output /tmp/film.mp4
//     qvx-smoke --camera 1                       with the first camera as a source
//     qvx-smoke --encoder hevc --format mov      h264, hevc, av1; mp4, mov, mp3 (audio only)
//     qvx-smoke --second-record /tmp/other.mp4   joins the same encoder a second later
//     qvx-smoke --pause 3                        pauses three times for half a second
//     qvx-smoke --rtmp rtmp://server/live/key    also streams
//     qvx-smoke --complete                       completes recordings that were cut off, and prints their
//     paths
#include <chrono>
#include <clocale>
#include <cstdio>
#include <cstdlib>
#include <functional>
#include <map>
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
    Encoder::QvxVideoEncoder encoder = Encoder::VIDEO_ENCODER_H264_SOFTWARE;
    Sink::QvxRecordFormat format = Sink::RECORD_FORMAT_MP4;
    std::string output;
    std::string secondRecord;
    std::string rtmp;
    int pauses = 0;
    int camera = 0; // from 1
};

[[noreturn]] void fail(const std::string& what, int result = 0)
{
    std::fprintf(stderr, "qvx-smoke: %s (%d)\n", what.c_str(), result);
    std::exit(1);
}

void check(const char* what, QvxResult result)
{
    if (result != SUCCESS) fail(std::string("cannot ") + what, result);
}

template <class Value>
bool choose(const std::map<std::string, Value>& values, const std::string& name, Value& value)
{
    const auto found = values.find(name);
    if (found != values.end()) value = found->second;
    return found != values.end();
}

Options parse(int count, char** arguments)
{
    Options options;
    const auto number = [](int& to) {
        return [&to](const std::string& value) { return (to = std::atoi(value.c_str())) > 0; };
    };
    const auto text = [](std::string& to) {
        return [&to](const std::string& value) { return !(to = value).empty(); };
    };
    const std::map<std::string, std::function<bool(const std::string&)>> known = {
        {"--seconds", number(options.seconds)},
        {"--pause", number(options.pauses)},
        {"--camera", number(options.camera)},
        {"--output", text(options.output)},
        {"--second-record", text(options.secondRecord)},
        {"--rtmp", text(options.rtmp)},
        {"--size",
         [&](const std::string& value) {
             return std::sscanf(value.c_str(), "%dx%d", &options.size.mWidth, &options.size.mHeight) == 2;
         }},
        {"--fps",
         [&](const std::string& value) {
             return (options.rate.mNumerator = static_cast<unsigned>(std::atoi(value.c_str()))) > 0;
         }},
        {"--encoder",
         [&](const std::string& value) {
             return choose({{"h264", Encoder::VIDEO_ENCODER_H264_SOFTWARE},
                            {"hevc", Encoder::VIDEO_ENCODER_H265_SOFTWARE},
                            {"av1", Encoder::VIDEO_ENCODER_AV1_SOFTWARE}},
                           value, options.encoder);
         }},
        {"--format", [&](const std::string& value) {
             return choose({{"mp4", Sink::RECORD_FORMAT_MP4},
                            {"mov", Sink::RECORD_FORMAT_QUICKTIME},
                            {"mp3", Sink::RECORD_FORMAT_MP3}},
                           value, options.format);
         }}};
    for (int i = 1; i < count; i += 2) {
        const auto option = known.find(arguments[i]);
        if (option == known.end()) {
            std::fputs("usage: qvx-smoke [--seconds N] [--size 1280x720] [--fps N] [--camera N] [--pause N]\n"
                       "    [--encoder h264|hevc|av1] [--format mp4|mov|mp3] [--output FILE]\n"
                       "    [--second-record FILE] [--rtmp URL]\n"
                       "    or --complete\n",
                       stderr);
            std::exit(2);
        }
        if (i + 1 >= count || !option->second(arguments[i + 1])) fail(option->first + " needs another value");
    }
    if (options.output.empty()) {
        const char* const extensions[] = {"", ".mp4", ".mov", ".mp3"};
        options.output = "/tmp/qvx-smoke-" + std::to_string(getpid()) + extensions[options.format];
    }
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
    param.mAudioProfile = {Encoder::AUDIO_ENCODER_AAC, 48000, 2, 160000};
    if (options.format == Sink::RECORD_FORMAT_MP3) {
        param.mAudioProfile.mEncoder = Encoder::AUDIO_ENCODER_MP3;
        return param;
    }
    param.mVideoProfile.mEncoder = options.encoder;
    param.mVideoProfile.mResultion = options.size;
    param.mVideoProfile.mBitrate = 6000;
    param.mVideoProfile.mFrameRate = options.rate;
    param.mVideoProfile.mKeyFrameInterval = static_cast<int>(2 * options.rate.mNumerator);
    param.mVideoProfile.mH264Profile = Encoder::H264_PROFILE_HIGH;
    return param;
}

// Uses the first capture mode that has the graph's size.
void addCamera(Graph::QvxGraph& graph, const Options& options)
{
    QvxList<Device::QvxVideoSourceDevice> cameras;
    Device::Manager::QvxDeviceManager::getVideoSourceDeviceList(cameras);
    if (cameras.size() < unsigned(options.camera)) fail("there is no such camera");
    const auto& camera = cameras.at(unsigned(options.camera) - 1);
    Source::QvxVideoSourceProperty property;
    property.mDevice = camera;
    property.mResolution = options.size;
    property.mFrameRate = options.rate;
    for (const auto& mode : camera.mCapabilities)
        if (mode.mResolution == options.size && property.mFormat == VIDEO_FORMAT_UNKNOWN)
            property.mFormat = mode.mFormat;
    int id = -1;
    check("add the camera", graph.addSource(property, id));
}

void onRecordEvent(int, Graph::QvxRecordEvent event, void*)
{
    if (event == Graph::RECORD_INPUT_STALLED) std::puts("the video or audio input has stalled");
    if (event == Graph::RECORD_DISK_FULL) std::puts("the disk is full");
    if (event == Graph::RECORD_FAILED) std::puts("the recording has failed");
    if (event == Graph::RECORD_DATA_LOST) std::puts("parts of the recording are missing");
    if (event == Graph::RECORD_CONTINUED) std::puts("the recording continues in another file");
}

int record(Graph::QvxGraph& graph, int encoder, int format, const std::string& path)
{
    std::wstring wide(path.size() + 1, L'\0');
    if (std::mbstowcs(wide.data(), path.c_str(), wide.size()) == std::size_t(-1))
        fail("the path is not UTF-8");
    Sink::QvxRecordParam param;
    param.mFileFormat = format;
    param.mOutputPath.setString(wide.c_str());
    int id = -1;
    check("start recording", graph.addRecord(param, encoder, id));
    check("set the record callback", graph.setRecordCallback(id, onRecordEvent, nullptr));
    return id;
}

int stream(Graph::QvxGraph& graph, int encoder, const std::string& url)
{
    const std::size_t slash = url.rfind('/');
    if (slash == std::string::npos) fail("not a URL: " + url);
    Sink::QvxRTMPStreamParam param;
    param.mServer.setString(url.substr(0, slash).c_str());
    param.mPath.setString(url.substr(slash + 1).c_str());
    int id = -1;
    check("start streaming", graph.addStream(param, encoder, id));
    return id;
}

void run(Graph::QvxGraph& graph, const Options& options)
{
    using namespace std::chrono_literals;
    int encoder = -1;
    check("create the encoder", graph.createEncoder(describeEncoder(options), encoder));
    const int first = record(graph, encoder, options.format, options.output);
    const auto start = std::chrono::steady_clock::now();
    const auto end = start + std::chrono::seconds(options.seconds);
    const int streamId = options.rtmp.empty() ? -1 : stream(graph, encoder, options.rtmp);
    int second = -1;
    if (!options.secondRecord.empty()) {
        std::this_thread::sleep_for(1s);
        second = record(graph, encoder, options.format, options.secondRecord);
    }
    for (int i = 0; i < options.pauses; ++i) {
        std::this_thread::sleep_for(500ms);
        check("pause", graph.pauseRecord(first));
        std::this_thread::sleep_for(500ms);
        check("resume", graph.resumeRecord(first));
    }
    std::this_thread::sleep_until(end);
    if (second >= 0) check("finish the second recording", graph.removeRecord(second));
    if (streamId >= 0) check("end the stream", graph.removeStream(streamId));
    // On a busy machine the program itself may wake up late.
    const std::chrono::duration<double> recorded = std::chrono::steady_clock::now() - start;
    check("finish the recording", graph.removeRecord(first));

    Encoder::QvxEncoderStats stats;
    check("read the encoder's counters", graph.getEncoderStats(encoder, stats));
    std::printf("%s\n%llu frames, %llu dropped, in %.3f seconds\n", options.output.c_str(),
                static_cast<unsigned long long>(stats.mFrameCount),
                static_cast<unsigned long long>(stats.mDropCount), recorded.count());
    check("destroy the encoder", graph.destroyEncoder(encoder));
}

int completeRecordings()
{
    QvxList<QvxString> completed;
    Sink::QvxUnfinishedRecords::complete(completed);
    for (const QvxString& path : completed) std::puts(path.getString());
    return 0;
}

} // namespace

int main(int count, char** arguments)
{
    std::setlocale(LC_CTYPE, "C.UTF-8");
    if (count == 2 && std::string(arguments[1]) == "--complete") return completeRecordings();
    const Options options = parse(count, arguments);
    check("start the SDK", QvxCore::init(Log::LOG_LEVEL_WARNING, Log::LOG_TYPE_REALTIME, nullptr));
    {
        Graph::QvxGraph graph(describeGraph(options));
        check("create the graph", graph.createGraph());
        check("run the graph", graph.runGraph());
        if (options.camera) addCamera(graph, options);
        // Let the graph catch up with the clock after its start.
        std::this_thread::sleep_for(std::chrono::milliseconds(500));
        run(graph, options);
        check("destroy the graph", graph.destroyGraph());
    }
    QvxCore::uninit();
    return 0;
}
