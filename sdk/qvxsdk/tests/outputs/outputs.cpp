// Recordings and streams of a running graph, judged by the files that players and servers get.
#include "platform/tsan.h"
#include "qvxsdk/Graph/GraphImpl.h"
#include "qvxsdk/tests/graph/test-source.h"
#include "tests/harness/media.h"
#include "tests/harness/rtmp.h"
#include <gst/video/video.h>
#include <gtest/gtest.h>
#include <sys/mount.h>
#include <thread>

using namespace tests;
using namespace std::chrono_literals;
using vc::harness::eventually;
using vc::harness::Folder;
using vc::harness::Media;
using vc::harness::near;

namespace {

constexpr unsigned fps = 30;

// After the SDK has ended: the tracer then lists what nobody has freed.
const int atExit = std::atexit([] { gst_deinit(); });

QvxGraphFeature feature()
{
    return makeFeature({320, 180}, fps);
}

Encoder::QvxEncoderParam encoderParam(int video = Encoder::VIDEO_ENCODER_H264_SOFTWARE,
                                      int audio = Encoder::AUDIO_ENCODER_AAC)
{
    Encoder::QvxEncoderParam param;
    param.mVideoProfile.mEncoder = Encoder::QvxVideoEncoder(video);
    param.mVideoProfile.mResultion = {320, 180};
    param.mVideoProfile.mBitrate = 500;
    param.mVideoProfile.mFrameRate = {fps, 1};
    param.mVideoProfile.mKeyFrameInterval = 10 * fps;
    param.mAudioProfile = {Encoder::QvxAudioEncoder(audio), 48000, 2, 128000};
    return param;
}

Sink::QvxRecordParam file(const std::filesystem::path& path, int format = Sink::RECORD_FORMAT_MP4)
{
    gunichar* const wide = g_utf8_to_ucs4_fast(path.c_str(), -1, nullptr);
    Sink::QvxRecordParam param;
    param.mFileFormat = format;
    param.mOutputPath.setString(std::wstring(wide, wide + g_utf8_strlen(path.c_str(), -1)).c_str());
    g_free(wide);
    return param;
}

Sink::QvxRTMPStreamParam stream(const vc::harness::RtmpServer& server, const char* key)
{
    const std::string url = server.url();
    Sink::QvxRTMPStreamParam param;
    param.mServer.setString(url.substr(0, url.size() - (url.back() == '/')).c_str());
    param.mPath.setString(key);
    return param;
}

class Outputs : public testing::Test {
protected:
    void SetUp() override
    {
        ASSERT_EQ(graph.createGraph(), SUCCESS);
        ASSERT_EQ(graph.runGraph(), SUCCESS);
    }

    int encoder(const Encoder::QvxEncoderParam& param = encoderParam())
    {
        int id = -1;
        EXPECT_EQ(graph.createEncoder(param, id), SUCCESS);
        return id;
    }
    int record(const std::filesystem::path& path, int encoderId, int format = Sink::RECORD_FORMAT_MP4)
    {
        int id = -1;
        EXPECT_EQ(graph.addRecord(file(path, format), encoderId, id), SUCCESS);
        EXPECT_EQ(graph.setRecordCallback(id, hear, this), QVXSDK::SUCCESS);
        return id;
    }
    // Milliseconds that it took.
    int remove(int recordId)
    {
        const auto start = std::chrono::steady_clock::now();
        EXPECT_EQ(graph.removeRecord(recordId), SUCCESS);
        return int((std::chrono::steady_clock::now() - start) / 1ms);
    }

    static void hear(int, QvxRecordEvent event, void* user)
    {
        auto* const self = static_cast<Outputs*>(user);
        std::lock_guard lock(self->eventsLock);
        self->events.push_back(event);
    }
    bool heard(QvxRecordEvent event)
    {
        std::lock_guard lock(eventsLock);
        return std::find(events.begin(), events.end(), event) != events.end();
    }

