// Recordings of a running graph, judged by the files that a player gets.
#include "fixture.h"
#include "qvxsdk/Encoder/EncoderTable.h"
#include "tests/harness/tone.h"
#include <fstream>
#include <gst/app/gstappsink.h>
#include <gst/app/gstappsrc.h>
#include <random>
#include <sys/mount.h>

using namespace tests;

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
          Case{VIDEO_ENCODER_H264_SOFTWARE, AUDIO_ENCODER_OPUS, Sink::RECORD_FORMAT_QUICKTIME, "e.mov",
               "h264", "opus"},
          Case{VIDEO_ENCODER_NONE, AUDIO_ENCODER_MP3, Sink::RECORD_FORMAT_MP3, "f.mp3", "", "mp3"}}) {
        SCOPED_TRACE(one.file);
        const auto path = folder / one.file;
        auto param = encoderParam(one.video, one.audio);
        param.mAudioProfile.mBitrate = 96000; // so low that LAME would choose a lower sample rate
        const int recordId = record(path, encoder(param), one.format);
        const double seconds = sleepFor(1500ms);
        remove(recordId);
        EXPECT_TRUE(received(RECORD_FINISHED));
        const Media media(path);
        EXPECT_EQ(media.audio().codec, one.audioCodec);
        EXPECT_EQ(media.audio().rate, 48000);
        EXPECT_NEAR(media.audio().duration, seconds, 0.3);
        EXPECT_NEAR(double(media.samples().size()) / 48000, media.audio().duration, 0.1); // none is skipped
        if (!*one.videoCodec) continue;
        EXPECT_EQ(media.video().codec, one.videoCodec);
        EXPECT_NEAR(media.video().duration, seconds, 0.3);
        EXPECT_TRUE(near(media.picture(0.5).colour(160, 90), 0x0000ff, 20));
    }
}

// The size, aspect ratio and frame rate differ from the graph's.
TEST_F(Outputs, ScalesToTheEncodersFrameSize)
{
    for (const bool keepsAspect : {true, false}) {
        auto param = encoderParam();
        param.mVideoProfile.mResultion = {240, 240};
        param.mVideoProfile.mFrameRate = {15, 1};
        param.mVideoProfile.mKeepSourceAspectRatio = keepsAspect;
        const int recordId = record(folder / "a.mp4", encoder(param));
        const double seconds = sleepFor(1500ms);
        remove(recordId);
        const Media media(folder / "a.mp4");
        EXPECT_NEAR(media.video().frames, seconds * 15, 5);
        EXPECT_EQ(media.video().width, 240);
        const auto picture = media.picture(0.5);
        EXPECT_TRUE(near(picture.colour(120, 120), 0x0000ff, 20));
        EXPECT_TRUE(near(picture.colour(120, 20), keepsAspect ? 0 : 0x0000ff, 20));
    }
}

