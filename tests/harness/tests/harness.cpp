// Each piece of the harness, used as other tests use it.
#include "tests/harness/camera.h"
#include "tests/harness/display.h"
#include "tests/harness/media.h"
#include "tests/harness/rtmp.h"
#include "tests/harness/sound.h"
#include <csignal>
#include <gtest/gtest.h>
#include <sstream>

using namespace vc::harness;

TEST(Harness, LeavesNothingBehindWhenItIsKilled)
{
    const Folder folder;
    const auto file = folder / "pids";
    Process killed({"with-rtmp", "sh", "-c", "echo $RTMP_PID $$ > " + file.string() + "; exec sleep 60"});
    ASSERT_TRUE(eventually([&] { return contents(file).ends_with("\n"); }));
    pid_t server = 0, command = 0;
    std::istringstream(contents(file)) >> server >> command;
    ASSERT_EQ(kill(server, 0), 0);
    killed.signal(SIGKILL);
    const auto gone = [](pid_t pid) { // or dead, and not yet collected by init
        const std::string state = contents("/proc/" + std::to_string(pid) + "/stat");
        return state.empty() || state.find(") Z") != std::string::npos;
    };
    EXPECT_TRUE(eventually([&] { return gone(server) && gone(command); }));
}

TEST(Display, ShowsClicksAndKeys)
{
    const Display display(640, 480);
    const Folder folder;
    outputOf({"xsetroot", "-solid", "#204060"});
    EXPECT_TRUE(eventually([&] { return display.colour(10, 10) == 0x204060; }));

    Process program({"xev", "-geometry", "200x200+100+100"},
                    {.environment = {}, .output = folder / "events", .folder = {}});
    ASSERT_TRUE(display.waitForWindow("Event Tester"));
    const auto seen = [&](const std::string& text) {
        return eventually([&] { return contents(folder / "events").find(text) != std::string::npos; });
    };
    ASSERT_TRUE(seen("FocusIn") || seen("Expose"));
    display.click(180, 250);
    EXPECT_TRUE(seen("ButtonPress"));
    display.key("q");
    EXPECT_TRUE(seen("keysym 0x71, q"));
}

TEST(Sound, CapturesWhatIsPlayed)
{
    Sound sound, other; // two instances do not interfere
    const auto tone = sound.play("microphone-feed", 440, -12);
    EXPECT_NEAR(sound.level("microphone", 440), -12, 0.1);
    EXPECT_LT(sound.level("microphone", 1000), -80);
    EXPECT_LT(other.level("microphone"), -80);
    const auto loud = sound.play("speaker", 1000, -3);
    EXPECT_NEAR(sound.level("speaker.monitor", 1000), -3, 0.1);
    sound.plugMicrophone("desk", "Desk Mic", "device.serial=A");
    EXPECT_LT(sound.level("desk"), -80);
    sound.unplug("desk");
    EXPECT_THROW(sound.level("desk"), std::runtime_error);
}

// A frozen server takes nothing, and what it recorded stops growing.
TEST(RtmpServer, RecordsUntilItIsFrozen)
{
    RtmpServer server;
    const Folder folder;
    Process sender({"ffmpeg",
                    "-v",
                    "error",
                    "-re",
                    "-f",
                    "lavfi",
                    "-i",
                    "testsrc=size=320x240:rate=30",
                    "-c:v",
                    "libx264",
                    "-preset",
                    "ultrafast",
                    "-tune",
                    "zerolatency",
                    "-b:v",
                    "400k",
                    "-g",
                    "30",
                    "-f",
                    "flv",
                    server.url("show")},
                   {.environment = {}, .output = folder / "log", .folder = {}});
    const auto size = [&] { return server.recorded("show"); };
    ASSERT_TRUE(eventually([&] { return size() > 20000; })) << contents(folder / "log");
    server.freeze();
    const auto frozen = size();
    EXPECT_FALSE(eventually([&] { return size() > frozen; }, 1.5));
    server.thaw();
    EXPECT_TRUE(eventually([&] { return size() > frozen + 20000; }));
    sender.signal(SIGINT);
    sender.wait();
    const Media media(server.recording("show"));
    EXPECT_GT(media.video().frames, 30u);
    EXPECT_EQ(media.video().width, 320u);

    server.stop();
    EXPECT_NE(Process({"ffmpeg", "-v", "quiet", "-f", "lavfi", "-i", "testsrc", "-frames", "1", "-f", "flv",
                       server.url("show")})
                  .wait(),
              0);
    server.start(); // on the same port, as after an outage
    EXPECT_TRUE(eventually([&] { return server.reachable(); }));
}

TEST(Media, ReadsFramesTimestampsAndTones)
{
    const Folder folder;
    const std::string file = folder / "file.mp4";
    outputOf({"ffmpeg",
              "-v",
              "error",
              "-f",
              "lavfi",
              "-i",
              "color=0x3060c0:size=320x240:rate=30:duration=1",
              "-f",
              "lavfi",
              "-i",
              "color=0xf02010:size=320x240:rate=30:duration=1",
              "-f",
              "lavfi",
              "-i",
              "sine=frequency=440:duration=2",
              "-filter_complex",
              "[0][1]concat,select='not(between(n\\,20\\,22))'[v]",
              "-map",
              "[v]",
              "-map",
              "2:a",
              "-c:v",
              "libx264",
              "-fps_mode",
              "passthrough",
              "-c:a",
              "aac",
              file});
    const Media media(file);
    EXPECT_EQ(media.streams().size(), 2u);
    EXPECT_EQ(media.video().codec, "h264");
    EXPECT_EQ(media.video().frames, 57u);
    EXPECT_NEAR(media.longestGap(media.video()), 4 / 30., 0.001);
    EXPECT_NEAR(media.audio().duration, 2, 0.05);
    const Picture early = media.picture(0.5), late = media.picture(1.5);
    EXPECT_TRUE(near(early.colour(160, 120), 0x3060c0)) << std::hex << early.colour(160, 120);
    EXPECT_TRUE(near(late.colour(160, 120), 0xf02010)) << std::hex << late.colour(160, 120);
    EXPECT_NEAR(media.level(440, 0.5, 1), -18, 0.3); // ffmpeg's sine has an amplitude of 1/8
    EXPECT_LT(media.level(1000, 0.5, 1), -60);
}