    Folder folder;
    QvxGraph graph{feature()};
    std::mutex eventsLock;
    std::vector<QvxRecordEvent> events;
};

// Lets a stream of the graph be changed, or lost, before its outputs get it.
class Tamper {
public:
    using Change = std::function<bool(GstBuffer*&)>; // false: the buffer is lost

    Tamper(GstElement* tee, Change change)
        : mChange(std::move(change)), mPad(gst_element_get_static_pad(tee, "sink"))
    {
        const auto probe = [](GstPad*, GstPadProbeInfo* info, gpointer data) {
            const vc::TakenOver<Tamper> self(data);
            auto* buffer = GST_PAD_PROBE_INFO_BUFFER(info);
            const bool keep = self->mChange(buffer);
            GST_PAD_PROBE_INFO_DATA(info) = buffer;
            return keep ? GST_PAD_PROBE_OK : GST_PAD_PROBE_DROP;
        };
        mProbe = gst_pad_add_probe(mPad, GST_PAD_PROBE_TYPE_BUFFER, probe, vc::handOver(this), nullptr);
    }
    ~Tamper()
    {
        gst_pad_remove_probe(mPad, mProbe);
        std::this_thread::sleep_for(50ms); // one may still run
        gst_object_unref(mPad);
    }

private:
    const Change mChange;
    GstPad* const mPad;
    gulong mProbe;
};

bool lose(GstBuffer*&)
{
    return false;
}

// A picture that no encoder makes small.
bool noise(GstBuffer*& buffer)
{
    buffer = gst_buffer_make_writable(buffer);
    GstMapInfo map;
    gst_buffer_map(buffer, &map, GST_MAP_WRITE);
    for (gsize i = 0; i + 4 <= map.size; i += 4) *reinterpret_cast<guint32*>(map.data + i) = g_random_int();
    gst_buffer_unmap(buffer, &map);
    return true;
}

} // namespace

TEST_F(Outputs, WritesEveryFormat)
{
    struct Case {
        int video, audio, format;
        const char *file, *videoCodec, *audioCodec;
    };
    using namespace Encoder;
    for (const Case& one :
         {Case{VIDEO_ENCODER_H264_SOFTWARE, AUDIO_ENCODER_AAC, Sink::RECORD_FORMAT_MP4, "ä.mp4", "h264",
               "aac"},
          Case{VIDEO_ENCODER_H264_SOFTWARE, AUDIO_ENCODER_AAC, Sink::RECORD_FORMAT_QUICKTIME, "b.mov", "h264",
               "aac"},
          Case{VIDEO_ENCODER_H265_SOFTWARE, AUDIO_ENCODER_MP3, Sink::RECORD_FORMAT_MP4, "c.mp4", "hevc",
               "mp3"},
          Case{VIDEO_ENCODER_AV1_SOFTWARE, AUDIO_ENCODER_OPUS, Sink::RECORD_FORMAT_MP4, "d.mp4", "av1",
               "opus"},
          Case{VIDEO_ENCODER_NONE, AUDIO_ENCODER_MP3, Sink::RECORD_FORMAT_MP3, "e.mp3", "", "mp3"}}) {
        SCOPED_TRACE(one.file);
        const auto path = folder / one.file;
        const int encoderId = encoder(encoderParam(one.video, one.audio));
        const int recordId = record(path, encoderId, one.format);
        std::this_thread::sleep_for(1500ms);
        remove(recordId);
        EXPECT_TRUE(heard(RECORD_FINISHED));
        const Media media(path);
        EXPECT_EQ(media.audio().codec, one.audioCodec);
        EXPECT_NEAR(media.audio().duration, 1.5, 0.3);
        if (!*one.videoCodec) continue;
        EXPECT_EQ(media.video().codec, one.videoCodec);
        EXPECT_NEAR(media.video().frames, 1.5 * fps, 9);
        EXPECT_TRUE(near(media.picture(0.5).colour(160, 90), 0x0000ff, 20));
    }
}

