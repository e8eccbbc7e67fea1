// Unmodified programs as clients of the camera. With VC_LONG=1 the limits on rate and time apply.
#include "filters/descriptor.h"
#include "platform/channel/stream.h"
#include "support.h"
#include "tests/harness/pipewire.h"
#include <csignal>
#include <fcntl.h>
#include <fstream>
#include <poll.h>
#include <set>
#include <sys/stat.h>

namespace {

namespace fs = std::filesystem;
using Clock = std::chrono::steady_clock;
using testing::HasSubstr;
using vc::harness::contents, vc::harness::outputOf, vc::harness::PipeWire;

const bool longForm = std::getenv("VC_LONG");

// A shell command that writes raw frames to "$1".
class Client {
public:
    Client(const std::string& command, const Format& format, vc::harness::Options options = {})
        : format_(format), frame_(format.frameBytes())
    {
        const fs::path pipe = folder_ / "frames";
        mkfifo(pipe.c_str(), 0600);
        pipe_ = Descriptor(open(pipe.c_str(), O_RDWR | O_CLOEXEC));
        fcntl(pipe_.get(), F_SETPIPE_SZ, 1 << 20);
        process_ = Process({"sh", "-c", "exec " + command, "sh", pipe}, options);
    }
    ~Client() { process_.signal(SIGKILL); }

