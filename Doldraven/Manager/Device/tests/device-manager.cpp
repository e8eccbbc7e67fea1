// The device manager with the real SDK and simulated devices. The manager starts once per process, so the
// tests run in the order of this file and the last one shuts it down.
#include "Doldraven/Manager/CSceneManager.h"
#include "Doldraven/Manager/Device/DeviceController.h"
#include "Doldraven/Manager/Device/DevicePolls.h"
#include "Doldraven/Manager/Device/tests/PlugStorm.h"
#include "Doldraven/Util/Settings/GlobalSettingController.h"
#include "Doldraven/Util/Tool.h"
#include "tests/harness/sound.h"
#include "ui/SettingsGroup.h"
#include <qvxsdk/Device/Controller/QvxQVXDeviceController.h>

using namespace QVXSDK;
using namespace QVXSDK::Device;
using namespace std::chrono_literals;
using uitest::require;

namespace {

class Devices : public testing::Test {
protected:
    void SetUp() override
    {
        CSceneManager::singleton();
        manager = DeviceManager::singleton();
        QObject::connect(manager, &DeviceManager::deviceChange_AfterDeviceControllerInit, &context,
                         [this](bool insert, QvxDeviceType type, const QString& id) {
                             if (type == DEVICE_TYPE_VIDEO_SOURCE) events << (insert ? "+" : "-") + id;
                         });
        manager->init();
        require([this] { return manager->isInitFinished(); }, "the enumeration");
    }

    void TearDown() override
    {
        for (const std::string& port : ports) cameras.unplug(port);
        require([this] { return isShutDown || storm::listedDevices().size() == 1; }, "the removals");
    }

    void plug(const std::string& port, const std::string& description)
    {
        cameras.plug("port=" + port + ",serial=P" + port + ',' + description);
        ports.insert(port);
    }

    void unplug(const std::string& port)
    {
        cameras.unplug(port);
        ports.erase(port);
    }

    // Returns the id once the device on this port is announced.
    QString announced(const char* port)
    {
        QString id;
        require(
            [&] { return events.contains('+' + (id = storm::listedDevices().value(QString('P') + port))); },
            "the device");
        return id;
    }

    template <class Value>
    Value ask(const QString& id, QvxResult (DeviceController::VendorController::*get)(Value&))
    {
        Value value{};
        EXPECT_EQ((manager->getDeviceController(id)->vendorController()->*get)(value), SUCCESS);
        return value;
    }

    // Runs a job on the device's queue, as the GUI thread would.
    template <class Job>
    auto run(const QString& id, Job job)
    {
        std::optional<decltype(job(std::declval<DeviceController&>()))> result;
        manager->getDeviceController(id)->post(job, &context, [&](const auto& value) { result = value; });
        require([&] { return result.has_value(); }, "the job");
        return *result;
    }

    QString firmwareOf(const QString& id)
    {
        std::optional<QString> total;
        manager->catchDeviceTotalVersion(id, &context, [&](const QString& text) { total = text; });
        require([&] { return total.has_value(); }, "the version");
        return *total;
    }

