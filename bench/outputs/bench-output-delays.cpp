// How long a user waits for recordings and streams, each beside its limit.
//
//   build/alone 120 bench-output-delays
//
// A missed limit is marked but is no failure: on a busy machine it means nothing.
#include "tests/harness/rtmp.h"
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <qvxsdk/qvxsdk.h>
#include <thread>

using namespace QVXSDK;
using namespace std::chrono_literals;
using vc::harness::eventually;

namespace {

void check(QvxResult result)
{
    if (result == SUCCESS) return;
    std::fprintf(stderr, "failed: %d\n", result);
    std::exit(1);
}

void measure(const std::string& name, std::chrono::milliseconds limit, const std::function<void()>& work)
{
    const auto start = std::chrono::steady_clock::now();
    work();
    const auto taken = std::chrono::steady_clock::now() - start;
    std::printf("%-52s %5ld ms, limit %5ld%s\n", name.c_str(), long(taken / 1ms), long(limit.count()),
                taken > limit ? "  MISSED" : "");
}

class Studio {
public:
    Studio()
    {
        check(mGraph.createGraph());
        check(mGraph.runGraph());
    }

    // Encoders hold frames back, and a recording that leaves waits for its last one.
    void leaveSharedEncoder(const std::string& name, Encoder::QvxVideoEncoder kind, unsigned fps)
    {
        const int encoder = createEncoder(kind, fps);
        const int first = record("first.mp4", encoder), second = record("second.mp4", encoder);
        std::this_thread::sleep_for(1s);
        const std::string what = "removeRecord, " + name + " at " + std::to_string(fps) + " fps, ";
        measure(what + "shared", 500ms, [&] { check(mGraph.removeRecord(second)); });
        check(mGraph.pauseRecord(first));
        measure(what + "last, paused", 500ms, [&] { check(mGraph.removeRecord(first)); });
    }

    void disturbStream()
    {
        vc::harness::RtmpServer server;
        Sink::QvxRTMPStreamParam param;
        param.mServer.setString(server.url().substr(0, server.url().size() - 1).c_str());
        param.mPath.setString("show");
        const int encoder = createEncoder(Encoder::VIDEO_ENCODER_H264_SOFTWARE, 30);
        int id = -1;
        const auto waitForState = [&](int state) {
            Sink::QvxStreamStatus status;
            const auto reached = [&] {
                return mGraph.getStreamStatus(id, status) == SUCCESS && status.mState == state;
            };
            check(eventually(reached, 30) ? SUCCESS : FAILED);
        };
        const auto waitForVideo = [&] {
            const auto goal = server.recorded("show") + 20000;
            check(eventually([&] { return server.recorded("show") > goal; }, 30) ? SUCCESS : FAILED);
        };

        measure("addStream", 100ms, [&] { check(mGraph.addStream(param, encoder, id)); });
        measure("stream starts", 2s, waitForVideo);
        server.kill();
        measure("killed server is noticed", 3s, [&] { waitForState(Sink::STREAM_STATE_OTHER); });
        std::this_thread::sleep_for(6s); // until attempts are furthest apart
        server.start();
        measure("stream is back after the server's restart", 6s, waitForVideo);
        std::this_thread::sleep_for(3s);
        server.freeze();
        // Three seconds after the server's kernel has stopped acknowledging: it buffers up to 2 MB.
        measure("frozen server is noticed", 9s, [&] { waitForState(Sink::STREAM_STATE_OTHER); });
        std::this_thread::sleep_for(4s); // until the connection is given up
        server.thaw();
        measure("stream is back after the server's thaw", 6s,
                [&] { waitForState(Sink::STREAM_STATE_PUBLISHING); });
        server.freeze();
        waitForState(Sink::STREAM_STATE_DROPPING);
        measure("removeStream with a frozen server", 100ms, [&] { check(mGraph.removeStream(id)); });
        measure("destroyGraph right after it", 2s, [&] { check(mGraph.destroyGraph()); });
        server.thaw();
    }

private:
    static constexpr QvxResolution size{640, 360};

    static Graph::QvxGraphFeature describeGraph()
    {
        Graph::QvxGraphFeature feature;
        feature.mAudio.mEnabled = feature.mAudio.mValue.mMixer.mEnabled = true;
        feature.mVideo.mEnabled = feature.mVideo.mValue.mMixer.mEnabled = true;
        feature.mVideo.mValue.mMixer.mValue.mResolution = size;
        feature.mVideo.mValue.mMixer.mValue.mFrameRate = {30, 1};
        return feature;
    }

    int createEncoder(Encoder::QvxVideoEncoder kind, unsigned fps)
    {
        const Encoder::QvxEncoderParam param{{kind, size, 3000, {fps, 1}, 300},
                                             {Encoder::AUDIO_ENCODER_AAC, 48000, 2, 128000}};
        int id = -1;
        check(mGraph.createEncoder(param, id));
        return id;
    }

    int record(const char* name, int encoder)
    {
        Sink::QvxRecordParam param;
        param.mFileFormat = Sink::RECORD_FORMAT_MP4;
        param.mOutputPath.setString((mFolder / name).wstring().c_str());
        int id = -1;
        check(mGraph.addRecord(param, encoder, id));
        return id;
    }

    const vc::harness::Folder mFolder;
    Graph::QvxGraph mGraph{describeGraph()};
};

} // namespace

int main()
{
    check(QvxCore::init(Log::LOG_LEVEL_WARNING, Log::LOG_TYPE_REALTIME, nullptr));
    {
        Studio studio;
        for (const unsigned fps : {30, 15}) {
            studio.leaveSharedEncoder("H.264", Encoder::VIDEO_ENCODER_H264_SOFTWARE, fps);
            studio.leaveSharedEncoder("HEVC", Encoder::VIDEO_ENCODER_H265_SOFTWARE, fps);
        }
        studio.leaveSharedEncoder("AV1", Encoder::VIDEO_ENCODER_AV1_SOFTWARE, 30);
        studio.disturbStream();
    }
    QvxCore::uninit();
    return 0;
}