// Another size, shape and rate than the graph's.
TEST_F(Outputs, FitsThePictureIntoTheEncodersFrame)
{
    for (const bool keepsShape : {true, false}) {
        auto param = encoderParam();
        param.mVideoProfile.mResultion = {240, 240};
        param.mVideoProfile.mFrameRate = {15, 1};
        param.mVideoProfile.mKeepSourceAspectRatio = keepsShape;
        const int recordId = record(folder / "a.mp4", encoder(param));
        std::this_thread::sleep_for(1500ms);
        remove(recordId);
        const Media media(folder / "a.mp4");
        EXPECT_NEAR(media.video().frames, 1.5 * 15, 5);
        EXPECT_EQ(media.video().width, 240);
        const auto picture = media.picture(0.5);
        EXPECT_TRUE(near(picture.colour(120, 120), 0x0000ff, 20));
        EXPECT_TRUE(near(picture.colour(120, 20), keepsShape ? 0 : 0x0000ff, 20));
    }
}

TEST_F(Outputs, KeepsTenBitsOfAnHDRGraph)
{
    auto bright = feature();
    bright.mVideo.mValue.mHDR.mEnabled = true;
    QvxGraph hdr(bright);
    ASSERT_EQ(hdr.createGraph(), SUCCESS);
    ASSERT_EQ(hdr.runGraph(), SUCCESS);
    int h264 = -1, h265 = -1, id = -1;
    ASSERT_EQ(hdr.createEncoder(encoderParam(), h264), SUCCESS);
    ASSERT_EQ(hdr.createEncoder(encoderParam(Encoder::VIDEO_ENCODER_H265_SOFTWARE), h265), SUCCESS);
    EXPECT_EQ(hdr.addRecord(file(folder / "a.mp4"), h264, id), INVALID_PARAMETER);
    Sink::QvxRTMPStreamParam server;
    server.mServer.setString("rtmp://127.0.0.1/live");
    EXPECT_EQ(hdr.addStream(server, h264, id), INVALID_PARAMETER);
    ASSERT_EQ(hdr.addRecord(file(folder / "a.mp4"), h265, id), SUCCESS);
    std::this_thread::sleep_for(1500ms);
    EXPECT_EQ(hdr.removeRecord(id), SUCCESS);
    const Media media(folder / "a.mp4");
    EXPECT_EQ(media.video().properties.at("pix_fmt"), "yuv420p10le");
    EXPECT_EQ(media.video().properties.at("color_transfer"), "smpte2084");
    EXPECT_GT(media.video().frames, fps);
}

TEST_F(Outputs, RefusesWhatCannotWorkAndLeavesNothingBehind)
{
    int id = -1;
    auto bad = encoderParam();
    bad.mVideoProfile.mBitrate = 99;
    EXPECT_EQ(graph.createEncoder(bad, id), INVALID_PARAMETER);
    const int h264 = encoder(), h265 = encoder(encoderParam(Encoder::VIDEO_ENCODER_H265_SOFTWARE));
    EXPECT_EQ(h264, 0);
    vc::harness::RtmpServer server;

    EXPECT_EQ(graph.addRecord(file(folder / "none" / "a.mp4"), h264, id), INVALID_PARAMETER);
    EXPECT_EQ(graph.addRecord(file(folder / "a.mp4"), 7, id), INVALID_PARAMETER);
    EXPECT_EQ(graph.addRecord(file(folder / "a.mp3", Sink::RECORD_FORMAT_MP3), h264, id), INVALID_PARAMETER);
    EXPECT_EQ(graph.addRecord(file(folder / "a.avi", 4), h264, id), NOT_SUPPORTED);
    EXPECT_EQ(graph.addStream(stream(server, "a"), h265, id), INVALID_PARAMETER);
    EXPECT_EQ(graph.addStream(stream(server, "a"), file(folder / "none" / "a.mp4"), h264, id),
              INVALID_PARAMETER);
    EXPECT_EQ(id, -1);
    EXPECT_TRUE(std::filesystem::is_empty(folder.path()));

    const int recordId = record(folder / "a.mp4", h264);
    EXPECT_EQ(recordId, 0);
    EXPECT_EQ(graph.addRecord(file(folder / "a.mp4"), h264, id), INVALID_PARAMETER) << "two writers";
    EXPECT_EQ(graph.destroyEncoder(h264), ENCODER_BUSY);
    EXPECT_EQ(graph.removeStream(recordId), INVALID_PARAMETER);
    EXPECT_EQ(graph.removeRecord(recordId), SUCCESS);
    EXPECT_EQ(graph.removeRecord(recordId), UNKNOWN_RECORD_ID);
    EXPECT_EQ(graph.destroyEncoder(h264), SUCCESS);
    EXPECT_EQ(graph.destroyEncoder(h264), UNKNOWN_ENCODER_ID);
}

