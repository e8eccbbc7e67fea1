// Streams of a running graph, judged by what a real RTMP server receives.
#include "fixture.h"
#include <dlfcn.h>
#include <gio/gio.h>
#include <netdb.h>

using namespace tests;
using Sink::STREAM_STATE_DROPPING;
using Sink::STREAM_STATE_OTHER;
using Sink::STREAM_STATE_PUBLISHING;
using vc::harness::RtmpServer;

namespace {

constexpr double timeout = 25; // seconds

// How long the system takes to find "media.test", which is this computer.
std::atomic<std::chrono::milliseconds> nameDelay = 0ms;

class Streams : public Outputs {
protected:
    // The key frame interval exceeds the timeout: a stream that waits for a regular key frame fails.
    int encoderAt(int kbits)
    {
        auto param = encoderParam();
        param.mVideoProfile.mBitrate = kbits;
        param.mVideoProfile.mKeyFrameInterval = 1000;
        return encoder(param);
    }
    int publish(const RtmpServer& server, int encoderId)
    {
        int id = -1;
        EXPECT_EQ(graph.addStream(stream(server, "show"), encoderId, id), SUCCESS);
        return id;
    }
    Sink::QvxStreamStatus status(int streamId)
    {
        Sink::QvxStreamStatus result;
        EXPECT_EQ(graph.getStreamStatus(streamId, result), SUCCESS);
        return result;
    }
    bool reaches(int streamId, Sink::QvxStreamState state)
    {
        return eventually([&] { return status(streamId).mState == state; }, timeout);
    }
    static bool receivesMore(const RtmpServer& server, std::uintmax_t bytes)
    {
        const std::uintmax_t goal = server.recorded("show") + bytes;
        return eventually([&] { return server.recorded("show") >= goal; }, timeout);
    }
    // Returns when the server has closed its file.
    void unpublish(int streamId, RtmpServer& server)
    {
        EXPECT_EQ(graph.removeStream(streamId), SUCCESS);
        server.stop();
    }
    static void expectNoGaps(const std::filesystem::path& path)
    {
        const Media media(path);
        EXPECT_LT(media.longestGap(media.video()), 1.5 / fps);
        EXPECT_LT(media.longestGap(media.audio()), 1.5 * 1024 / 48000);
    }
    static std::string decodingErrors(const std::filesystem::path& path)
    {
        return vc::harness::outputOf({"ffmpeg", "-nostdin", "-v", "error", "-i", path, "-f", "null", "-"});
    }
    // Makes the server's certificate the only one that this process trusts.
    static void trust(const RtmpServer& server)
    {
        const GstPtr<GTlsDatabase> database(g_tls_file_database_new(server.certificate().c_str(), nullptr));
        g_tls_backend_set_default_database(g_tls_backend_get_default(), database.get());
    }
};

double kbitsOf(const std::filesystem::path& path)
{
    return double(std::filesystem::file_size(path)) / 125 / Media(path).video().duration;
}

} // namespace

TEST_F(Streams, StillSceneKeepsItsBitRateAndTheBackupStaysSmall)
{
    RtmpServer server;
    int id = -1;
    const auto address = stream(server, "show?token=a/b=");
    ASSERT_EQ(graph.addStream(address, file(folder / "a.mp4"), encoderAt(3000), id), SUCCESS);
    EXPECT_TRUE(receivesMore(server, 1'000'000));
    EXPECT_TRUE(eventually([&] { return std::abs(status(id).mSentBitrate - 3000) < 150; }, timeout));
    unpublish(id, server);
    Sink::QvxStreamStatus gone;
    EXPECT_EQ(graph.getStreamStatus(id, gone), UNKNOWN_STREAM_ID);

    const auto received = server.recording("show");
    EXPECT_NEAR(kbitsOf(received), 3000, 300);
    EXPECT_EQ(decodingErrors(received), "");
    EXPECT_TRUE(near(Media(received).picture(1).colour(160, 90), 0x0000ff, 20));
    EXPECT_LT(kbitsOf(folder / "a.mp4"), 300);
    expectNoGaps(folder / "a.mp4");
}

TEST_F(Streams, FindTheApplicationInTheAddressOrTheKey)
{
    const RtmpServer server;
    const std::string host = server.url().substr(0, server.url().find("/live/"));
    const std::array<std::array<std::string, 2>, 5> addresses{{{host + "/live", "a"},
                                                               {host + "/live/", "b?token=x/y="},
                                                               {host, "live/c"},
                                                               {host + "/", "live/d?token=x/y="},
                                                               {host + "//", "live/e"}}};
    const int encoderId = encoderAt(800);
    for (const auto& [address, key] : addresses) {
        Sink::QvxRTMPStreamParam param;
        param.mServer.setString(address.c_str());
        param.mPath.setString(key.c_str());
        int id = -1;
        ASSERT_EQ(graph.addStream(param, encoderId, id), SUCCESS);
    }
    for (const char* name : {"a", "b", "c", "d", "e"})
        EXPECT_TRUE(eventually([&] { return server.recorded(name) > 0; }, timeout)) << name;
}

