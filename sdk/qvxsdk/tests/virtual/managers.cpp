// The device records, and the events that a client raises through the real bridge.
#include "devices.h"
#include "helpers/VistrelleCommunitySDK/VistrelleCommunitySDK.h"
#include "test-tools.h"
#include <unistd.h>

using namespace tests;
using testing::ElementsAre;

namespace {

template <class T>
std::vector<T> items(const QvxList<T>& list)
{
    return {list.begin(), list.end()};
}

struct Client {
    Client()
    {
        void* found = nullptr;
        queryVistrelleCommunityInterface(instance.get(), &IID_IVistrelleCommunitySourceControl, &found);
        control = static_cast<IVistrelleCommunitySourceControl*>(found);
        EXPECT_EQ(control->initSourceSharedId("camera"), 0);
    }
    void run(VistrelleVideoInfo info) const
    {
        control->setSourceVideoInfo(info);
        control->setOccupiedId(getpid());
        control->setSourceSelfState(VISTRELLE_COMMUNITY_STATE_RUNNING);
    }

    const std::shared_ptr<void> instance{createVistrelleCommunityInstance(),
                                         disposeVistrelleCommunityInstance};
    IVistrelleCommunitySourceControl* control;
};

// Each event as a line of text.
class Events {
public:
    ~Events() { Cameras::deregisterDeviceEventCallback(mId); }

    std::vector<std::string> take(size_t count)
    {
        waitFor([&] {
            const std::lock_guard lock(mLock);
            return mLines.size() >= count;
        });
        const std::lock_guard lock(mLock);
        return std::exchange(mLines, {});
    }

private:
    static void receive(const char*, QvxVirtualDeviceEvent event, const QvxVirtualDeviceEventMessage* message,
                        void* user)
    {
        std::string line = std::array{"connect", "running", "stopped", "format", "settings"}.at(event);
        int id = 0;
        QvxString name;
        QvxVideoFormat format;
        QvxResolution size;
        QvxFrameRate rate;
        if (message && !message->parseClientConnect(message, id, name) && id == getpid())
            line += std::string(" ") + name.getString();
        if (message && !message->parseVideoFormatChange(message, format, size, rate))
            for (const int value : {int(format), size.mWidth, size.mHeight, int(rate.mNumerator)})
                line += " " + std::to_string(value);
        auto* const self = static_cast<Events*>(user);
        const std::lock_guard lock(self->mLock);
        self->mLines.push_back(line);
    }

    std::mutex mLock;
    std::vector<std::string> mLines;
    const int mId = Cameras::registerDeviceEventCallback(receive, this);
};

const std::string connected = "connect test_sdk-virtual-devices";

} // namespace

TEST_F(VirtualDevices, PropertiesKeepTheirOrderAndHoldNoDuplicates)
{
    QvxVirtualVideoDeviceProperty shared = video;
    shared.addSupportedProperty(VIDEO_FORMAT_YUY2, {3840, 2160}, {30, 1});
    shared.addSupportedProperty(VIDEO_FORMAT_YUY2, {1280, 720}, {60, 2});
    shared.addSupportedProperty(VIDEO_FORMAT_YUY2, {1280, 720}, {30, 1});
    shared.addSupportedProperty(video);
    EXPECT_THAT(items(video.getSupportedFormat()), ElementsAre(VIDEO_FORMAT_YUY2, VIDEO_FORMAT_BGRA));
    EXPECT_THAT(items(video.getSupportedResolution(VIDEO_FORMAT_YUY2)),
                ElementsAre(QvxResolution(1280, 720), QvxResolution(3840, 2160)));
    EXPECT_THAT(items(video.getSupportedFrameRate(VIDEO_FORMAT_YUY2, {1280, 720})),
                ElementsAre(QvxFrameRate(30, 1), QvxFrameRate(60, 2)));
    EXPECT_EQ(video.getSupportedFrameRate(VIDEO_FORMAT_BGRA, {1280, 720}).size(), 0u);
}