// A recording that was added before the graph ran, and one that nobody removed.
TEST_F(Outputs, FollowsTheGraphsLife)
{
    EXPECT_EQ(graph.destroyGraph(), SUCCESS);
    ASSERT_EQ(graph.createGraph(), SUCCESS);
    record(folder / "a.mp4", encoder());
    EXPECT_TRUE(std::filesystem::is_empty(folder.path()));
    ASSERT_EQ(graph.runGraph(), SUCCESS);
    std::this_thread::sleep_for(1s);
    EXPECT_EQ(graph.destroyGraph(), SUCCESS);
    EXPECT_NEAR(Media(folder / "a.mp4").video().frames, fps, 9);
}

// One that joins in the midst of a ten-second group of pictures, and leaves before the others.
TEST_F(Outputs, JoinsARunningEncoderWithAKeyFrame)
{
    const int encoderId = encoder();
    const int first = record(folder / "first.mp4", encoderId);
    std::this_thread::sleep_for(1s);
    const int second = record(folder / "second.mp4", encoderId);
    std::this_thread::sleep_for(2s);
    EXPECT_LT(remove(second), 500);
    const int third = record(folder / "third.mp4", encoderId);
    std::this_thread::sleep_for(1500ms);
    EXPECT_EQ(graph.pauseRecord(first), SUCCESS);
    EXPECT_LT(remove(third), 500) << "of a paused encoder";
    EXPECT_EQ(graph.resumeRecord(first), SUCCESS);
    EXPECT_LT(remove(first), 500);
    const Media joined(folder / "second.mp4"), whole(folder / "first.mp4");
    EXPECT_NEAR(joined.video().frames, 2 * fps, 6);
    EXPECT_NEAR(joined.audio().duration, joined.video().duration, 0.1);
    EXPECT_TRUE(near(joined.picture(0).colour(160, 90), 0x0000ff, 20));
    EXPECT_GT(Media(folder / "third.mp4").video().frames, 5);
    EXPECT_NEAR(whole.video().frames, 5 * fps, 20);
    EXPECT_LT(whole.longestGap(whole.video()), 1.5 / fps);
}

// Added and removed in one breath: there is a picture in each.
TEST_F(Outputs, TheShortestRecordingHasAPicture)
{
    const int encoderId = encoder();
    const int first = record(folder / "first.mp4", encoderId);
    for (const auto wait : {0ms, 5ms, 40ms, 100ms, 300ms}) {
        const int second = record(folder / "second.mp4", encoderId);
        std::this_thread::sleep_for(wait);
        EXPECT_LT(remove(second), 500) << wait.count();
        EXPECT_GE(Media(folder / "second.mp4").video().frames, 1) << wait.count();
    }
    remove(first);
    remove(record(folder / "first.mp4", encoderId));
    EXPECT_GE(Media(folder / "first.mp4").video().frames, 1);
}

