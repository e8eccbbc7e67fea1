// Streams in HEVC and AV1, checked byte by byte against the description of Enhanced RTMP.
#include "fixture.h"
#include "qvxsdk/Encoder/ColourDescription.h"
#include "qvxsdk/Sink/ExtendedVideoTags.h"
#include "tests/harness/rtmptags.h"
#include <fstream>
#include <gst/app/gstappsink.h>
#include <gst/app/gstappsrc.h>

using namespace tests;
using vc::harness::RtmpTags;
using Connection = RtmpTags::Connection;

namespace {

constexpr double timeout = 25; // seconds
using namespace std::string_literals;

struct Codec {
    const char* name;
    Encoder::QvxVideoEncoder encoder;
    std::string number;               // "videocodecid", an AMF number
    std::string start, key, delta;    // how the bodies of these tags begin
    std::string record, firstPayload; // what follows in the first two
    const char* suffix;               // of a file with the bare video
};

const Codec codecs[] = {
    {"h264", Encoder::VIDEO_ENCODER_H264_SOFTWARE, "\0\x40\x1c\0\0\0\0\0\0"s, "\x17\0\0\0\0"s,
     "\x17\1\0\0\0"s, "\x27\1\0\0\0"s, "\1"s, "\0"s, "h264"},
    {"hevc", Encoder::VIDEO_ENCODER_H265_SOFTWARE, "\0\x41\xda\x1d\x98\xcc\x40\0\0"s, "\x90hvc1"s,
     "\x93hvc1"s, "\xa3hvc1"s, "\1"s, "\0"s, "hevc"},
    // The first frame begins with the sequence header, not with a temporal delimiter.
    {"av1", Encoder::VIDEO_ENCODER_AV1_SOFTWARE, "\0\x41\xd8\x5d\x8c\x0c\x40\0\0"s,
     "\x90"
     "av01"s,
     "\x91"
     "av01"s,
     "\xa1"
     "av01"s,
     "\x81"s, "\x0a"s, "obu"},
};

std::size_t read(const std::string& from, std::size_t at, int size)
{
    std::size_t value = 0;
    for (int i = 0; i < size; ++i)
        value = value << 8 | static_cast<unsigned char>(from.at(at + std::size_t(i)));
    return value;
}

// The bare video of a connection, as decoders read it from a file.
void write(const Connection& tags, const Codec& codec, const std::filesystem::path& path)
{
    std::ofstream file(path, std::ios::binary);
    const std::string startCode = "\0\0\0\1"s;
    const auto copyUnits = [&](const std::string& from, std::size_t at, std::size_t count, int lengthSize) {
        for (; count-- && at < from.size();) {
            const std::size_t size = read(from, at, lengthSize);
            file << startCode << from.substr(at + std::size_t(lengthSize), size);
            at += std::size_t(lengthSize) + size;
        }
        return at;
    };
    for (const auto& [type, time, body] : tags) {
        if (type != RtmpTags::Video) continue;
        const bool header = body.starts_with(codec.start);
        if (codec.encoder == Encoder::VIDEO_ENCODER_AV1_SOFTWARE) {
            if (!header) file << "\x12\0"s << body.substr(5);
        } else if (!header) {
            copyUnits(body, 5, body.size(), 4);
        } else if (codec.encoder == Encoder::VIDEO_ENCODER_H265_SOFTWARE) {
            std::size_t at = 5 + 23;
            for (std::size_t arrays = read(body, 5 + 22, 1); arrays--;)
                at = copyUnits(body, at + 3, read(body, at + 1, 2), 2);
        } else {
            copyUnits(body, copyUnits(body, 5 + 6, read(body, 5 + 5, 1) & 31, 2) + 1, 1, 2);
        }
    }
}

std::vector<std::string> videoOf(const Connection& tags)
{
    std::vector<std::string> bodies;
    for (const auto& tag : tags)
        if (tag.type == RtmpTags::Video) bodies.push_back(tag.body);
    return bodies;
}

class StreamCodecs : public Outputs {
protected:
    int publish(QvxGraph& on, const RtmpTags& server, const char* key, int encoderId)
    {
        const std::string url = server.url();
        Sink::QvxRTMPStreamParam param;
        param.mServer.setString(url.c_str());
        param.mPath.setString(key);
        int id = -1;
        EXPECT_EQ(on.addStream(param, encoderId, id), SUCCESS);
        return id;
    }
    int state(int streamId)
    {
        Sink::QvxStreamStatus status;
        EXPECT_EQ(graph.getStreamStatus(streamId, status), SUCCESS);
        return status.mState;
    }
    static bool received(const RtmpTags& server, const char* stream, std::size_t connections)
    {
        return eventually(
            [&] {
                const auto all = server.connections(stream);
                return all.size() >= connections && videoOf(all.back()).size() > fps;
            },
            timeout);
    }
    void expectPlayable(const Connection& tags, const Codec& codec)
    {
        const auto bare = folder / ("bare."s + codec.suffix), film = folder / "film.mkv";
        write(tags, codec, bare);
        EXPECT_EQ(vc::harness::outputOf({"ffmpeg", "-nostdin", "-v", "error", "-f", codec.suffix, "-i", bare,
                                         "-f", "null", "-", "-c", "copy", "-y", film}),
                  "");
        const Media media(film);
        EXPECT_EQ(media.video().frames, videoOf(tags).size() - 1);
        EXPECT_TRUE(near(media.picture(0).colour(160, 90), 0x0000ff, 20));
        for (const char* name : {"color_primaries", "color_transfer", "color_space"})
            EXPECT_EQ(media.video().properties.at(name), "smpte170m") << name;
    }
};

} // namespace