// The system waits five seconds for each name server that is silent.
TEST_F(Streams, ReconnectThoughANameServerHasBecomeSilent)
{
    RtmpServer server;
    const std::string url = server.url();
    auto address = stream(server, "show");
    address.mServer.setString(("rtmp://media.test" + url.substr(url.rfind(':'))).c_str());
    int id = -1;
    ASSERT_EQ(graph.addStream(address, encoderAt(800), id), SUCCESS);
    EXPECT_TRUE(receivesMore(server, 10'000));
    nameDelay = 5500ms;
    server.kill();
    server.start();
    EXPECT_TRUE(receivesMore(server, 10'000));
    nameDelay = 0ms;
}

TEST_F(Streams, ReconnectsAfterTheServerWasKilled)
{
    for (const bool tls : {false, true}) {
        SCOPED_TRACE(tls ? "rtmps" : "rtmp");
        RtmpServer server({.tls = tls});
        if (tls) trust(server);
        const int encoderId = encoderAt(800);
        const int recordId = record(folder / "a.mp4", encoderId);
        const int id = publish(server, encoderId);
        EXPECT_TRUE(receivesMore(server, 150'000));
        EXPECT_EQ(status(id).mState, STREAM_STATE_PUBLISHING);

        server.kill();
        EXPECT_TRUE(reaches(id, STREAM_STATE_OTHER));
        std::this_thread::sleep_for(1500ms); // so that attempts fail
        EXPECT_EQ(status(id).mSentBitrate, 0);
        server.start();
        EXPECT_TRUE(reaches(id, STREAM_STATE_PUBLISHING));
        EXPECT_TRUE(receivesMore(server, 150'000));
        unpublish(id, server);
        remove(recordId);

        ASSERT_EQ(server.recordings("show").size(), 2);
        const Media second(server.recording("show"));
        EXPECT_EQ(decodingErrors(server.recording("show")), "");
        EXPECT_TRUE(near(second.picture(0).colour(160, 90), 0x0000ff, 20));
        EXPECT_NEAR(second.audio().times.front(), second.video().times.front(), 0.1);
        expectNoGaps(server.recording("show"));
        expectNoGaps(folder / "a.mp4");
        EXPECT_GT(Media(folder / "a.mp4").video().duration, 4);
    }
}

TEST_F(Streams, RefusesAnUntrustedCertificate)
{
    RtmpServer trusted({.tls = true}), untrusted({.tls = true});
    trust(trusted);
    const int encoderId = encoderAt(800);
    const int refused = publish(untrusted, encoderId);
    publish(trusted, encoderId);
    EXPECT_TRUE(receivesMore(trusted, 150'000));
    EXPECT_EQ(status(refused).mState, STREAM_STATE_OTHER);
    EXPECT_TRUE(untrusted.recordings("show").empty());
    // The certificate was the only obstacle.
    trust(untrusted);
    EXPECT_TRUE(receivesMore(untrusted, 10'000));
}

TEST_F(Streams, RecoversFromAFrozenServerWithoutHarmToTheRecording)
{
    RtmpServer server;
    const int encoderId = encoderAt(4000);
    const int recordId = record(folder / "a.mp4", encoderId);
    const int id = publish(server, encoderId);
    EXPECT_TRUE(receivesMore(server, 100'000));
    server.freeze();
    EXPECT_TRUE(reaches(id, STREAM_STATE_OTHER));
    server.thaw();
    EXPECT_TRUE(reaches(id, STREAM_STATE_PUBLISHING));
    EXPECT_TRUE(receivesMore(server, 1'000'000));
    unpublish(id, server);
    remove(recordId);
    expectNoGaps(folder / "a.mp4");
}

TEST_F(Streams, SlowServerLosesWholeGroupsOfPicturesButNoAudio)
{
    RtmpServer slow({.maxKbits = 1500}), fast;
    const Tamper incompressible(GraphImpl::of(&graph)->getVideoTee(), noise);
    const int encoderId = encoderAt(4000);
    const int slowId = publish(slow, encoderId), fastId = publish(fast, encoderId);
    EXPECT_TRUE(reaches(slowId, STREAM_STATE_DROPPING));
    EXPECT_EQ(status(fastId).mState, STREAM_STATE_PUBLISHING);
    EXPECT_TRUE(receivesMore(slow, 1'400'000)); // more than was queued before the first drop
    unpublish(slowId, slow);
    unpublish(fastId, fast);

    const Media media(slow.recording("show"));
    EXPECT_GT(media.longestGap(media.video()), 0.5);
    EXPECT_LT(media.longestGap(media.audio()), 1.5 * 1024 / 48000);
    EXPECT_EQ(decodingErrors(slow.recording("show")), "");
    expectNoGaps(fast.recording("show"));
}

#pragma GCC visibility push(default)
extern "C" int getaddrinfo(const char* name, const char* service, const addrinfo* hints, addrinfo** found)
{
    const auto original = reinterpret_cast<decltype(getaddrinfo)*>(dlsym(RTLD_NEXT, "getaddrinfo"));
    if (!name || name != std::string_view("media.test")) return original(name, service, hints, found);
    std::this_thread::sleep_for(nameDelay.load());
    return original("127.0.0.1", service, hints, found);
}
#pragma GCC visibility pop