// Encoders hold frames back, the more of them the slower they come, and whoever leaves waits for his last
// one.
TEST_F(Outputs, LeavesASharedEncoderAtOnce)
{
    for (const auto& [video, rate] : {std::pair(Encoder::VIDEO_ENCODER_H264_SOFTWARE, fps),
                                      {Encoder::VIDEO_ENCODER_H264_SOFTWARE, 15},
                                      {Encoder::VIDEO_ENCODER_H265_SOFTWARE, fps},
                                      {Encoder::VIDEO_ENCODER_H265_SOFTWARE, 15},
                                      {Encoder::VIDEO_ENCODER_AV1_SOFTWARE, fps}}) {
        auto param = encoderParam(video);
        param.mVideoProfile.mFrameRate = {rate, 1};
        const int encoderId = encoder(param);
        const int other = record(folder / "other.mp4", encoderId);
        const int recordId = record(folder / "a.mp4", encoderId);
        std::this_thread::sleep_for(1500ms);
        const int taken = remove(recordId);
        std::printf("encoder %d at %u fps: %d ms\n", video, rate, taken);
        EXPECT_LT(taken, 500);
        EXPECT_NEAR(Media(folder / "a.mp4").video().frames, 1.5 * rate, 4);
        remove(other);
    }
}

// What hosts set for another make of encoder changes nothing.
TEST_F(Outputs, IgnoresSettingsOfOtherEncoders)
{
    const int encoderId = encoder();
    EXPECT_EQ(graph.setAdvancedVideoEncoderParam(
                  encoderId, Encoder::QvxAdvancedNVENCParam(Encoder::VIDEO_ENCODER_H264_NVIDIA)),
              SUCCESS);
    remove(record(folder / "a.mp4", encoderId));
}

TEST_F(Outputs, AFrozenServerCostsTheRecordingNothing)
{
    vc::harness::RtmpServer server;
    auto param = encoderParam();
    param.mVideoProfile.mKeyFrameInterval = fps;
    param.mVideoProfile.mBitrate = 4000;
    const Tamper full(GraphImpl::of(&graph)->getVideoTee(), noise);
    int streamId = -1;
    ASSERT_EQ(graph.addStream(stream(server, "show"), file(folder / "a.mp4"), encoder(param), streamId),
              SUCCESS);
    Sink::QvxStreamStatus status;
    const auto is = [&](Sink::QvxStreamState state) {
        return [&, state] {
            return graph.getStreamStatus(streamId, status) == SUCCESS && status.mState == state;
        };
    };
    EXPECT_TRUE(eventually(is(Sink::STREAM_STATE_PUBLISHING)));
    EXPECT_TRUE(eventually([&] { return server.recorded("show") > 100000; }));
    server.freeze();
    EXPECT_TRUE(eventually(is(Sink::STREAM_STATE_DROPPING), 20));
    const auto start = std::chrono::steady_clock::now();
    EXPECT_EQ(graph.removeStream(streamId), SUCCESS);
    EXPECT_LT(std::chrono::steady_clock::now() - start, 2s);
    server.thaw();
    const Media media(folder / "a.mp4");
    EXPECT_LT(media.longestGap(media.video()), 1.5 / fps);
    EXPECT_GT(media.video().duration, 2);
    EXPECT_EQ(Media(server.recording("show")).video().codec, "h264");
}

TEST_F(Outputs, TellsWhenTheServerIsGone)
{
    vc::harness::RtmpServer server;
    const int encoderId = encoder();
    const int recordId = record(folder / "a.mp4", encoderId);
    int streamId = -1;
    ASSERT_EQ(graph.addStream(stream(server, "show"), encoderId, streamId), SUCCESS);
    Sink::QvxStreamStatus status;
    const auto isPublishing = [&] {
        EXPECT_EQ(graph.getStreamStatus(streamId, status), SUCCESS);
        return status.mState == Sink::STREAM_STATE_PUBLISHING;
    };
    EXPECT_TRUE(eventually([&] { return isPublishing() && status.mSentBitrate > 100; }));
    server.stop();
    EXPECT_TRUE(eventually([&] { return !isPublishing(); }));
    EXPECT_EQ(graph.removeStream(streamId), SUCCESS);
    EXPECT_EQ(graph.getStreamStatus(streamId, status), UNKNOWN_STREAM_ID);
    remove(recordId);
    const Media media(folder / "a.mp4");
    EXPECT_LT(media.longestGap(media.video()), 1.5 / fps);
}