TEST_F(StreamCodecs, AllSideBySideAndAgainAfterAReconnection)
{
    RtmpTags server;
    int encoders[3], *encoderId = encoders;
    for (const Codec& codec : codecs) {
        auto param = encoderParam(codec.encoder);
        // The reconnection has to request one, which av1enc of GStreamer 1.22 ignores.
        const bool canRequest = codec.encoder != Encoder::VIDEO_ENCODER_AV1_SOFTWARE;
        param.mVideoProfile.mKeyFrameInterval = canRequest ? 1000 : 2 * fps;
        *encoderId = encoder(param);
        publish(graph, server, codec.name, *encoderId++);
    }
    // They share the encoders of streams.
    const int recordIds[] = {record(folder / "hevc.mp4", encoders[1]),
                             record(folder / "av1.mp4", encoders[2])};
    for (const Codec& codec : codecs) EXPECT_TRUE(received(server, codec.name, 1)) << codec.name;
    server.disconnect();
    for (const Codec& codec : codecs) EXPECT_TRUE(received(server, codec.name, 2)) << codec.name;
    for (const int id : recordIds) remove(id);
    for (const char* codec : {"hevc", "av1"}) {
        const auto video = Media(folder / (codec + ".mp4"s)).video();
        EXPECT_EQ(video.codec, codec);
        EXPECT_EQ(video.properties.at("color_space"), "smpte170m");
    }

    for (const Codec& codec : codecs)
        for (const Connection& tags : server.connections(codec.name)) {
            SCOPED_TRACE(codec.name);
            ASSERT_EQ(tags.at(0).type, RtmpTags::Metadata);
            const std::size_t id = tags[0].body.find("videocodecid");
            ASSERT_NE(id, std::string::npos);
            EXPECT_EQ(tags[0].body.substr(id + 12, 9), codec.number);

            const auto video = videoOf(tags);
            EXPECT_TRUE(video.at(0).starts_with(codec.start + codec.record));
            EXPECT_TRUE(video.at(1).starts_with(codec.key + codec.firstPayload));
            for (std::size_t i = 2; i < video.size(); ++i)
                ASSERT_TRUE(video[i].starts_with(codec.delta) || video[i].starts_with(codec.key)) << i;
        }
    for (const Codec& codec : codecs) expectPlayable(server.connections(codec.name).back(), codec);
}

TEST_F(StreamCodecs, HDRIsSentAsHEVCWithItsColours)
{
    auto hdrFeature = feature();
    hdrFeature.mVideo.mValue.mHDR.mEnabled = true;
    QvxGraph hdr(hdrFeature);
    ASSERT_EQ(hdr.createGraph(), SUCCESS);
    ASSERT_EQ(hdr.runGraph(), SUCCESS);
    const Codec& hevc = codecs[1];
    int id = -1;
    // A stand-in for a graphics card's 10-bit encoder.
    ASSERT_EQ(hdr.createEncoder(encoderParam(hevc.encoder), id), SUCCESS);
    RtmpTags server;
    publish(hdr, server, "hdr", id);
    ASSERT_TRUE(received(server, "hdr", 1));
    write(server.connections("hdr").front(), hevc, folder / "bare.hevc");
    auto properties = Media(folder / "bare.hevc").video().properties;
    EXPECT_EQ(properties["profile"], "Main 10");
    EXPECT_EQ(properties["pix_fmt"], "yuv420p10le");
    EXPECT_EQ(properties["color_primaries"], "bt2020");
    EXPECT_EQ(properties["color_transfer"], "smpte2084");
    EXPECT_EQ(properties["color_space"], "bt2020nc");

    ASSERT_EQ(hdr.createEncoder(encoderParam(Encoder::VIDEO_ENCODER_AV1_SOFTWARE), id), SUCCESS);
    Sink::QvxRTMPStreamParam param;
    int streamId = -1;
    EXPECT_EQ(hdr.addStream(param, id, streamId), INVALID_PARAMETER);
}

