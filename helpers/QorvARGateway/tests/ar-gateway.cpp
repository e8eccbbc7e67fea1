// Drives the stand-in of Mirthwell in this folder.
#include "helpers/QorvARGateway/QorvARGateway.h"
#include "platform/process/process.h"
#include "tests/harness/process.h"
#include <cstring>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

using testing::ElementsAre, testing::HasSubstr, testing::IsEmpty;

namespace {

// The first argument of SetLostDetectionAction, for the stand-in.
enum Action { SendDamaged = 1, Fail, FallSilent, Close, SendEvents, Hang };

// What callbacks received, in order.
class Events {
public:
    void add(const std::string& event)
    {
        const std::lock_guard lock(mutex_);
        events_.push_back(event);
        added_.notify_all();
    }
    std::vector<std::string> take(std::size_t count)
    {
        std::unique_lock lock(mutex_);
        added_.wait_for(lock, std::chrono::seconds(60), [&] { return events_.size() >= count; });
        return std::exchange(events_, {});
    }

private:
    std::mutex mutex_;
    std::condition_variable added_;
    std::vector<std::string> events_;
};

std::string bytes(const void* data, std::size_t size)
{
    return testing::PrintToString(std::vector<int>(static_cast<const std::uint8_t*>(data),
                                                   static_cast<const std::uint8_t*>(data) + size));
}

std::string text(auto... numbers)
{
    std::string all;
    return ((all += std::to_string(numbers) + ' '), ...);
}

Events& eventsOf(std::uint64_t user)
{
    return *reinterpret_cast<Events*>(user);
}

void onCompletion(const void* record, std::uint64_t user)
{
    const auto* const completion = static_cast<const CompletionRecord*>(record);
    eventsOf(user).add(text(int(completion->kind), int(completion->status)));
}

void onImage(const void* record, std::uint64_t user)
{
    const auto* const image = static_cast<const ImageCompletionRecord*>(record);
    eventsOf(user).add(text(int(image->kind), int(image->status), image->width, image->height) +
                       bytes(image->pixels, image->size));
}

void onFrame(const void* pixels, std::uint32_t size, std::uint64_t dimensions, std::uint32_t format,
             std::uint64_t user)
{
    eventsOf(user).add(text(dimensions >> 32, dimensions & 0xffffffff, format) + bytes(pixels, size));
}

void onPoints(const void*, std::uint32_t count, std::uint64_t user)
{
    eventsOf(user).add("points " + text(count));
}

void onTexture(std::uint32_t handle, std::uint64_t user)
{
    eventsOf(user).add("texture " + text(handle));
}

void onMouse(const std::int32_t* event, std::uint64_t user)
{
    eventsOf(user).add("mouse " + text(event[0], event[3]));
}

class ArGateway : public testing::Test {
protected:
    ArGateway() { setenv("MIRTHWELL_LOG", (folder / "log").c_str(), 1); }

    void SetUp() override
    {
        ASSERT_EQ(CreateGateway(&gateway), AR_OK);
        ASSERT_EQ(InitialAR(gateway, 0x500000003), AR_OK);
        EXPECT_THAT(log(), ElementsAre("start", "12 16 3 5 0 0 "));
    }
    void TearDown() override
    {
        if (gateway) {
            EXPECT_EQ(ReleaseGateway(gateway), AR_OK);
        }
    }

    // The lines since the last call.
    std::vector<std::string> log()
    {
        const std::string all = vc::harness::contents(folder / "log");
        std::istringstream added(all.substr(std::exchange(logged, all.size())));
        std::vector<std::string> lines;
        for (std::string line; std::getline(added, line);) lines.push_back(line);
        return lines;
    }

    template <class Function>
    GatewayCallback callback(Function* function)
    {
        return {reinterpret_cast<GatewayFunction*>(function), user()};
    }
    std::uint64_t user() { return reinterpret_cast<std::uint64_t>(&events); }

