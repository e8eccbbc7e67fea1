#include "filters/QorvSource/capture.h"
#include "filters/QorvSource/name.h"
#include "filters/QorvSource/source.h"
#include "helpers/VistrelleCommunitySDK/VistrelleCommunitySDK.h"
#include "platform/settings/settings.h"
#include "support.h"
#include <fstream>
#include <random>

namespace {

namespace fs = std::filesystem;
using testing::ElementsAre;
using vc::Channel, vc::SharedMemoryWriter;

constexpr uint32_t black = 0xff000000, white = 0xffffffff, red = 0xffff0000, blue = 0xff0000ff;

Image plain(Size size, uint32_t colour)
{
    Image image;
    image.resize(size, colour);
    return image;
}

uint32_t pixelAt(const vc::texture::Picture& picture, int x, int y)
{
    return reinterpret_cast<const uint32_t*>(picture.data + long(y) * picture.stride)[x];
}

void open(SharedMemoryWriter& writer, Size size, int64_t interval = interval30, const char* name = "video")
{
    ASSERT_TRUE(writer.open(name, {.width = size.width,
                                   .height = size.height,
                                   .frameInterval = interval,
                                   .capacity = uint32_t(size.width * size.height * 4)}));
}

bool publish(SharedMemoryWriter& writer, const Image& image)
{
    return writer.publish(0, 0, std::as_bytes(std::span(image.pixels)));
}

// The application's end of the bridge.
struct Sink {
    std::unique_ptr<void, void (*)(void*)> instance{createVistrelleCommunityInstance(),
                                                    disposeVistrelleCommunityInstance};
    IVistrelleCommunitySinkControl* control = static_cast<IVistrelleCommunitySinkControl*>(instance.get());