    // Empty when no frame comes.
    std::span<const uint8_t> next()
    {
        pollfd entry{pipe_.get(), POLLIN};
        for (size_t at = 0; at < frame_.size(); at += read(pipe_.get(), &frame_[at], frame_.size() - at))
            if (poll(&entry, 1, 30'000) != 1) return {};
        return frame_;
    }
    bool showsVideo()
    {
        return skipUntil([&] { return isOneColour(frame_); });
    }
    bool showsPlaceholder()
    {
        const Bytes expected = converted(placeholder(format_.size), format_.pixels);
        return skipUntil([&] { return frame_ == expected; });
    }

private:
    bool skipUntil(const std::function<bool()>& condition)
    {
        for (const auto end = Clock::now() + 30s; Clock::now() < end && !next().empty();)
            if (condition()) return true;
        return false;
    }

    const Format format_;
    Bytes frame_;
    Folder folder_;
    Descriptor pipe_;
    Process process_;
};

std::string ffmpeg(const std::string& options = "-video_size 640x360", const std::string& output = "-c copy")
{
    return "with-virtual-camera ffmpeg -nostdin -v error -y -f v4l2 -input_format yuyv422 -framerate 60 " +
           options + " -i /dev/video42 -fps_mode passthrough " + output + " -f rawvideo $1";
}

std::string gstreamer(const std::string& source, const std::string& caps)
{
    return "gst-launch-1.0 -q " + source + " ! video/x-raw,framerate=60/1," + caps +
           " ! filesink buffer-mode=unbuffered location=$1";
}

const std::string pipewiresrc = std::string("pipewiresrc target-object=") + pipeWireNodeName;

bool nodesInclude(const std::string& text)
{
    return eventually([&] { return PipeWire::nodes().find(text) != std::string::npos; });
}

// Stands in for the application and records its starts.
class Application {
public:
    Application()
    {
        std::ofstream(folder_ / "program") << "#!/bin/sh\necho \"started$LD_PRELOAD\" | tee -a starts\n";
        fs::permissions(folder_ / "program", fs::perms::owner_all);
        fs::remove(vc::paths::runtime() / "camera-start");
    }
    vc::harness::Options options() const
    {
        return {.environment = {{"VIREOCAST_PROGRAM", folder_ / "program"}}};
    }
    std::string starts() const { return contents(folder_ / "starts"); }

private:
    Folder folder_;
};

void expectWholeFrames(const char* name, Client& client, bool rgb)
{
    SCOPED_TRACE(name);
    ASSERT_TRUE(client.showsVideo());
    const int count = longForm ? 2500 : 60;
    int torn = 0, changes = 0;
    Bytes previous;
    const auto begin = Clock::now();
    for (int i = 0; i < count; ++i) {
        const auto frame = client.next();
        ASSERT_FALSE(frame.empty());
        torn += !isOneColour(frame);
        if (rgb) {
            ASSERT_NEAR(frame[0], Feeder::blue, 5);
            ASSERT_NEAR(frame[2], Feeder::red, 5);
        }
        const Bytes colour(frame.begin(), frame.begin() + 4);
        changes += std::exchange(previous, colour) != colour;
    }
    const double rate = changes / std::chrono::duration<double>(Clock::now() - begin).count();
    std::printf("%s: %d frames, %d torn, %.1f new ones a second\n", name, count, torn, rate);
    EXPECT_EQ(torn, 0);
    EXPECT_GT(changes, count / 2);
    EXPECT_TRUE(!longForm || rate > 59);
}

TEST(Clients, ReceiveWholeFramesAtOnceEachInItsOwnFormat)
{
    const Feeder feeder(longForm ? Size{1920, 1080} : Size{640, 360});
    const Process host({"VireocastCameraHost"});
    ASSERT_TRUE(nodesInclude(pipeWireNodeName));
    const auto client = [](const char* name, const std::string& command, Size size, PixelFormat pixels) {
        return std::jthread([=] {
            Client client(command, {.size = size, .pixels = pixels});
            expectWholeFrames(name, client, pixels != PixelFormat::Yuy2);
        });
    };
    const std::jthread clients[] = {
        client("ffmpeg", ffmpeg("-video_size 1280x720"), {1280, 720}, PixelFormat::Yuy2),
        client("OpenCV", "with-virtual-camera opencv-client 640 360 $1", {640, 360}, PixelFormat::Rgb24),
        client("v4l2src",
               "with-virtual-camera " +
                   gstreamer("v4l2src device=/dev/video42", "format=BGRA,width=640,height=360"),
               {640, 360}, PixelFormat::Argb32),
        client("pipewiresrc", gstreamer(pipewiresrc, "format=BGR,width=1280,height=720"), {1280, 720},
               PixelFormat::Rgb24)};
}

TEST(Clients, DecodeTheRightColoursInEverySize)
{
    const Feeder feeder;
    for (const Size size : {Size{640, 360}, Size{1280, 720}}) {
        const std::string name = std::to_string(size.width) + "x" + std::to_string(size.height);
        Client client(ffmpeg("-video_size " + name, "-pix_fmt bgr24"),
                      {.size = size, .pixels = PixelFormat::Rgb24});
        const auto isOff = [frame = client.next()] {
            return std::abs(frame[0] - Feeder::blue) > 5 || std::abs(frame[2] - Feeder::red) > 5;
        };
        for (int waiting = 0; isOff() && waiting < 300; ++waiting) ASSERT_FALSE(client.next().empty());
        int off = 0;
        for (int i = 0; i < 40; ++i) { // all shades of green
            ASSERT_FALSE(client.next().empty());
            off += isOff();
        }
        EXPECT_EQ(off, 0) << name;
    }
}

TEST(Clients, FindTheNodeAndUseItThroughLibv4l2)
{
    EXPECT_THAT(outputOf({"with-virtual-camera", "v4l2-ctl", "-d", "42", "--list-devices"}),
                testing::AllOf(HasSubstr(cameraId), HasSubstr("/dev/video42")));
    const Feeder feeder;
    // libv4l2 itself makes I420 of what the camera offers.
    outputOf({"with-virtual-camera", "gst-launch-1.0", "v4l2src", "device=/dev/video42", "num-buffers=3", "!",
              "video/x-raw,format=I420,width=640,height=360", "!", "fakesink"},
             {.environment = {{"GST_V4L2_USE_LIBV4L2", "1"}}});
}

TEST(Clients, SurviveTheDeathOfTheFeederAndOfEachOther)
{
    Process feeder({"gst-launch-1.0", "-q", "videotestsrc", "pattern=red", "!",
                    "video/x-raw,width=640,height=360,framerate=60/1", "!", "qvxsharedsink",
                    R"(sharedname="Local\\Vireocast Virtual Camera")"});
    vc::SharedMemoryReader reader;
    ASSERT_TRUE(eventually([&] { return reader.open(frameChannel); }));
    const Application application;
    Client client(ffmpeg(), {{640, 360}}, application.options());
    ASSERT_TRUE(client.showsVideo());

    // The writer numbers what it publishes, so a lost frame would shift the times against the numbers.
    vc::SharedMemoryPayload before, after;
    ASSERT_EQ(reader.read(before, 10s), vc::SharedMemoryReader::Result::Payload);
    ASSERT_TRUE(Client(ffmpeg(), {{640, 360}}, application.options()).showsVideo());
    for (int i = 0; i < 30; ++i) ASSERT_TRUE(client.showsVideo());
    ASSERT_EQ(reader.read(after, 10s), vc::SharedMemoryReader::Result::Payload);
    EXPECT_NEAR(double(after.start - before.start) * 60 / 1e7, double(after.number - before.number), 0.1);

    const auto killed = Clock::now();
    feeder.signal(SIGKILL);
    EXPECT_TRUE(client.showsPlaceholder());
    std::printf("placeholder after %ld ms\n", (Clock::now() - killed) / 1ms);
    EXPECT_TRUE(!longForm || Clock::now() - killed < 1s);
    EXPECT_EQ(application.starts(), "");
}

TEST(Clients, StartTheApplicationOnce)
{
    const Application application;
    Client first(ffmpeg(), {{640, 360}}, application.options());
    Client second(ffmpeg("-video_size 360x640"), {{360, 640}}, application.options());
    for (int i = 0; i < 6; ++i) ASSERT_TRUE(first.showsPlaceholder() && second.showsPlaceholder());
    EXPECT_TRUE(eventually([&] { return !application.starts().empty(); }));
    EXPECT_EQ(application.starts(), "started\n");
}

// In a program folder of its own, which also lacks the placeholder pictures.
TEST(Host, IsAClientOnlyWhileAConsumerIsLinkedAndTakesANewName)
{
    const Folder folder;
    for (const char* file :
         {"VireocastCameraHost", "libQorvSource.so", "libVistrelleCommunitySDK.so", "libvcplatform.so"})
        fs::copy(vc::paths::program() / file, folder.path());
    fs::create_directory(folder / "Filters");
    const Application application;
    Process host({folder / "VireocastCameraHost"}, application.options());
    ASSERT_TRUE(nodesInclude(cameraId));
    EXPECT_EQ(Process({"VireocastCameraHost"}).wait(), 0);
    outputOf({"QuorvaneRenameVirtualCamTool", "Studio B", folder.path()});
    EXPECT_TRUE(nodesInclude("Studio B"));
    EXPECT_FALSE(isInUse());
    EXPECT_EQ(application.starts(), "");

    for (const Size size : {Size{640, 360}, Size{720, 1280}}) {
        {
            const std::string caps =
                "format=YUY2,width=" + std::to_string(size.width) + ",height=" + std::to_string(size.height);
            Client client(gstreamer(pipewiresrc, caps), {size});
            EXPECT_TRUE(isOneColour(client.next()));
            EXPECT_TRUE(eventually([&] { return isInUse() && application.starts() == "started\n"; }));
        }
        EXPECT_TRUE(eventually([] { return !isInUse(); }));
    }
    host.signal(SIGTERM);
    EXPECT_EQ(host.wait(), 0);
}

TEST(Host, RecoversTheBuffersOfAConsumerThatHangs)
{
    const Feeder feeder;
    const Process host({"VireocastCameraHost"});
    ASSERT_TRUE(nodesInclude(pipeWireNodeName));
    const std::string command = gstreamer(pipewiresrc, "format=YUY2,width=640,height=360");
    Client unread(command, {{640, 360}});
    ASSERT_TRUE(unread.showsVideo());
    Client client(command, {{640, 360}});
    for (int i = 0; i < 30; ++i) ASSERT_TRUE(client.showsVideo());
}

TEST(Host, WritesToItsOwnLoopbackDeviceWhileItIsRead)
{
    const Folder root;
    fs::create_directory(root / "dev");
    for (const auto& [node, label] : {std::pair{"video3", "Another camera"}, {"video7", cameraId}}) {
        const fs::path device = root / "sys/devices/virtual/video4linux" / node;
        fs::create_directories(device);
        std::ofstream(device / "name") << label << "\n";
        std::ofstream(root / "dev" / node);
    }
    storeFormat({{640, 360}});
    const Bytes waiting = converted(placeholder({640, 360}), PixelFormat::Yuy2);
    const auto newest = [&] {
        const std::string frame = contents(root / "dev/video7");
        return Bytes(frame.begin(), frame.end());
    };
    const Feeder feeder;
    const Process host(
        {"VireocastCameraHost"},
        {.environment = {{"UMOCKDEV_DIR", root.path()},
                         {"PIPEWIRE_REMOTE", "none"},
                         {"LD_PRELOAD", std::getenv("VC_TESTS") +
                                            std::string("/libfakeloopback.so:libumockdev-preload.so.0")}}});
    ASSERT_TRUE(eventually([&] { return fs::file_size(root / "dev/video7") == waiting.size(); }));
    EXPECT_FALSE(isInUse());
    {
        const std::ifstream reader(root / "dev/video7");
        EXPECT_TRUE(eventually([&] { return isOneColour(newest()) && isInUse(); }));
    }
    EXPECT_TRUE(eventually([] { return !isInUse(); }));
    EXPECT_TRUE(eventually([&] { return newest() == waiting; }));

    store().set(uprightKey, true); // the application changes to portrait
    store().flush();
    EXPECT_TRUE(eventually([&] {
        return newest() == converted(placeholder({360, 640}), PixelFormat::Yuy2);
    }));
    store().remove(uprightKey);
    EXPECT_EQ(fs::file_size(root / "dev/video3"), 0u);
}

} // namespace