TEST_F(StreamCodecs, ARefusedCodecIsReportedAndTheOthersStayOnAir)
{
    RtmpTags server;
    server.refuse([](unsigned char first) { return first & 0x80; });
    const int refused = publish(graph, server, "hevc", encoder(encoderParam(codecs[1].encoder)));
    const int accepted = publish(graph, server, "h264", encoder());
    EXPECT_TRUE(eventually([&] { return state(refused) == Sink::STREAM_STATE_REFUSED; }, timeout));
    EXPECT_TRUE(received(server, "h264", 1));
    EXPECT_EQ(state(accepted), Sink::STREAM_STATE_PUBLISHING);
    EXPECT_EQ(server.connections("h264").size(), 1u);
    server.refuse({});
    EXPECT_TRUE(eventually([&] { return state(refused) == Sink::STREAM_STATE_PUBLISHING; }, timeout));

    // Some servers examine the stream for seconds before they close the connection.
    bool reported = false;
    for (int i = 0; i < 5 && !reported; ++i) {
        server.disconnect();
        reported = eventually([&] { return state(refused) == Sink::STREAM_STATE_REFUSED; }, 4);
    }
    EXPECT_TRUE(reported);
}

TEST_F(StreamCodecs, AConnectionThatStallsBeforeItBreaksIsNotRefused)
{
    std::atomic<int> id = -1, breaks = 0;
    RtmpTags server;
    // While this blocks, the server reads nothing.
    server.refuse([&](unsigned char) {
        if (breaks == 2) return false;
        ++breaks;
        return eventually([&] { return id >= 0 && state(id) == Sink::STREAM_STATE_OTHER; }, timeout);
    });
    auto param = encoderParam();
    param.mVideoProfile.mBitrate = 8000; // soon fills the buffers between encoder and server
    id = publish(graph, server, "h264", encoder(param));
    EXPECT_TRUE(received(server, "h264", 3));
    EXPECT_NE(state(id), Sink::STREAM_STATE_REFUSED);
}

// Those of VA write none, but they need a graphics card.
TEST(ColourDescription, IsAddedToHEVCFromAnEncoderThatWritesNone)
{
    const Folder folder;
    const std::string plain = folder / "plain.hevc", described = folder / "described.hevc";
    const auto ffmpeg = [](std::vector<std::string> arguments) {
        arguments.insert(arguments.begin(), {"ffmpeg", "-nostdin", "-v", "error"});
        return vc::harness::outputOf(arguments);
    };
    ffmpeg({"-f", "lavfi", "-i", "testsrc2=s=322x182:d=1", "-pix_fmt", "yuv420p10le", "-c:v", "libx265",
            "-x265-params", "keyint=10:log-level=none", plain});
    const GstPtr<GstElement> pipeline(GST_ELEMENT(gst_object_ref_sink(gst_parse_launch(
        ("filesrc location=" + plain +
         " ! h265parse config-interval=-1 ! video/x-h265, stream-format=byte-stream, alignment=au ! "
         "capssetter name=encoder caps=video/x-h265,colorimetry=bt2100-pq ! filesink location=" +
         described)
            .c_str(),
        nullptr))));
    const GstPtr<GstElement> encoder(gst_bin_get_by_name(GST_BIN(pipeline.get()), "encoder"));
    Encoder::describeColours(encoder.get(), MEDIA_CODEC_H265);
    gst_element_set_state(pipeline.get(), GST_STATE_PLAYING);
    const GstPtr<GstBus> bus(gst_element_get_bus(pipeline.get()));
    const GstPtr<GstMessage> end(gst_bus_timed_pop_filtered(
        bus.get(), GST_CLOCK_TIME_NONE, GstMessageType(GST_MESSAGE_EOS | GST_MESSAGE_ERROR)));
    EXPECT_EQ(GST_MESSAGE_TYPE(end.get()), GST_MESSAGE_EOS);
    gst_element_set_state(pipeline.get(), GST_STATE_NULL);

    EXPECT_EQ(Media(plain).video().properties.at("color_transfer"), "unknown");
    auto properties = Media(described).video().properties;
    EXPECT_EQ(properties["color_primaries"], "bt2020");
    EXPECT_EQ(properties["color_transfer"], "smpte2084");
    EXPECT_EQ(properties["color_space"], "bt2020nc");
    const auto frames = [&](const std::string& file) { return ffmpeg({"-i", file, "-f", "md5", "-"}); };
    EXPECT_EQ(frames(described), frames(plain));
}