TEST_F(VirtualDevices, RefuseWhatTheirStateDoesNotAllow)
{
    EXPECT_EQ(Cameras::startService(nullptr), WRONG_STATE);
    EXPECT_EQ(Cameras::createDevice("camera", "", video), OPERATION_FAILED);
    EXPECT_EQ(Microphones::createDevice("microphone", L"Other", audio), INVALID_DEVICE_KEY);
    QvxVirtualAudioDevice microphone;
    ASSERT_EQ(Microphones::getDevice("microphone", microphone), SUCCESS);
    EXPECT_STREQ(microphone.mName.getString(), L"Mikrofön");
    EXPECT_THAT(items(microphone.mProperty.getSupportedChannels(AUDIO_FORMAT_S16LE, 48000)), ElementsAre(2));

    QvxVirtualVideoDeviceProperty noRate;
    noRate.addSupportedProperty(VIDEO_FORMAT_YUY2, {640, 360}, {0, 1});
    EXPECT_EQ(Cameras::createDevice("other", "", noRate), INVALID_PARAMETER);
    EXPECT_EQ(Cameras::destroyDevice("other"), DEVICE_NOT_FOUND);

    ASSERT_EQ(Cameras::stopService(), SUCCESS);
    EXPECT_EQ(Cameras::createDevice("camera", "", {}), INVALID_PARAMETER);
    EXPECT_EQ(Cameras::createDevice("camera", "", video), WRONG_STATE);
    ASSERT_EQ(Cameras::startService(nullptr), SUCCESS);
    EXPECT_EQ(Cameras::createDevice("camera", "", video), SUCCESS);
}

TEST_F(VirtualDevices, ReportAClientsLifeInOrder)
{
    Events events;
    std::optional<Client> client(std::in_place);
    client->run({1920, 1080, 166666, 0});
    EXPECT_THAT(events.take(3), ElementsAre(connected, "format 15 1920 1080 6000", "running"));
    client->control->setSourceVideoInfo({640, 360, 333333, 1});
    client->control->setSinkState(VISTRELLE_COMMUNITY_STATE_FORMAT_CHANGED);
    EXPECT_THAT(events.take(1), ElementsAre("format 1 640 360 3000"));
    client->control->showOpenSettingPage();
    EXPECT_THAT(events.take(1), ElementsAre("settings"));
    client.reset();
    EXPECT_THAT(events.take(1), ElementsAre("stopped"));
}

TEST_F(VirtualDevices, IgnoreAnImpossibleFormat)
{
    Events events;
    for (const VistrelleVideoInfo info :
         {VistrelleVideoInfo{640, 360, 0, 0}, {-1, 360, 1, 0}, {1, INT_MAX, 1, 0}}) {
        std::optional<Client> client(std::in_place);
        client->run(info);
        EXPECT_THAT(events.take(2), ElementsAre(connected, "running"));
        client.reset();
        EXPECT_THAT(events.take(1), ElementsAre("stopped"));
    }
    QvxVideoFormat format;
    QvxResolution size;
    QvxFrameRate rate;
    ASSERT_EQ(Cameras::getCurrentFormat("camera", format, size, rate), SUCCESS);
    EXPECT_EQ(std::tuple(format, size, rate),
              std::tuple(VIDEO_FORMAT_YUY2, QvxResolution(1280, 720), QvxFrameRate(3000, 100)));
}

TEST_F(VirtualDevices, ACallbackMayDestroyItsDevice)
{
    const int id = Cameras::registerDeviceEventCallback(
        [](const char* device, auto, auto, void*) { std::ignore = Cameras::destroyDevice(device); }, nullptr);
    const Client client;
    client.run({640, 360, 333333, 0});
    QvxVirtualVideoDevice device;
    EXPECT_TRUE(waitFor([&] { return Cameras::getDevice("camera", device) == DEVICE_NOT_FOUND; }));
    Cameras::deregisterDeviceEventCallback(id);
}