// A graph without a mixer records its one source as it is.
TEST(OutputsOfASingleSource, HoldWhatItShows)
{
    auto single = feature();
    single.mVideo.mValue.mMixer.mEnabled = false;
    QvxGraph graph(single);
    const Folder folder;
    int sourceId = -1, encoderId = -1, recordId = -1;
    ASSERT_EQ(graph.createGraph(), SUCCESS);
    ASSERT_EQ(graph.addSource(camera({320, 180}, fps), sourceId), SUCCESS);
    ASSERT_EQ(graph.runGraph(), SUCCESS);
    ASSERT_EQ(graph.createEncoder(encoderParam(), encoderId), SUCCESS);
    ASSERT_EQ(graph.addRecord(file(folder / "a.mp4"), encoderId, recordId), SUCCESS);
    std::this_thread::sleep_for(1s);
    EXPECT_EQ(graph.removeRecord(recordId), SUCCESS);
    const Media media(folder / "a.mp4");
    EXPECT_NEAR(media.video().frames, fps, 4);
    EXPECT_TRUE(near(media.picture(0.5).colour(160, 90), 0xff0000, 20));
}

TEST_F(Outputs, GoesOnWhenPictureOrSoundStops)
{
    for (const bool picture : {true, false}) {
        SCOPED_TRACE(picture ? "picture" : "sound");
        const int recordId = record(folder / "a.mp4", encoder());
        std::this_thread::sleep_for(1s);
        {
            GraphImpl& impl = *GraphImpl::of(&graph);
            const Tamper stall(picture ? impl.getVideoTee() : impl.getAudioTee(), lose);
            EXPECT_TRUE(eventually([&] { return heard(RECORD_INPUT_STALLED); }));
            std::this_thread::sleep_for(1s);
            EXPECT_LT(remove(recordId), 1000);
        }
        const Media media(folder / "a.mp4");
        EXPECT_GT(media.video().duration, 1.9);
        EXPECT_GT(media.audio().duration, 1.9);
        EXPECT_LT(std::abs(media.audio().duration - media.video().duration), 1.6);
        events.clear();
    }
}

// One of the two never came: the other one is worth keeping.
TEST_F(Outputs, KeepsWhatCame)
{
    for (const bool picture : {true, false}) {
        SCOPED_TRACE(picture ? "picture" : "sound");
        GraphImpl& impl = *GraphImpl::of(&graph);
        const Tamper stall(picture ? impl.getAudioTee() : impl.getVideoTee(), lose);
        const int recordId = record(folder / "a.mp4", encoder());
        std::this_thread::sleep_for(1s);
        EXPECT_LT(remove(recordId), 1000);
        const Media media(folder / "a.mp4");
        EXPECT_NEAR((picture ? media.video() : media.audio()).duration, 1, 0.2);
    }
}

TEST_F(Outputs, EndsWhereTheDiskIsFull)
{
    struct Disk {
        explicit Disk(const std::filesystem::path& where) : path(where)
        {
            std::filesystem::create_directory(path);
            mounted = mount("tmpfs", path.c_str(), "tmpfs", 0, "size=400k") == 0;
        }
        ~Disk()
        {
            if (mounted) umount2(path.c_str(), MNT_DETACH);
        }
        const std::filesystem::path path;
        bool mounted;
    } disk(folder / "disk");
    if (!disk.mounted) GTEST_SKIP() << "may not mount";
    const Tamper full(GraphImpl::of(&graph)->getVideoTee(), noise);
    const int recordId = record(disk.path / "a.mp4", encoder());
    EXPECT_TRUE(eventually([&] { return heard(RECORD_DISK_FULL); }, 30));
    EXPECT_LT(remove(recordId), 500);
    EXPECT_FALSE(heard(RECORD_FINISHED));
    const Media media(disk.path / "a.mp4");
    EXPECT_GT(media.video().duration, 3);
    EXPECT_NEAR(media.video().duration, media.audio().duration, 1.5);
    EXPECT_NO_THROW(media.picture(media.video().duration - 0.1));
}

