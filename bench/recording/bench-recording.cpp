// The processor time of a recording, as a ratio to ffmpeg's for the same job in the same run.
//
//   build/alone 90 --fresh with-camera bench-recording [SECONDS [ROUNDS]]
//
// A 1080p60 camera full size and once more scaled, and a picture, recorded with x264 at the same settings.
// Each job runs in a process of its own; starting it counts, so that short runs say little.
#include "tests/harness/media.h"
#include "tests/harness/process.h"
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <qvxsdk/qvxsdk.h>
#include <stdexcept>
#include <sys/resource.h>
#include <thread>

using namespace QVXSDK;
using namespace std::chrono_literals;

namespace {

constexpr int bitrate = 8000; // kbit/s

// ---- ours, in a child process

void check(const char* what, QvxResult result)
{
    if (result != SUCCESS) throw std::runtime_error(std::string(what) + ": " + std::to_string(result));
}

Graph::Mixer::QvxVideoOverlayInfo place(int x, int y, QvxResolution size)
{
    Graph::Mixer::QvxVideoOverlayInfo overlay;
    overlay.mX = x;
    overlay.mY = y;
    overlay.mSize = size;
    return overlay;
}

void addSources(Graph::QvxGraph& graph, const std::string& picture)
{
    QvxList<Device::QvxVideoSourceDevice> cameras;
    Device::Manager::QvxDeviceManager::getVideoSourceDeviceList(cameras);
    Source::QvxVideoSourceProperty camera;
    camera.mDevice = cameras.at(0);
    camera.mFormat = VIDEO_FORMAT_YUY2;
    camera.mResolution = {1920, 1080};
    camera.mFrameRate = {60, 1};
    int id = -1;
    check("add the camera", graph.addSource(camera, place(0, 0, {1920, 1080}), id));
    Source::QvxReferenceSourceProperty again;
    again.mGraph = &graph;
    again.mSourceId = id;
    check("show it again", graph.addSource(again, place(60, 60, {640, 360}), id));
    Source::QvxImageSourceProperty image;
    image.mPath.setString(std::wstring(picture.begin(), picture.end()).c_str());
    check("add the picture", graph.addSource(image, place(1200, 60, {640, 360}), id));
}

void record(int seconds, const std::string& picture, const std::string& path)
{
    check("start the SDK", QvxCore::init(Log::LOG_LEVEL_WARNING, Log::LOG_TYPE_REALTIME, nullptr));
    {
        Graph::QvxGraphFeature feature;
        feature.mVideo.mEnabled = feature.mVideo.mValue.mMixer.mEnabled = true;
        feature.mVideo.mValue.mMixer.mValue.mResolution = {1920, 1080};
        feature.mVideo.mValue.mMixer.mValue.mFrameRate = {60, 1};
        Graph::QvxGraph graph(feature);
        check("create the graph", graph.createGraph());
        check("run the graph", graph.runGraph());
        addSources(graph, picture);
        std::this_thread::sleep_for(500ms);

        Encoder::QvxEncoderParam param;
        param.mVideoProfile.mEncoder = Encoder::VIDEO_ENCODER_H264_SOFTWARE;
        param.mVideoProfile.mResultion = {1920, 1080};
        param.mVideoProfile.mBitrate = bitrate;
        param.mVideoProfile.mFrameRate = {60, 1};
        param.mVideoProfile.mKeyFrameInterval = 120;
        param.mVideoProfile.mH264Profile = Encoder::H264_PROFILE_HIGH;
        int encoder = -1, id = -1;
        check("create the encoder", graph.createEncoder(param, encoder));
        Sink::QvxRecordParam file;
        file.mFileFormat = Sink::RECORD_FORMAT_MP4;
        file.mOutputPath.setString(std::wstring(path.begin(), path.end()).c_str());
        check("record", graph.addRecord(file, encoder, id));
        std::this_thread::sleep_for(std::chrono::seconds(seconds));
        check("end the recording", graph.removeRecord(id));
        check("destroy the graph", graph.destroyGraph());
    }
    QvxCore::uninit();
}

// ---- the comparison

std::vector<std::string> ffmpegCommand(int seconds, const std::string& picture, const std::string& path)
{
    const std::string rate = std::to_string(bitrate) + "k";
    return {"ffmpeg",
            "-nostdin",
            "-v",
            "error",
            "-y",
            "-f",
            "v4l2",
            "-input_format",
            "yuyv422",
            "-framerate",
            "60",
            "-video_size",
            "1920x1080",
            "-i",
            "/dev/video0",
            "-i",
            picture,
            "-filter_complex",
            "[0:v]split[full][more]; [more]scale=640:360[small]; [full][small]overlay=60:60[both]; "
            "[both][1:v]overlay=1200:60, format=yuv420p",
            "-c:v",
            "libx264",
            "-preset",
            "veryfast",
            "-bf",
            "0",
            "-profile:v",
            "high",
            "-g",
            "120",
            "-threads",
            "10",
            "-rc-lookahead",
            "9",
            "-b:v",
            rate,
            "-maxrate",
            rate,
            "-bufsize",
            std::to_string(bitrate * 6 / 10) + "k",
            "-t",
            std::to_string(seconds),
            path};
}

double childrensTime()
{
    rusage usage{};
    getrusage(RUSAGE_CHILDREN, &usage);
    return double(usage.ru_utime.tv_sec + usage.ru_stime.tv_sec) +
           double(usage.ru_utime.tv_usec + usage.ru_stime.tv_usec) / 1e6;
}

// Returns the processor time in seconds for each recorded frame, so that lost ones save nothing.
double measure(const char* name, const std::vector<std::string>& command, const std::string& path)
{
    const double before = childrensTime();
    if (vc::harness::Process(command, {.cameras = true}).wait() != 0)
        throw std::runtime_error(std::string(name) + " has failed");
    const double used = childrensTime() - before;
    const vc::harness::Media media(path);
    const auto& times = media.video().times;
    const double length = times.back() - times.front() + 1 / 60.;
    std::printf("%-8s %5.2f s for %.2f s, %zu frames, %.0f missing\n", name, used, length, times.size(),
                length * 60 - double(times.size()));
    std::fflush(stdout);
    return used / double(times.size());
}

void compare(const std::string& self, int seconds, int rounds)
{
    const vc::harness::Folder folder;
    const std::string picture = folder / "picture.png", ours = folder / "ours.mp4",
                      theirs = folder / "theirs.mp4";
    vc::harness::outputOf(
        {"ffmpeg", "-v", "error", "-f", "lavfi", "-i", "testsrc2=s=640x360", "-frames:v", "1", picture});
    double own = 0, stock = 0;
    for (int round = 0; round < rounds; ++round) {
        stock += measure("ffmpeg", ffmpegCommand(seconds, picture, theirs), theirs);
        own += measure("SDK", {self, "record", std::to_string(seconds), picture, ours}, ours);
    }
    std::printf("recording  %.2f of ffmpeg's processor time (0.75)\n", own / stock);
}

} // namespace

int main(int count, char** arguments)
try {
    if (count == 5 && std::string(arguments[1]) == "record") {
        record(std::atoi(arguments[2]), arguments[3], arguments[4]);
    } else {
        compare(arguments[0], count > 1 ? std::atoi(arguments[1]) : 20,
                count > 2 ? std::atoi(arguments[2]) : 1);
    }
    return 0;
} catch (const std::exception& error) {
    std::fprintf(stderr, "bench-recording: %s\n", error.what());
    return 1;
}