TEST_F(Outputs, KeepsTenBitsOfAnHDRGraph)
{
    auto hdrFeature = feature();
    hdrFeature.mVideo.mValue.mHDR.mEnabled = true;
    QvxGraph hdr(hdrFeature);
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

TEST_F(Outputs, RefusesInvalidParametersAndLeavesNoFile)
{
    int id = -1;
    auto bad = encoderParam();
    bad.mVideoProfile.mBitrate = 99;
    EXPECT_EQ(graph.createEncoder(bad, id), INVALID_PARAMETER);
    for (const QvxResolution size :
         {QvxResolution{641, 360}, {640, 361}, {16384, 1080}, {1920, 16384}, {16000, 16000}, {2, 2}}) {
        bad = encoderParam();
        bad.mVideoProfile.mResultion = size;
        EXPECT_EQ(graph.createEncoder(bad, id), INVALID_PARAMETER) << size.mWidth << "x" << size.mHeight;
    }
    const int h264 = encoder();
    EXPECT_EQ(h264, 0);
    vc::harness::RtmpServer server;

    EXPECT_EQ(graph.addRecord(file(folder / "none" / "a.mp4"), h264, id), INVALID_PARAMETER);
    EXPECT_EQ(graph.addRecord(file(folder / "a.mp4"), 7, id), INVALID_PARAMETER);
    EXPECT_EQ(graph.addRecord(file(folder / "a.mp3", Sink::RECORD_FORMAT_MP3), h264, id), INVALID_PARAMETER);
    EXPECT_EQ(graph.addRecord(file(folder / "a.avi", 4), h264, id), NOT_SUPPORTED);
    const int opus = encoder(encoderParam(Encoder::VIDEO_ENCODER_H264_SOFTWARE, Encoder::AUDIO_ENCODER_OPUS));
    EXPECT_EQ(graph.addStream(stream(server, "a"), opus, id), INVALID_PARAMETER);
    const int bypass = encoder(encoderParam(Encoder::VIDEO_ENCODER_BYPASS));
    EXPECT_EQ(graph.addRecord(file(folder / "a.mp4"), bypass, id), INVALID_PARAMETER) << "with a mixer";
    EXPECT_EQ(graph.addStream(stream(server, "a"), bypass, id), INVALID_PARAMETER);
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

// The recording is added before the graph runs, and never removed.
TEST_F(Outputs, RecordingStartsAndEndsWithItsGraph)
{
    EXPECT_EQ(graph.destroyGraph(), SUCCESS);
    ASSERT_EQ(graph.createGraph(), SUCCESS);
    record(folder / "a.mp4", encoder());
    EXPECT_TRUE(std::filesystem::is_empty(folder.path()));
    ASSERT_EQ(graph.runGraph(), SUCCESS);
    const double seconds = sleepFor(1s);
    EXPECT_EQ(graph.destroyGraph(), SUCCESS);
    EXPECT_NEAR(Media(folder / "a.mp4").video().frames, seconds * fps, 9);
}

// Recordings join in the middle of a ten-second GOP; one leaves while the encoder is paused.
TEST_F(Outputs, JoinsARunningEncoderWithAKeyFrame)
{
    const int encoderId = encoder();
    const int first = record(folder / "first.mp4", encoderId);
    std::this_thread::sleep_for(1s);
    const int second = record(folder / "second.mp4", encoderId);
    std::this_thread::sleep_for(2s);
    remove(second);
    const int third = record(folder / "third.mp4", encoderId);
    const double seconds = sleepFor(1500ms);
    EXPECT_EQ(graph.pauseRecord(first), SUCCESS);
    remove(third);
    EXPECT_EQ(graph.resumeRecord(first), SUCCESS);
    remove(first);
    const Media joined(folder / "second.mp4"), whole(folder / "first.mp4");
    EXPECT_NEAR(joined.video().frames, 2 * fps, 6);
    EXPECT_NEAR(joined.audio().duration, joined.video().duration, 0.1);
    EXPECT_TRUE(near(joined.picture(0).colour(160, 90), 0x0000ff, 20));
    EXPECT_NEAR(Media(folder / "third.mp4").video().duration, seconds, 4. / fps);
    EXPECT_NEAR(whole.video().frames, 5 * fps, 20);
    EXPECT_LT(whole.longestGap(whole.video()), 1.5 / fps);
}

TEST_F(Outputs, ShortestRecordingHasAFrame)
{
    const int encoderId = encoder();
    const int first = record(folder / "first.mp4", encoderId);
    for (const auto wait : {0ms, 5ms, 40ms, 100ms, 300ms}) {
        const int second = record(folder / "second.mp4", encoderId);
        std::this_thread::sleep_for(wait);
        remove(second);
        EXPECT_GE(Media(folder / "second.mp4").video().frames, 1) << wait.count();
    }
    remove(first);
    remove(record(folder / "first.mp4", encoderId));
    EXPECT_GE(Media(folder / "first.mp4").video().frames, 1);
}

// Encoders hold frames back; a recording that leaves must still get its last ones.
TEST_F(Outputs, LeavesASharedEncoderWithAllItsFrames)
{
    for (const auto& [video, rate] : {std::pair(Encoder::VIDEO_ENCODER_H264_SOFTWARE, fps),
                                      {Encoder::VIDEO_ENCODER_H264_SOFTWARE, 15},
                                      {Encoder::VIDEO_ENCODER_H265_SOFTWARE, fps},
                                      {Encoder::VIDEO_ENCODER_H265_SOFTWARE, 15},
                                      {Encoder::VIDEO_ENCODER_AV1_SOFTWARE, fps}}) {
        auto param = encoderParam(video);
        param.mVideoProfile.mFrameRate = {rate, 1};
        // av1enc ignores requests for a key frame, so a recording joins it at the next regular one.
        if (video == Encoder::VIDEO_ENCODER_AV1_SOFTWARE) param.mVideoProfile.mKeyFrameInterval = 2;
        const int encoderId = encoder(param);
        std::filesystem::remove(folder / "other.mp4");
        const int other = record(folder / "other.mp4", encoderId);
        // The file appears with the first encoded frame, which takes seconds on a busy machine.
        ASSERT_TRUE(eventually([&] { return std::filesystem::exists(folder / "other.mp4"); }, 60));
        const int recordId = record(folder / "a.mp4", encoderId);
        const double seconds = sleepFor(1s);
        remove(recordId);
        // The duration, unlike the number of frames, does not depend on whether the encoder keeps up.
        EXPECT_NEAR(Media(folder / "a.mp4").video().duration, seconds, 4. / rate) << video << " " << rate;
        remove(other);
    }
}

// The mixer delivers each frame late, and the audio at once.
TEST_F(Outputs, EndsTogetherDespiteTheMixersLatency)
{
    Mixer::QvxVideoMixerParam late;
    late.mLatency = 800;
    EXPECT_EQ(graph.setVideoMixerInfo(late), SUCCESS);
    const int recordId = record(folder / "a.mp4", encoder());
    const double seconds = sleepFor(2s);
    remove(recordId);
    const Media media(folder / "a.mp4");
    EXPECT_NEAR(media.video().duration, seconds, 0.2);
    EXPECT_NEAR(media.audio().duration, seconds, 0.2);
}

TEST_F(Outputs, IgnoresSettingsOfOtherEncoders)
{
    const int encoderId = encoder();
    EXPECT_EQ(graph.setAdvancedVideoEncoderParam(
                  encoderId, Encoder::QvxAdvancedNVENCParam(Encoder::VIDEO_ENCODER_H264_NVIDIA)),
              SUCCESS);
    remove(record(folder / "a.mp4", encoderId));
}

// The graph has no video mixer.
TEST(OutputsOfASingleSource, RecordTheSourceUnchanged)
{
    auto single = feature();
    single.mVideo.mValue.mMixer.mEnabled = single.mAudio.mValue.mMixer.mEnabled = false;
    QvxGraph graph(single);
    const Folder folder;
    int sourceId = -1, encoderId = -1, recordId = -1;
    ASSERT_EQ(graph.createGraph(), SUCCESS);
    ASSERT_EQ(graph.addSource(camera({320, 180}, fps), sourceId), SUCCESS);
    ASSERT_EQ(graph.addSource(microphone(1), sourceId), SUCCESS);
    auto computer = microphone(2); // heard in place of the microphone until it is removed
    computer.mType = Source::SOURCE_TYPE_DESKTOP_AUDIO;
    ASSERT_EQ(graph.addSource(computer, sourceId), SUCCESS);
    ASSERT_EQ(graph.runGraph(), SUCCESS);
    auto surround = encoderParam();
    surround.mAudioProfile.mChannel = 6;
    ASSERT_EQ(graph.createEncoder(surround, encoderId), SUCCESS);
    ASSERT_EQ(graph.addRecord(file(folder / "a.mp4"), encoderId, recordId), SUCCESS);
    double seconds = sleepFor(1s);
    EXPECT_EQ(graph.removeSource(sourceId), SUCCESS);
    seconds += sleepFor(1s);
    EXPECT_EQ(graph.removeRecord(recordId), SUCCESS);
    const Media media(folder / "a.mp4");
    EXPECT_NEAR(media.video().frames, seconds * fps, 4);
    EXPECT_TRUE(near(media.picture(0.5).colour(160, 90), 0xff0000, 20));
    const auto right = media.samples(0, 1);
    EXPECT_NEAR(vc::harness::toneLevel(std::span(right).first(24000), 440, 48000), -2, 1);
    EXPECT_NEAR(vc::harness::toneLevel(std::span(right).last(24000), 440, 48000), -2, 1);
}

// Both scenes are noise, which takes as many bits as there are.
TEST(VideoEncoders, KeepTheBitRateInBusyAndCalmScenes)
{
    constexpr int width = 320, height = 180, kbits = 1000, seconds = 6, part = seconds * fps;
    const GstPtr<GstCaps> caps(gst_caps_new_simple("video/x-raw", "format", G_TYPE_STRING, "I420", "width",
                                                   G_TYPE_INT, width, "height", G_TYPE_INT, height,
                                                   "framerate", GST_TYPE_FRACTION, int(fps), 1, nullptr));
    for (const int id : {Encoder::VIDEO_ENCODER_H264_SOFTWARE, Encoder::VIDEO_ENCODER_H265_SOFTWARE,
                         Encoder::VIDEO_ENCODER_AV1_SOFTWARE}) {
        SCOPED_TRACE(id);
        auto profile = encoderParam(id).mVideoProfile;
        profile.mBitrate = kbits;
        profile.mKeyFrameInterval = 2 * fps;
        const auto* const row = Encoder::EncoderTable::find(profile.mEncoder);
        const auto encoder = Encoder::EncoderTable::create(*row, profile, {fps, 1});
        const GstPtr<GstElement> pipeline(GST_ELEMENT(gst_object_ref_sink(gst_pipeline_new(nullptr))));
        GstElement* const source = gst_element_factory_make("appsrc", nullptr);
        GstElement* const sink = gst_element_factory_make("appsink", nullptr);
        gst_bin_add_many(GST_BIN(pipeline.get()), source, encoder.get(), sink, nullptr);
        ASSERT_TRUE(gst_element_link_many(source, encoder.get(), sink, nullptr));
        g_object_set(source, "caps", caps.get(), "format", GST_FORMAT_TIME, "max-bytes", guint64{0}, nullptr);
        g_object_set(sink, "sync", FALSE, nullptr);
        gst_element_set_state(pipeline.get(), GST_STATE_PLAYING);
        std::mt19937 random;
        for (int frame = 0; frame < 2 * part; ++frame) {
            GstBuffer* const buffer = gst_buffer_new_allocate(nullptr, width * height * 3 / 2, nullptr);
            // av1enc would take a time that was rounded down for the frame before.
            GST_BUFFER_PTS(buffer) = gst_util_uint64_scale_ceil(GST_SECOND, guint64(frame), fps);
            GST_BUFFER_DURATION(buffer) = GST_SECOND / fps;
            const unsigned contrast = frame < part ? 40 : 6;
            {
                const BufferMap map(buffer, GST_MAP_WRITE);
                std::generate_n(map.data<std::uint8_t>(), map.size(),
                                [&] { return std::uint8_t(128 - contrast / 2 + random() % contrast); });
            }
            gst_app_src_push_buffer(GST_APP_SRC(source), buffer);
        }
        gst_app_src_end_of_stream(GST_APP_SRC(source));
        double busy = 0, calm = 0; // kbit
        for (int frame = 0; const GstPtr<GstSample> sample{gst_app_sink_pull_sample(GST_APP_SINK(sink))};
             ++frame)
            (frame < part ? busy : calm) +=
                double(gst_buffer_get_size(gst_sample_get_buffer(sample.get()))) / 125;
        gst_element_set_state(pipeline.get(), GST_STATE_NULL);
        EXPECT_NEAR(busy / seconds, kbits, 150);
        EXPECT_NEAR(calm / seconds, kbits, 150);
    }
}

// A tone on the left and another on the right, at first alone and then with a louder one in the middle.
TEST(OutputsOfAMix, KeepLeftAndRightApart)
{
    constexpr double left = 997, right = 1499, middle = 211;
    constexpr std::size_t rate = 48000;
    struct Case {
        int mixed, recorded, kbits; // the stream is always in stereo
    };
    for (const auto& [mixed, recorded, kbits] : {Case{2, 2, 192}, {6, 6, 1152}, {6, 1, 96}}) {
        SCOPED_TRACE(std::to_string(mixed) + " channels, recorded as " + std::to_string(recorded));
        auto mixing = feature();
        mixing.mAudio.mValue.mMixer.mValue.mChannels = mixed;
        QvxGraph graph(mixing);
        ASSERT_EQ(graph.createGraph(), SUCCESS);
        ASSERT_EQ(graph.runGraph(), SUCCESS);
        std::atomic<double> loud = 0;
        const Tamper play(GraphImpl::of(&graph)->getAudioTee(), [&, played = 0](GstBuffer*& buffer) mutable {
            buffer = gst_buffer_make_writable(buffer);
            const BufferMap map(buffer, GST_MAP_WRITE);
            const auto tone = [&](double hz) { return std::sin(2 * std::numbers::pi * hz * played / rate); };
            for (std::size_t i = 0; i < map.size() / sizeof(float); i += std::size_t(mixed), ++played) {
                map.data<float>()[i] = float(0.1 * tone(left) + loud * tone(middle));
                map.data<float>()[i + 1] = float(0.1 * tone(right) + loud * tone(middle));
            }
            return true;
        });

        const Folder folder;
        vc::harness::RtmpServer server;
        auto recording = encoderParam();
        recording.mAudioProfile.mChannel = recorded;
        recording.mAudioProfile.mBitrate = kbits * 1000;
        int recordEncoder = -1, streamEncoder = -1, recordId = -1, streamId = -1;
        ASSERT_EQ(graph.createEncoder(recording, recordEncoder), SUCCESS);
        ASSERT_EQ(graph.createEncoder(encoderParam(), streamEncoder), SUCCESS);
        ASSERT_EQ(graph.addStream(stream(server, "show"), streamEncoder, streamId), SUCCESS);
        ASSERT_TRUE(eventually([&] { return server.recorded("show") > 0; }, 25));
        ASSERT_EQ(graph.addRecord(file(folder / "a.mp4"), recordEncoder, recordId), SUCCESS);
        sleepFor(1500ms);
        loud = 0.5;
        sleepFor(1500ms);
        EXPECT_EQ(graph.removeRecord(recordId), SUCCESS);
        EXPECT_EQ(graph.removeStream(streamId), SUCCESS);
        server.stop();

        for (const auto& path : {folder / "a.mp4", server.recording("show")}) {
            SCOPED_TRACE(path.filename());
            const Media media(path);
            const unsigned channels = media.audio().channels;
            EXPECT_EQ(channels, path.extension() == ".mp4" ? unsigned(recorded) : 2);
            for (unsigned channel = 0; channel < channels; ++channel) {
                SCOPED_TRACE(channel);
                const auto samples = media.samples(0, int(channel));
                ASSERT_GT(samples.size(), 2 * rate);
                const std::span all(samples);
                for (const auto& part : {all.subspan(rate / 4, rate / 2), all.last(rate).first(rate / 2)}) {
                    const auto expectTone = [&](double hz, bool isHere) {
                        const double level = vc::harness::toneLevel(part, hz, rate);
                        if (isHere)
                            EXPECT_NEAR(level, channels == 1 ? -26 : -20, 1) << hz;
                        else
                            EXPECT_LT(level, -60) << hz;
                    };
                    expectTone(left, channel == 0);
                    expectTone(right, channel == 1 || channels == 1);
                }
            }
        }
    }
}

TEST_F(Outputs, ContinuesWhenVideoOrAudioStalls)
{
    for (const bool video : {true, false}) {
        SCOPED_TRACE(video ? "video" : "audio");
        const int recordId = record(folder / "a.mp4", encoder());
        std::this_thread::sleep_for(1s);
        {
            GraphImpl& impl = *GraphImpl::of(&graph);
            const Tamper stall(video ? impl.getVideoTee() : impl.getAudioTee(), lose);
            EXPECT_TRUE(eventually([&] { return received(RECORD_INPUT_STALLED); }));
            std::this_thread::sleep_for(1s);
            remove(recordId);
        }
        const Media media(folder / "a.mp4");
        EXPECT_GT(media.video().duration, 1.9);
        EXPECT_GT(media.audio().duration, 1.9);
        EXPECT_LT(std::abs(media.audio().duration - media.video().duration), 1.6);
        events.clear();
    }
}

TEST_F(Outputs, KeepsOneTrackWhenTheOtherNeverStarts)
{
    for (const bool video : {true, false}) {
        SCOPED_TRACE(video ? "video" : "audio");
        GraphImpl& impl = *GraphImpl::of(&graph);
        const Tamper stall(video ? impl.getAudioTee() : impl.getVideoTee(), lose);
        const int recordId = record(folder / "a.mp4", encoder());
        const double seconds = sleepFor(1s);
        remove(recordId);
        const Media media(folder / "a.mp4");
        EXPECT_NEAR((video ? media.video() : media.audio()).duration, seconds, 0.2);
        EXPECT_EQ(received(RECORD_DATA_LOST), !video);
    }
}

TEST_F(Outputs, LeavesAnExistingFileAloneWithoutData)
{
    GraphImpl& impl = *GraphImpl::of(&graph);
    const Tamper video(impl.getVideoTee(), lose), audio(impl.getAudioTee(), lose);
    std::ofstream(folder / "a.mp4") << "an earlier recording";
    remove(record(folder / "a.mp4", encoder()));
    EXPECT_EQ(vc::harness::contents(folder / "a.mp4"), "an earlier recording");
    EXPECT_TRUE(received(RECORD_FAILED));
    EXPECT_FALSE(received(RECORD_FINISHED));
}

TEST_F(Outputs, RecordsAGraphOfOddSize)
{
    QvxGraph odd(makeFeature({321, 181}, fps));
    int encoderId = -1, id = -1;
    ASSERT_EQ(odd.createGraph(), SUCCESS);
    ASSERT_EQ(odd.runGraph(), SUCCESS);
    ASSERT_EQ(odd.createEncoder(encoderParam(), encoderId), SUCCESS);
    ASSERT_EQ(odd.addRecord(file(folder / "a.mp4"), encoderId, id), SUCCESS);
    EXPECT_TRUE(eventually([&] { return std::filesystem::exists(folder / "a.mp4"); }));
    EXPECT_EQ(odd.removeRecord(id), SUCCESS);
    EXPECT_TRUE(near(Media(folder / "a.mp4").picture(0).colour(160, 90), 0x0000ff, 20));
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
    EXPECT_TRUE(eventually([&] { return received(RECORD_DISK_FULL); }, 30));
    remove(recordId);
    EXPECT_FALSE(received(RECORD_FINISHED));
    const Media media(disk.path / "a.mp4");
    EXPECT_GT(media.video().duration, 3);
    EXPECT_NEAR(media.video().duration, media.audio().duration, 1.5);
    EXPECT_NO_THROW(media.picture(media.video().duration - 0.1));
}

// A flash and a beep every second, with lost frames and three pauses.
TEST_F(Outputs, VideoAndAudioStayInSync)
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
        const BufferMap map(buffer, GST_MAP_WRITE);
        auto* const samples = map.data<float>();
        for (gsize i = 0; i < map.size() / sizeof(float); ++i) {
            const GstClockTime time = GST_BUFFER_PTS(buffer) + i / 2 * GST_SECOND / 48000;
            samples[i] = isOn(time) ? (i / 2 / 24 % 2 ? 0.5F : -0.5F) : 0;
        }
        return true;
    };
    const Tamper video(impl.getVideoTee(), flash), audio(impl.getAudioTee(), beep);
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
    // Find the start of the last flash, which comes after all three pauses.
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