// A flash and a beep every second, some frames lost, three pauses: they stay together.
TEST_F(Outputs, PictureAndSoundStayTogether)
{
    GraphImpl& impl = *GraphImpl::of(&graph);
    constexpr GstClockTime length = 200 * GST_MSECOND;
    std::atomic<GstClockTime> phase = 0; // of the frames, so that the beep begins exactly with one
    const auto isOn = [&](GstClockTime time) { return (time + GST_SECOND - phase) % GST_SECOND < length; };
    int frame = 0;
    const auto flash = [&](GstBuffer*& buffer) {
        if (!phase) phase = GST_BUFFER_PTS(buffer) % (GST_SECOND / fps) - GST_MSECOND;
        const int value = isOn(GST_BUFFER_PTS(buffer)) ? 255 : 0;
        if (++frame % 50 < 2 && !value) return false; // a flash that lost its first frame would come late
        buffer = gst_buffer_make_writable(buffer);
        gst_buffer_memset(buffer, 0, guint8(value), gst_buffer_get_size(buffer));
        return true;
    };
    const auto beep = [&](GstBuffer*& buffer) {
        buffer = gst_buffer_make_writable(buffer);
        GstMapInfo map;
        gst_buffer_map(buffer, &map, GST_MAP_WRITE);
        auto* const samples = reinterpret_cast<float*>(map.data);
        for (gsize i = 0; i < map.size / sizeof(float); ++i) {
            const GstClockTime time = GST_BUFFER_PTS(buffer) + i / 2 * GST_SECOND / 48000;
            samples[i] = isOn(time) ? (i / 2 / 24 % 2 ? 0.5F : -0.5F) : 0;
        }
        gst_buffer_unmap(buffer, &map);
        return true;
    };
    const Tamper picture(impl.getVideoTee(), flash), sound(impl.getAudioTee(), beep);
    const int recordId = record(folder / "a.mp4", encoder());
    for (const auto pause : {610ms, 1333ms, 777ms}) {
        std::this_thread::sleep_for(1500ms);
        EXPECT_EQ(graph.pauseRecord(recordId), SUCCESS);
        bool paused = false;
        EXPECT_EQ(graph.getRecordState(recordId, paused), SUCCESS);
        EXPECT_TRUE(paused);
        std::this_thread::sleep_for(pause);
        EXPECT_EQ(graph.resumeRecord(recordId), SUCCESS);
    }
    std::this_thread::sleep_for(2500ms);
    remove(recordId);

    const Media media(folder / "a.mp4");
    EXPECT_NEAR(media.video().duration, 7, 0.4);
    EXPECT_NEAR(media.audio().duration, media.video().duration, 0.1);
    EXPECT_LT(media.longestGap(media.video()), 1.5 / fps);
    // The last flash that begins: from then on the file was paused three times.
    const auto isWhite = [&](double time) { return media.picture(time).colour(160, 90) > 0x808080; };
    double flashTime = media.video().duration - 0.5;
    while (!isWhite(flashTime)) flashTime -= 1. / fps;
    while (isWhite(flashTime - 1. / fps)) flashTime -= 1. / fps;
    const std::vector<float> samples = media.samples();
    const double audioStart = media.audio().times.front();
    double beepTime = 0;
    for (std::size_t i = std::size_t((flashTime - audioStart - 0.3) * 48000); i < samples.size(); ++i) {
        beepTime = audioStart + double(i) / 48000;
        if (std::abs(samples[i]) > 0.2) break;
    }
    EXPECT_NEAR(beepTime, flashTime, 1. / fps);
    std::printf("the beep comes %.1f ms after its flash\n", 1000 * (beepTime - flashTime));
}