    using Vendor = DeviceController::VendorController;
    DeviceManager* manager = nullptr;
    vc::harness::Cameras cameras;
    std::set<std::string> ports;
    QStringList events;
    bool isShutDown = false;
    QObject context;
};

TEST_F(Devices, AnOrdinaryWebcamIsAFullCitizen)
{
    plug("3", "vendor=1234,product=abcd,name=Desk Cam");
    const QString id = announced("3");
    const DeviceInfoPtr info = manager->getDeviceInfoController(id + "_FillMode1", true);
    ASSERT_TRUE(info);
    EXPECT_TRUE(info->flag("SupportFillMode") && manager->hasRemoteControlDevice());
    EXPECT_EQ(info->strApDeviceName + info->strDeviceTabName, "");
    EXPECT_EQ(manager->getProductName(id), "Desk Cam");
    EXPECT_FALSE(Tool::getInstance()->checkAv1EncoderSupported(false, "AV1"));
    EXPECT_FALSE(firmwareOf(id).isEmpty()); // its USB release

    QSize size, fps;
    manager->getMaxOrDefaultResolutionFps(id, VIDEO_FORMAT_NV12, size, fps);
    EXPECT_EQ(std::pair(size, fps), std::pair(QSize(1920, 1080), QSize(60, 1)));
    EXPECT_EQ(manager->checkSupportCurrentFpsOrGetNearFPS(id, VIDEO_FORMAT_NV12, size, {25, 1}, fps), -4);
    EXPECT_EQ(fps, QSize(30, 1));

    // Whoever still holds the controller of an unplugged device may use it.
    const DeviceControllerPtr controller = manager->getDeviceController(id);
    unplug("3");
    require([&] { return events.last() == '-' + id; }, "the removal");
    EXPECT_FALSE(manager->getDeviceController(id) || manager->getDeviceInfoController(id, true));
    EXPECT_FALSE(controller->setLed(2));
    EXPECT_EQ(manager->getMaxFpsByResolutionIfNotSupportCurrentFps(id, VIDEO_FORMAT_NV12, size, {30, 1}, fps),
              -4);
}

TEST_F(Devices, APhoneCountsAsOneButOurOwnOutputDoesNot)
{
    cameras.unplug("2");
    // A device keeps only the beginning of a long name.
    GlobalSettingController::getInstance()->setVirtualCamName("Stage with all the lights and actors");
    plug("3", "driver=v4l2 loopback,name=Stage with all the lights and a");
    plug("4", "driver=v4l2 loopback,name=Phone");
    require([&] { return !manager->getAllVideoDeviceList().isEmpty() && events.size() > 1; }, "the phone");
    const QList<VideoDeviceInfo> devices = manager->getAllVideoDeviceList();
    ASSERT_EQ(devices.size(), 1);
    EXPECT_EQ(devices[0].strName, "Phone");
    EXPECT_TRUE(manager->hasRemoteControlDevice());
    unplug("4");
    require([&] { return manager->getAllVideoDeviceList().isEmpty(); }, "the removal");
    EXPECT_FALSE(manager->hasRemoteControlDevice());
    cameras.plug("");
}

TEST_F(Devices, RecordersAreTakenOverAndReportTheirButtonAndCard)
{
    const QSignalSpy presence(manager, &DeviceManager::isThereDevice);
    QStringList reports;
    const CHotBtnPoolThread* buttons = manager->hotButtons();
    QObject::connect(buttons, &CHotBtnPoolThread::hotBtnShortClick, &context,
                     [&](const QString&, int type) { reports << QString("short%1").arg(type); });
    QObject::connect(buttons, &CHotBtnPoolThread::hotBtnLongClick, &context, [&] { reports << "long"; });
    QObject::connect(buttons, &CHotBtnPoolThread::sdCardDetected, &context,
                     [&](bool present) { reports << (present ? "card" : "no-card"); });
    const auto expectReport = [&](const char* command) {
        const qsizetype count = reports.size();
        cameras.command(command);
        require([&] { return reports.size() > count; }, command);
    };

    // The second one is parked while the first one's time runs out.
    plug("3", "model=11");
    QTest::qWait(600);
    plug("4", "model=11");
    const QString first = announced("3"), second = announced("4");
    EXPECT_TRUE(ask(second, &Vendor::getAPControl));
    EXPECT_EQ(ask(second, &Vendor::getLEDPattern), 1);
    EXPECT_TRUE(Tool::getInstance()->checkAv1EncoderSupported(false, "AV1"));
    EXPECT_EQ(firmwareOf(first), "1.2.3.4(5.6.7.8/1.9.10/b.c.d.e.f.10)");

    SettingsGroup("DeviceSetting/Video/HotButton").child(second).set("ShortClickType", 1);
    expectReport("press 3 short");
    expectReport("press 4 short");
    expectReport("press 3 long");
    SettingsGroup("DeviceSetting/Video/HotButton").child(second).set("LongClickOnOff", false);
    cameras.command("press 4 long");
    expectReport("card 4 ready 200");

    const auto record = [](bool start) {
        return [=](DeviceController& d) { return d.startRecord(start, 11); };
    };
    EXPECT_FALSE(run(second, record(true)));
    cameras.command("card 4 ready 1000");
    EXPECT_TRUE(run(second, record(true)));
    EXPECT_TRUE(ask(second, &Vendor::getDeviceState).recording);
    EXPECT_EQ(run(second, [](auto& d) { return d.getTk208SdRecordRemainTime(1920, 1080, 60, 1000); }), 400);

    // A device that took its button back loses it again.
    ASSERT_EQ(manager->getDeviceController(first)->vendorController()->setAPControl(false), SUCCESS);
    require([&] { return ask(first, &Vendor::getAPControl); }, "application control");

    unplug("4");
    require([&] { return reports.last() == "no-card"; }, "the card to go");
    EXPECT_EQ(reports.join(' '), "short0 short1 long card no-card");
    unplug("3");
    require([&] { return !manager->hasDeviceOfModel("TK208"); }, "the recorders to go");
    EXPECT_EQ(QList<QVariantList>(presence), QList<QVariantList>({{"TK208", true}, {"TK208", false}}));
}

TEST_F(Devices, TheInputIsPolledAndTheDolbyOutputFollowsIt)
{
    const QSignalSpy dolby(manager, &DeviceManager::dolbySourceChange);
    const QSignalSpy changed(manager, &DeviceManager::sourceStateChange);
    plug("3", "model=18");
    const QString id = announced("3");
    require([&] { return dolby.size() == 1; }, "the first report");
    EXPECT_EQ(dolby[0][2], false);
    EXPECT_TRUE(changed.isEmpty());

    cameras.command("signal 3 1280x720p50 hdr dolby");
    require([&] { return dolby.size() == 2; }, "the change to Dolby");
    EXPECT_TRUE(ask(id, &Vendor::getDolbyOutput));
    DeviceController::StateInfo state;
    ASSERT_TRUE(manager->getDeviceController(id)->getDeviceSourceStateInfo(state));
    EXPECT_EQ(std::tuple(state.width, state.frameRate, state.dynamicRange), std::tuple(1280, 5000, 2));
    EXPECT_FALSE(changed.isEmpty());

    // The card cannot deliver more than its input brings.
    QSize size;
    EXPECT_EQ(manager->getMaxResolutionByFpsInList(id, VIDEO_FORMAT_YUY2, {}, size, {60, 1}), SUCCESS);
    EXPECT_EQ(size, QSize(1280, 720));

    const auto isItsDolbyInput = [&](const AudioDeviceInfo& audio) {
        return audio.strVideoDeviceId == id && audio.bSupportDolby && audio.bDolbyEnabled;
    };
    require([&] { return std::ranges::any_of(manager->getAudioDeviceList(), isItsDolbyInput); }, "its audio");
}

TEST_F(Devices, ACardInTheWrongModeWaitsForTheScenesWithoutHoldingUpOthers)
{
    plug("3", "model=17,away=300");
    const QSignalSpy missing(manager, &DeviceManager::expectedDeviceMissing);
    QMap<QString, QString> expected;
    require([&] { return !(expected = manager->takeExpectedDevices()).isEmpty(); }, "the postponement");
    plug("4", "name=Other");
    announced("4");
    EXPECT_FALSE(manager->hasDeviceOfModel("TK364G2"));

    // One more stays on the bus in spite of its switch, and of the last only a second audio function returns.
    plug("5", "model=17,away=0");
    plug("6", "model=17,away=100000,endpoint=0");
    vc::harness::Sound sound(vc::harness::Sound::around);
    sound.plugMicrophone("line-in", "Line in", cameras.microphone("6"));
    const auto isHeld = [&] {
        for (const AudioDeviceInfo& audio : manager->getAudioDeviceList())
            if (audio.strName == "Line in") return manager->isWaitingForRelink(audio.strContainerId);
        return false;
    };
    require(isHeld, "their postponement");
    EXPECT_EQ(manager->takeExpectedDevices().size(), 2);

    manager->setScenesLoaded();
    const QString id = announced("3");
    EXPECT_TRUE(ask(id, &Vendor::get4K144));
    EXPECT_EQ(events.count('+' + id), 1);
    EXPECT_FALSE(manager->isWaitingForRelink(manager->findVideoDevice(id)->strContainerId));
    EXPECT_FALSE(manager->isDeviceExpectedBack(id));

    EXPECT_TRUE(isHeld());
    announced("5");
    EXPECT_TRUE(uitest::waitFor([&] { return !isHeld(); }));
    EXPECT_FALSE(storm::listedDevices().contains("P6"));
    EXPECT_TRUE(uitest::waitFor([&] { return missing.size() == 1; }));
    sound.unplug("line-in");
}

TEST_F(Devices, ARelinkedCardWaitsForItsAudioButNotForEver)
{
    plug("3", "model=18");
    const QString id = announced("3"), container = manager->findVideoDevice(id)->strContainerId;
    manager->setAudioRelinkDevice("its audio", container);
    for (const bool audioReturns : {true, false}) {
        manager->relinkVideoAfterAudio(id);
        unplug("3");
        require(
            [&] {
                return events.last() == '-' + id &&
                       std::ranges::count(manager->getAudioDeviceList(), container,
                                          &AudioDeviceInfo::strContainerId) == 0;
            },
            "the removal");

        // An arrival ends with this signal, in the same pass of the event loop as an immediate announcement.
        const QObject round;
        bool held = false;
        QObject::connect(manager, &DeviceManager::signalDeviceChanged, &round, [&] {
            if (!manager->findVideoDevice(id) || events.last() != '-' + id) return;
            held = true;
            if (!audioReturns) return;
            manager->receiveForeceRebuildRelinkDevice(manager->relinkVideoDeviceOf(container));
            EXPECT_EQ(events.last(), '+' + id);
        });
        plug("3", "model=18,endpoint=0");
        require([&] { return events.last() == '+' + id; }, "the announcement");
        EXPECT_TRUE(held);
        EXPECT_EQ(manager->relinkVideoDeviceOf(container), "");
    }
    manager->setAudioRelinkDevice("its audio", {});
}

TEST_F(Devices, OnlyTheCardThatNeedsItIsOpenedAgainAfterWakeUp)
{
    plug("3", "product=7a1a");
    plug("4", "model=18");
    const QString sleeper = announced("3"), other = announced("4");
    const auto answers = [](DeviceController& d) {
        DeviceController::StateInfo state;
        return d.getSourceStateInfo(state);
    };
    for (const QString& id : {sleeper, other}) manager->getDeviceController(id)->vendorController()->close();
    EXPECT_FALSE(run(sleeper, answers));
    manager->reopenAfterWakeUp();
    EXPECT_TRUE(run(sleeper, answers));
    EXPECT_FALSE(run(other, answers));
}

TEST_F(Devices, TheListsAreRightAfterAStormOfPlugs)
{
    // These two stay, so that both polls run throughout; another thread reads as the graphs' workers do.
    plug("3", "model=11");
    plug("4", "model=16");
    announced("3");
    announced("4");
    const std::jthread reader([this](std::stop_token stop) {
        for (; !stop.stop_requested(); std::this_thread::sleep_for(20ms)) {
            manager->getAudioDeviceList();
            for (const VideoDeviceInfo& device : manager->getAllVideoDeviceList())
                if (const DeviceControllerPtr controller = manager->getDeviceController(device.strId))
                    if (DeviceController::StateInfo state; controller->getDeviceSourceStateInfo(state))
                        controller->post([](DeviceController& d) { d.isUnderAppControl(); });
        }
    });
    storm::run();

    // Every device was announced as arriving and leaving in turn.
    QSet<QString> present;
    for (const QString& event : std::as_const(events)) {
        EXPECT_NE(present.contains(event.mid(1)), event[0] == '+');
        event[0] == '+' ? void(present.insert(event.mid(1))) : void(present.remove(event.mid(1)));
    }
}

TEST_F(Devices, ShutdownHandsTheButtonBack)
{
    plug("3", "model=11");
    DeviceManager::VideoDevice device;
    ASSERT_EQ(manager->getVideoSourceDeviceExpandedFps(announced("3"), device), SUCCESS);
    manager->shutdown();

    Vendor own(device);
    bool controlled = true;
    ASSERT_FALSE(own.open() || own.getAPControl(controlled));
    EXPECT_FALSE(controlled);
    isShutDown = true;
}

} // namespace