    Sink() { EXPECT_EQ(control->initSinkSharedMemoryId(cameraId), 0); }
    bool seesClient() const
    {
        VISTRELLE_COMMUNITY_STATE state;
        return control->getSourceState(state) == 0 && state == VISTRELLE_COMMUNITY_STATE_RUNNING;
    }
};

void ignore(const vc::texture::Picture&) {}

TEST(Conversion, UsesOneMatrixInEverySize)
{
    const struct {
        Size size;
        uint32_t colour;
        Bytes expected;
    } cases[] = {{{640, 360}, white, {234, 128, 234, 128}},
                 {{640, 360}, black, {16, 128, 16, 128}},
                 {{640, 360}, red, {81, 90, 81, 239}},
                 {{1280, 720}, red, {81, 90, 81, 239}},
                 {{1920, 1080}, blue, {40, 239, 40, 109}}};
    for (const auto& [size, colour, expected] : cases) {
        const Bytes frame = converted(plain(size, colour), PixelFormat::Yuy2);
        EXPECT_EQ(Bytes(frame.end() - 4, frame.end()), expected) << size.width << " " << std::hex << colour;
        EXPECT_TRUE(isOneColour(frame));
    }
}

TEST(Conversion, KeepsTheOrderOfPixelsAndRows)
{
    const Image image{{2, 2}, {red, blue, 0x80010203, white}};
    EXPECT_THAT(converted(image, PixelFormat::Rgb24),
                ElementsAre(0, 0, 255, 255, 0, 0, 3, 2, 1, 255, 255, 255));
    EXPECT_THAT(converted(image, PixelFormat::Yuy2), ElementsAre(81, 165, 40, 174, 17, 128, 234, 128));
}

TEST(StoredFormat, IsAlwaysAnOfferedOne)
{
    auto& store = vc::virtualcamera::store();
    for (const Size size : offeredSizes) {
        storeFormat({size, interval60, PixelFormat::Rgb24});
        EXPECT_EQ(storedFormat(), (Format{size, interval60, PixelFormat::Rgb24}));
    }
    store.set(uprightKey, true);
    storeFormat({{640, 360}});
    EXPECT_EQ(storedFormat().size, (Size{360, 640}));
    EXPECT_THAT(listedSizes(),
                testing::Each(testing::Truly([](Size size) { return size.height > size.width; })));
    store.remove(uprightKey);
    storeFormat({{800, 600}, 0, PixelFormat(7)});
    EXPECT_EQ(storedFormat(), (Format{{1280, 720}, interval30, PixelFormat::Yuy2}));
    store.remove("Video Virtual Camera 0/FrameInterval");
    EXPECT_EQ(storedFormat(), Format());
}

TEST(Placeholder, HasTheRightColoursInBothOrientations)
{
    for (const Size size : {Size{1280, 720}, Size{720, 1280}}) {
        // The icon's outline is 18 pixels wide in the file, if the picture is not distorted.
        Image image = placeholder(size);
        int width = 0;
        for (int x = 0; x < size.width / 2; ++x)
            width += pixelAt(image.view(), x, size.height / 2 - 92) == 0xffc9db74;
        EXPECT_NEAR(width, 12, 1);
    }
}

TEST(Source, FillsTheWidth)
{
    Source source("video", {{640, 360}});
    const auto column = [&](Size size) {
        Image image = plain(size, red);
        std::fill_n(image.pixels.begin(), size.width * size.height / 10, blue);
        SharedMemoryWriter writer;
        open(writer, size);
        EXPECT_TRUE(eventually([&] { return publish(writer, image), source.poll(); }));
        const auto frame = source.frame();
        EXPECT_EQ((Size{frame.width, frame.height}), (Size{640, 360}));
        return std::vector{pixelAt(frame, 0, 0), pixelAt(frame, 0, 95), pixelAt(frame, 639, 180),
                           pixelAt(frame, 639, 359)};
    };
    EXPECT_THAT(column({1280, 720}), ElementsAre(blue, red, red, red));
    EXPECT_THAT(column({1280, 360}), ElementsAre(black, blue, red, black));
    EXPECT_THAT(column({320, 240}), ElementsAre(red, red, red, red));
}

TEST(Source, KeepsOneFrameInN)
{
    for (const auto& [interval, expected] :
         {std::pair{333333, 12}, {166666, 6}, {111111, 4}, {666666, 12}, {0, 12}}) {
        SharedMemoryWriter writer;
        open(writer, {16, 9}, interval);
        Source source("video", {{640, 360}, interval30});
        source.poll();
        int kept = 0;
        for (int i = 0; i < 12; ++i) kept += publish(writer, plain({16, 9}, red)) && source.poll();
        EXPECT_EQ(kept, expected) << interval;
    }
}

// Every 32-bit field of the stream header, the ring and the slot headers, before and after the reader opens.
TEST(Source, SurvivesGarbageInEveryField)
{
    constexpr Size size{32, 18};
    constexpr size_t slotSize = 64 + size.width * size.height * 4;
    std::vector<size_t> fields;
    for (const size_t begin : {size_t(0), size_t(64), size_t(128), 128 + slotSize, 128 + 2 * slotSize})
        for (size_t at = 0; at < (begin == 64 ? 12u : 32u); at += 4) fields.push_back(begin + at);
    const Image image = plain(size, red);
    std::atomic<int> frames = 0;
    std::vector<std::jthread> threads; // most cases wait for a frame that does not come
    for (const uint32_t garbage : {0u, 1u, 2u, 3u, 33u, 16384u, 0x7fffffffu, 0x80000000u, 0xffffffffu})
        threads.emplace_back([&, garbage] {
            const std::string name = "garbage" + std::to_string(garbage);
            for (const size_t field : fields) {
                SharedMemoryWriter writer;
                open(writer, size, interval30, name.c_str());
                const Channel forger = Channel::join(name);
                Source early(name, {{64, 36}}), late(name, {{18, 32}});
                early.poll();
                for (int i = 0; i < 3; ++i) {
                    publish(writer, image);
                    std::memcpy(forger.bytes().data() + field, &garbage, sizeof garbage);
                    for (Source* source : {&early, &late})
                        if (source->poll()) frames += source->frame().width > 0;
                }
            }
        });
    threads.clear();
    EXPECT_GT(frames, 0);
}

TEST(Capture, FollowsTheWriter)
{
    std::atomic<uint32_t> seen = 0;
    const Capture capture({{640, 360}}, [&](const auto& frame) { seen = pixelAt(frame, 0, 0); });
    const uint32_t waiting = placeholder({640, 360}).pixels[0];
    for (const auto& [size, colour] : {std::pair{Size{64, 36}, red}, {Size{640, 360}, blue}}) {
        EXPECT_TRUE(eventually([&] { return seen == waiting; }));
        SharedMemoryWriter writer;
        open(writer, size, interval30, frameChannel);
        EXPECT_TRUE(eventually([&] { return publish(writer, plain(size, colour)), seen == colour; }));
        for (int repeat = 0; repeat < 3; ++repeat) { // a paused video keeps its last frame
            seen = 0;
            EXPECT_TRUE(eventually([&] { return seen != 0; }));
            EXPECT_EQ(seen, colour);
        }
    }
}

TEST(Capture, IsReportedUntilTheLastClientStops)
{
    std::optional<Capture> first(std::in_place, Format{{720, 1280}, interval60}, ignore), second;
    EXPECT_TRUE(eventually(isInUse));
    EXPECT_FALSE(showApplication());

    const Sink sink; // the application comes later, as when a client starts it
    bool flag = false;
    int process = 0;
    EXPECT_TRUE(
        eventually([&] { return sink.control->isSourceOccupied(flag, process), process == getpid(); }));
    EXPECT_TRUE(eventually([&] { return sink.seesClient(); }));
    VistrelleVideoInfo info{};
    sink.control->getSourceVideoInfo(info);
    EXPECT_EQ(std::tuple(info.nWidth, info.nHeight, info.nFrameTimeInterval),
              std::tuple(720, 1280, interval60));
    EXPECT_TRUE(showApplication());
    EXPECT_TRUE(sink.control->getOpenSettingPage(flag) == 0 && flag);

    second.emplace(Format{{640, 360}}, ignore);
    EXPECT_TRUE(eventually([&] { return sink.control->getSourceVideoInfo(info), info.nWidth == 640; }));
    first.reset();
    EXPECT_TRUE(sink.seesClient() && isInUse());
    second.reset();
    EXPECT_FALSE(sink.seesClient() || isInUse());

    // Each opening reports its format, also one that has not changed.
    for (int opening = 0; opening < 2; ++opening) {
        ASSERT_EQ(sink.control->setSinkSelfState(VISTRELLE_COMMUNITY_STATE_IDLE), 0);
        const Capture again({{640, 360}}, ignore);
        VISTRELLE_COMMUNITY_STATE state{};
        EXPECT_TRUE(eventually([&] {
            return sink.control->getSinkSelfState(state), state == VISTRELLE_COMMUNITY_STATE_FORMAT_CHANGED;
        }));
    }
}

// Including the control block that every channel keeps in front of its bytes.
TEST(Capture, SurvivesGarbageInTheSharedState)
{
    const Sink sink;
    SharedMemoryWriter writer;
    open(writer, {16, 9}, interval30, frameChannel);
    const Capture capture({{640, 360}}, ignore);
    ASSERT_TRUE(eventually([&] { return sink.seesClient(); }));
    std::vector<Channel> channels;
    for (const char* suffix : {"VISTRELLE_SINK_STATE_SHARED", "VISTRELLE_SOURCE_STATE_SHARED"})
        channels.push_back(Channel::join(cameraId + std::string(suffix)));
    channels.push_back(Channel::join(frameChannel));

    constexpr int controlSize = 64, magicSize = 8; // with a wrong magic number nobody would join
    std::mt19937 random;
    for (int round = 0; round < 300; ++round) {
        for (const Channel& channel : channels) {
            auto* const words = reinterpret_cast<uint32_t*>(channel.bytes().data() - controlSize);
            for (int i = magicSize / 4; i <= controlSize / 4; ++i)
                words[i] = random() % 2 ? 0 : random() >> random() % 32;
        }
        publish(writer, plain({16, 9}, red));
        sink.seesClient();
        showApplication();
    }
    EXPECT_TRUE(eventually([&] { return sink.seesClient(); }));
}

TEST(Rename, WritesTheNameFileOrLeavesItAlone)
{
    const Folder folder;
    const fs::path file = folder / "Filters/VCVirtualCamInfo.ini";
    const auto rename = [&](std::vector<std::string> arguments) {
        arguments.insert(arguments.begin(), "QuorvaneRenameVirtualCamTool");
        return int8_t(Process(arguments, {.output = "/dev/null", .folder = folder.path()}).wait());
    };
    EXPECT_EQ(rename({"Studio"}), -1);
    fs::create_directory(folder / "Filters");
    EXPECT_EQ(displayName(folder.path()), cameraId);

    EXPECT_EQ(rename({" Büro = 100% ", folder.path()}), 0);
    const std::u16string_view expected =
        u"\ufeff[Vireocast]\r\nTempClsid = {def9e0d9-f2de-4078-a7b0-b24e36dd8cde}\r\n"
        u"TempFilterName =  Büro = 100% \r\n";
    std::string text = vc::harness::contents(file);
    EXPECT_EQ(text, std::string_view(reinterpret_cast<const char*>(expected.data()), expected.size() * 2));
    for (const std::string& name : std::vector<std::string>{"", "A\nTempClsid = x", std::string(260, 'a')})
        EXPECT_EQ(rename({name}), -1);
    EXPECT_EQ(displayName(folder.path()), "Büro = 100%");

    text[text.find('{') + 2] = 'z';
    std::ofstream(file) << text;
    EXPECT_EQ(displayName(folder.path()), cameraId);

    // Nobody can create files in /proc, so it is a program folder that belongs to somebody else.
    const Folder installed;
    fs::create_directory_symlink("/proc/self", installed / "Filters");
    EXPECT_EQ(rename({"Mine", installed.path()}), 0);
    EXPECT_EQ(displayName(installed.path()), "Mine");
    EXPECT_EQ(rename({"Everybody's", folder.path()}), 0);
    EXPECT_EQ(displayName(folder.path()), "Everybody's");
    EXPECT_EQ(displayName(installed.path()), cameraId);

    const HostRegistration unresponsiveHost;
    EXPECT_EQ(rename({}), -4);
}

} // namespace