    vc::harness::Folder folder;
    std::size_t logged = 0;
    Events events;
    GatewayContext* gateway = nullptr;
};

TEST_F(ArGateway, SendsCommandsInTheirWireForm)
{
    const ArVector vector{{1, 2, 3}};
    const std::int64_t values = 0x0000000200000001;
    const struct {
        std::function<int(GatewayContext*)> call;
        const char* line;
    } cases[] = {
        {[](auto* g) { return MouseDragMove(g, -5, 6, 1); }, "3 17 -5 6 0 0 "},
        {[](auto* g) { return MouseZoom(g, 1, 1.239f); }, "5 16 0 0 0 -123 "},
        {[](auto* g) { return SetAvatarPoseSrc(g, 3, 0x01020304, 7); }, "15 16 0 0 0 0 030701020304"},
        {[](auto* g) { return SetEyeBlinkMode(g, 2, 50); }, "18 16 0 0 0 0 02000000c8"},
        {[](auto* g) { return AddIdleAnimation(g, "é"); }, "20 16 0 0 0 0 e9000000"},
        {[](auto* g) { return RemoveIdleAnimation(g, nullptr); },
         "21 16 0 0 0 0 43004c00450041004e00550050000000"},
        {[](auto* g) { return SetScreenShot(g, 1, 0x700000002, 0x11223344, 5); },
         "35 16 2 7 0 0 010500223344"},
        {[&](auto* g) { return SetEyeLook(g, 2, &vector); }, "44 16 0 0 0 0 02010000000200000003000000"},
        {[](auto* g) { return SetEyeLook(g, 1, nullptr); }, "44 16 0 0 0 0 01"},
        {[&](auto* g) { return SetEyeBrowsMode(g, 1, &values); }, "45 16 0 0 0 0 010100000002000000"},
        {[](auto* g) { return SetBackgroundImageRgb24(g, "\1\2\3", 3, 1, 1, 0, 0, 4, 5); },
         "47 16 0 0 0 0 0000000001000000010000000000000000000000040000000500000003000000010203"},
        {[](auto* g) { return SetBackgroundImageMP4(g, L"m", 3, 4, 5, 6); },
         "47 16 0 0 0 0 02000000000000000000000003000000040000000500000006000000020000006d00"},
        {[](auto* g) { return ConfigRecordBvhFile(g, 9, 0, 9, 8); }, "50 16 0 0 0 0 0500000008000000"},
        {[](auto* g) { return StartRecordBvhFile(g); }, "51 16 0 0 0 0 "},
        {[](auto* g) { return StopRecordBvhFileAndSave(g, L"a", L"bc", 1); },
         "52 16 0 0 0 0 02000000040000000161006200"
         "6300"},
        {[](auto* g) { return SetAvatarPoseCtrl(g, 0); }, "56 16 0 0 0 0 01000000"},
        {[](auto* g) { return EnableDetetion(g, 3, L"x"); }, "59 16 0 0 0 0 037800"},
        {[](auto* g) { return ResizeEmbededWindow(g, 640, 360, -1); }, "12 16 640 360 0 0 "},
        {[](auto* g) { return SetAvatarMotionRange(g, 7, 1); }, "32 16 0 0 0 0 0700000001"},
    };
    for (const auto& row : cases) {
        EXPECT_EQ(row.call(gateway), AR_OK) << row.line;
        EXPECT_THAT(log(), ElementsAre(row.line));
    }

    EXPECT_EQ(SetOutputVideoFormat(gateway, 3), AR_INVALID_ARGUMENT);
    EXPECT_EQ(SetAvatarExpression(gateway, 18, 0), AR_INVALID_ARGUMENT);
    EXPECT_EQ(EnableDetetion(gateway, 3, nullptr), AR_INVALID_ARGUMENT);
    EXPECT_EQ(StartRecordBvhFile(nullptr), AR_INVALID_ARGUMENT);
    GatewayContext* const before = gateway;
    EXPECT_EQ(CreateGateway(&gateway), AR_INVALID_ARGUMENT);
    EXPECT_EQ(gateway, before);
    EXPECT_THAT(log(), IsEmpty());
}

TEST_F(ArGateway, ReturnsWhatWasSetOrReported)
{
    int value = -1;
    EXPECT_EQ(SetAvatarMotionRange(gateway, 4, 55), AR_OK);
    EXPECT_EQ(GetAvatarMotionRange(gateway, 4, &value), AR_OK);
    EXPECT_EQ(value, 55);
    EXPECT_EQ(SetARModel(gateway, 2), AR_OK);
    EXPECT_EQ(FeedExternalLandmarks(gateway), AR_OK);
    EXPECT_EQ(GetAvatarExpression(gateway, 18, &value), AR_FAILED);
    EXPECT_EQ(value, 0);
    ArVector first{}, second{};
    EXPECT_EQ(GetCurrentCameraParam(gateway, &first, &second), AR_OK);
    EXPECT_THAT(first.fields, ElementsAre(1, 2, 3));
    EXPECT_THAT(second.fields, ElementsAre(4, 5, 6));

    // Its status record holds 100 more than each index.
    LoadBVHFileW(gateway, L"dance.bvh", onCompletion, user());
    EXPECT_THAT(events.take(1), ElementsAre("1 0 "));
    EXPECT_EQ(GetCurrARModel(gateway, &value), AR_OK);
    EXPECT_EQ(value, 119);
    EXPECT_EQ(FeedExternalLandmarks(gateway), AR_INVALID_STATE);
    EXPECT_EQ(GetEyeLook(gateway, &value, &first), AR_OK);
    EXPECT_THAT(first.fields, ElementsAre(131, 130, 132));
    ArVmc vmc{{-1}};
    EXPECT_EQ(GetVMCParam(gateway, &vmc), AR_OK);
    EXPECT_THAT(vmc.fields, ElementsAre(-1, 124, 125, 126, 127, 128));
    ArPerfectSync sync{};
    EXPECT_EQ(GetPerfectSyncBlendShapeStatus(gateway, &sync), AR_OK);
    EXPECT_EQ(text(sync.isOn, sync.status, sync.blocks[2][3], sync.last), "1 139 155 156 ");
}

TEST_F(ArGateway, LoadsAnAvatarWithItsPictureAndTables)
{
    const char* names[2] = {};
    EXPECT_EQ(SetAvatarSupportedExpressionValue(gateway, "smile", 1), AR_INVALID_STATE);
    EXPECT_EQ(GetAvatarSupportedExpressionCount(gateway), 0);

    SetVRMFileWithSnapshot(gateway, nullptr, onImage, user());
    SetVRMFileWithSnapshot(gateway, L"broken!", onImage, user());
    EXPECT_THAT(events.take(2), ElementsAre("0 -4 0 0 {}", "0 -1 0 0 {}"));
    SetVRMFileW(gateway, L"broken!", onCompletion, user()); // may be tried again
    EXPECT_THAT(events.take(1), ElementsAre("0 -1 "));
    SetVRMFileWithSnapshot(gateway, L"fox.vrm", onImage, user());
    EXPECT_THAT(events.take(1), ElementsAre("0 0 1 1 { 9, 9, 9, 9 }"));
    SetVRMFileW(gateway, L"fox.vrm", onCompletion, user());
    EXPECT_THAT(events.take(1), ElementsAre("0 -2 "));

    ASSERT_EQ(GetAvatarSupportedExpressionCount(gateway), 2);
    EXPECT_EQ(GetAvatarSupportedExpressionList(gateway, names), AR_OK);
    EXPECT_THAT(names, ElementsAre(testing::StrEq("smile"), testing::StrEq("frown")));
    EXPECT_EQ(GetAvatarSupportedExpressionList(gateway, names), AR_INVALID_ARGUMENT);
    int value = 0;
    EXPECT_EQ(GetAvatarSupportedExpressionValue(gateway, "frown", &value), AR_OK);
    EXPECT_EQ(value, 40);

    const ArAccessoryTable* table = nullptr;
    ASSERT_EQ(GetAvatarAccessoriesInfos(gateway, &table), AR_OK);
    ASSERT_EQ(text(table->groupCount, table->accessoryCount, table->accessoriesPerGroup[0]), "1 1 1 ");
    EXPECT_EQ(std::memcmp(table->accessories[0].data, "abc", 3), 0);
    EXPECT_EQ(table->accessories[0].info.number, 77);
    log();
    const ArAccessoryInfo info{{1}, 2};
    EXPECT_EQ(SetAvatarAccessoriesInfo(gateway, L"hat", &info), AR_OK);
    EXPECT_EQ(SetAvatarAccessoriesInfo(gateway, L"ha", &info), AR_OK);
    EXPECT_EQ(table->accessories[0].info.number, 2);
    const std::string sent = "0100000000000000000000000000000002000000";
    EXPECT_THAT(log(), ElementsAre("55 16 0 0 0 0 00000000" + sent, "55 16 0 0 0 0 ffffffff" + sent));
}

TEST_F(ArGateway, DeliversPicturesAndEvents)
{
    const GatewayCallback frames = callback(onFrame), points = callback(onPoints), mouse = callback(onMouse),
                          texture = callback(onTexture);
    EXPECT_EQ(SetDataArriveCallback(gateway, &frames), AR_OK);
    const std::uint8_t pixels[] = {1, 2, 3, 4, 5, 6, 7, 8};
    EXPECT_EQ(FeedVideoData(gateway, pixels, sizeof pixels, 0x200000001, 0, 0), AR_OK);
    EXPECT_THAT(events.take(1), ElementsAre("2 1 1 { 5, 6, 7, 8, 1, 2, 3, 4 }"));
    EXPECT_EQ(FeedVideoData(gateway, pixels, 33'177'601, 0, 0, 0), AR_TOO_LARGE);
    EXPECT_EQ(SetVideoSource(gateway, 1), AR_OK);
    EXPECT_EQ(FeedVideoData(gateway, pixels, sizeof pixels, 0, 0, 0), AR_INVALID_STATE);

    GenerateThumbnailW(gateway, L"a.vrm", 1, 2, 0, onImage, user());
    EXPECT_THAT(events.take(1), ElementsAre("2 0 1 2 { 2, 2, 2, 2, 1, 1, 1, 1 }"));
    GenerateThumbnailW(gateway, L"a.vrm", 1, 2, 1, onImage, user());
    GenerateThumbnailW(gateway, L"a.vrm", 1, 0, 1, onImage, user());
    EXPECT_THAT(events.take(2), testing::UnorderedElementsAre("2 -1 0 0 {}", "2 -4 0 0 {}"));
    SnapshotRGBA32(gateway, onImage, user());
    EXPECT_THAT(events.take(1), ElementsAre("3 0 1 2 { 2, 2, 2, 2, 1, 1, 1, 1 }"));

    EXPECT_EQ(SetMouseEventCallback(gateway, &mouse), AR_OK);
    EXPECT_EQ(SetLandmarkCallback(gateway, &points), AR_OK);
    EXPECT_EQ(SetBodyCallback(gateway, &points), AR_OK);
    EXPECT_EQ(SetHandsCallback(gateway, &points), AR_OK);
    EXPECT_EQ(SetD3D11TexArriveCallback(gateway, &texture), AR_OK);
    EXPECT_EQ(SetLostDetectionAction(gateway, SendEvents, 0), AR_OK);
    EXPECT_THAT(events.take(9),
                ElementsAre("mouse 1 9 ", "mouse 2 9 ", "mouse 2 9 ", "mouse 3 9 ", "mouse 1 9 ", "points 3 ",
                            "points 2 ", "points 1 ", "texture 1234 "));
}

TEST_F(ArGateway, IgnoresDamagedRecords)
{
    const GatewayCallback frames = callback(onFrame), points = callback(onPoints);
    SetDataArriveCallback(gateway, &frames);
    SetLandmarkCallback(gateway, &points);
    EXPECT_EQ(SetLostDetectionAction(gateway, SendDamaged, 0), AR_OK);
    // It carries the next command out after it has sent all of them.
    SnapshotRGBA32(gateway, onImage, user());
    EXPECT_THAT(events.take(1), ElementsAre("3 0 1 2 { 2, 2, 2, 2, 1, 1, 1, 1 }"));
    const ArAccessoryTable* table = nullptr;
    EXPECT_EQ(GetAvatarAccessoriesInfos(gateway, &table), AR_NO_TABLE);
}

TEST_F(ArGateway, ReportsFailures)
{
    EXPECT_EQ(SetLostDetectionAction(gateway, Fail, 0), AR_FAILED);
    EXPECT_EQ(SetCaptureFPS(gateway, 30), AR_OK);
    // It shows that it is alive once and then no more.
    EXPECT_EQ(SetLostDetectionAction(gateway, FallSilent, 0), AR_FAILED);
    EXPECT_EQ(InitialAREx(gateway, 0, "/nowhere/Mirthwell"), AR_FAILED);
    EXPECT_EQ(InitialAREx(gateway, 0, "/bin/true"), AR_FAILED); // ends without a word
    EXPECT_EQ(InitialAR(gateway, 0), AR_OK);
    EXPECT_EQ(SetCaptureFPS(gateway, 30), AR_OK);
}

TEST_F(ArGateway, EndsOnlyTheProgramThatItStarted)
{
    const std::string program = std::string(std::getenv("VC_TESTS")) + "/Mirthwell";
    const auto running = [&] { return vc::process::running(program).size(); };
    EXPECT_EQ(running(), 1);
    SnapshotRGBA32(gateway, onImage, user());
    events.take(1);
    EXPECT_EQ(SetLostDetectionAction(gateway, Close, 0), AR_OK);
    EXPECT_TRUE(vc::harness::eventually([&] { return running() == 0; }, 60)); // was asked to quit
    EXPECT_THAT(log().back(), "7 16 0 0 0 0 ");

    EXPECT_EQ(InitialAREmbedWithWindowParam(gateway, L"Mirthwell", 77, 640, 360, 0xabcdef, 0, 2, 1), AR_OK);
    EXPECT_EQ(SetCaptureFPS(gateway, 30), AR_OK);
    EXPECT_EQ(log().front(),
              "start -parentHWND 77 delayed -hide-uis true -force-device-index 2 -screen-width 640 "
              "-screen-height 360 -bg-color 00abcdef -disable-background-image 1 -force-d3d11");
    EXPECT_EQ(ReleaseGateway(nullptr), AR_INVALID_ARGUMENT);
    EXPECT_EQ(running(), 1);

    std::thread hanging([this] { EXPECT_EQ(SetLostDetectionAction(gateway, Hang, 0), AR_FAILED); });
    EXPECT_TRUE(vc::harness::eventually([&] { return !log().empty(); }, 60));
    EXPECT_EQ(InitialAREmbedW(gateway, L"Mirthwell", 0, 0, -1, 0), AR_OK);
    hanging.join();
    EXPECT_EQ(SetCaptureFPS(gateway, 30), AR_OK);
    EXPECT_EQ(log().front(), "start -hide-uis false -force-d3d11");
    EXPECT_EQ(ReleaseGateway(std::exchange(gateway, nullptr)), AR_OK);
    EXPECT_TRUE(vc::harness::eventually([&] { return running() == 0; }, 60));
}

} // namespace