// No encoder of the table reorders frames or changes its configuration on its own, so the muxer is fed
// directly.
TEST(ExtendedVideoTags, TellTimeOffsetsAndNewConfigurations)
{
    const struct {
        QvxMediaCodec codec;
        const char *encoder, *caps;
        std::string fourCC;
    } cases[] = {{MEDIA_CODEC_H265,
                  "x265enc speed-preset=ultrafast option-string=bframes=3:b-adapt=0 ! h265parse",
                  "video/x-h265, stream-format=hvc1, alignment=au", "hvc1"},
                 {MEDIA_CODEC_AV1, "av1enc usage-profile=realtime cpu-used=10 lag-in-frames=0 ! av1parse",
                  "video/x-av1, stream-format=obu-stream, alignment=tu", "av01"}};
    for (const auto& [codec, encoder, caps, fourCC] : cases) {
        SCOPED_TRACE(fourCC);
        const auto parse = [](const std::string& text) {
            return GstPtr<GstElement>(
                GST_ELEMENT(gst_object_ref_sink(gst_parse_launch(text.c_str(), nullptr))));
        };
        const auto find = [](const GstPtr<GstElement>& bin, const char* name) {
            return GstPtr<GstElement>(gst_bin_get_by_name(GST_BIN(bin.get()), name));
        };
        const auto muxing = parse("appsrc name=source format=time ! flvmux name=muxer streamable=true ! "
                                  "appsink name=sink sync=false");
        const auto source = find(muxing, "source"), muxer = find(muxing, "muxer"),
                   sink = find(muxing, "sink");
        Sink::ExtendedVideoTags tags(codec);
        tags.connect(source.get(), muxer.get());
        gst_element_set_state(muxing.get(), GST_STATE_PLAYING);

        std::vector<std::size_t> offsets; // ms
        GstClockTime later = 0;
        for (const char* size : {"width=320, height=180", "width=640, height=360"}) {
            const auto encoding =
                parse("videotestsrc num-buffers=10 ! video/x-raw, format=I420, framerate=10/1, "s + size +
                      " ! " + encoder + " ! " + caps + " ! appsink name=sink sync=false");
            const auto frames = find(encoding, "sink");
            gst_element_set_state(encoding.get(), GST_STATE_PLAYING);
            while (const GstPtr<GstSample> sample{gst_app_sink_pull_sample(GST_APP_SINK(frames.get()))}) {
                GstBuffer* const buffer = gst_buffer_copy(gst_sample_get_buffer(sample.get()));
                if (!GST_BUFFER_DTS_IS_VALID(buffer)) GST_BUFFER_DTS(buffer) = GST_BUFFER_PTS(buffer);
                offsets.push_back((GST_BUFFER_PTS(buffer) - GST_BUFFER_DTS(buffer)) / GST_MSECOND);
                GST_BUFFER_PTS(buffer) += later;
                GST_BUFFER_DTS(buffer) += later;
                gst_app_src_set_caps(GST_APP_SRC(source.get()), gst_sample_get_caps(sample.get()));
                gst_app_src_push_buffer(GST_APP_SRC(source.get()), buffer);
            }
            gst_element_set_state(encoding.get(), GST_STATE_NULL);
            later += 2 * GST_SECOND;
        }
        gst_app_src_end_of_stream(GST_APP_SRC(source.get()));

        std::vector<std::string> configurations;
        std::size_t frame = 0, withOffset = 0;
        while (const GstPtr<GstSample> sample{gst_app_sink_pull_sample(GST_APP_SINK(sink.get()))}) {
            const BufferMap map(gst_sample_get_buffer(sample.get()), GST_MAP_READ);
            const std::string tag(map.data<char>(), map.size());
            if (tag[0] != RtmpTags::Video) continue;
            ASSERT_EQ(read(tag, 1, 3), tag.size() - 11 - 4);
            ASSERT_EQ(read(tag, tag.size() - 4, 4), tag.size() - 4);
            ASSERT_EQ(tag.substr(12, 4), fourCC);
            const int type = tag[11] & 15;
            if (type == 0) configurations.push_back(tag.substr(16, tag.size() - 20));
            if (type != 1 && type != 3) continue;
            const std::size_t offset = offsets.at(frame++);
            const bool hasOffset = codec == MEDIA_CODEC_H265 && offset;
            EXPECT_EQ(type, codec == MEDIA_CODEC_H265 && !offset ? 3 : 1);
            withOffset += hasOffset;
            if (hasOffset) {
                EXPECT_NEAR(double(read(tag, 16, 3)), double(offset), 1);
            }
            if (codec == MEDIA_CODEC_H265) { // the length of a NAL unit follows
                EXPECT_LE(read(tag, hasOffset ? 19 : 16, 4), tag.size());
            }
        }
        EXPECT_EQ(frame, offsets.size());
        EXPECT_EQ(withOffset > 0, codec == MEDIA_CODEC_H265);
        ASSERT_EQ(configurations.size(), 2u);
        EXPECT_NE(configurations[0], configurations[1]);
        gst_element_set_state(muxing.get(), GST_STATE_NULL);
    }
}
