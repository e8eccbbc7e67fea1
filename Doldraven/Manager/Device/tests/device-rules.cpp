// The rules of the device manager that need no device: capability table, format choice, lists.
#include "Doldraven/Manager/Device/CapabilityTable.h"
#include "Doldraven/Manager/Device/CardRecording.h"
#include "Doldraven/Manager/Device/DeviceController.h"
#include "Doldraven/Manager/Device/DeviceRegistry.h"
#include "Doldraven/Manager/Device/VideoFormats.h"
#include "platform/paths/paths.h"
#include "platform/products/products.h"
#include "tests/ui/UiTest.h"
#include <QTemporaryDir>
#include <unistd.h>

using namespace QVXSDK;
using namespace QVXSDK::Device;

namespace {

const CapabilityTable& installedTable()
{
    static const CapabilityTable table = CapabilityTable::load(QString::fromStdString(vc::paths::program()));
    return table;
}

TEST(CapabilityTable, TheLongestGroupWinsAndInheritsNothing)
{
    const CapabilityTable table("; comment\n[vid_]\nSupportFillMode=true\n"
                                "[VID_3A9F&PID_00AB, vid_3a9f&pid_00ac]\r\n ProductName = Box \n"
                                "Ui_SupportFunction=3|10|7\nSupportDevice_Global=1\nLedIndex=FALSE\n"
                                "[Unknown]\nDirection=Left\n");
    const DeviceInfoPtr box = table.record("vid_3a9f&pid_00ab", {});
    EXPECT_EQ(box->strProductName, "Box");
    EXPECT_EQ(box->listSupportFunction, QList({10, 7, 3}));
    EXPECT_TRUE(box->bSupportRegion);
    EXPECT_FALSE(box->bLedIndex || box->flag("SupportFillMode"));
    EXPECT_EQ(table.record("vid_3a9f&pid_00ac", {})->strProductName, "Box");
    EXPECT_EQ(table.recordsWith("SupportDevice_Global", true).size(), 1);
    EXPECT_TRUE(table.recordsWith("LedIndex", true).isEmpty());

    const DeviceInfoPtr webcam = table.record("vid_1234&pid_0001", {});
    EXPECT_TRUE(webcam->flag("SupportFillMode"));
    EXPECT_EQ(webcam->strProductName, "Unknown");
    EXPECT_EQ(webcam->listSupportFunction, QList({0}));

    EXPECT_EQ(table.record("ven_1234", {})->strDirection, "Left");
    EXPECT_EQ(table.record("ven_1234", {})->strGroupName, "");
}

TEST(CapabilityTable, EachPortHasItsOwnRecord)
{
    DeviceRecord card{
        .nTransportType = TRANSPORT_TYPE_PCI, .nVid = 0x1c7f, .nPid = 0x54, .nSubsys = 0x57001c7f};
    for (const bool first : {false, true, false}) {
        card.strName = first ? "Capturo PAIRO - 1" : "Capturo PAIRO - 2";
        const DeviceInfoPtr port = installedTable().record(CapabilityTable::productKey(card), card.strName);
        EXPECT_EQ(port->bSupportHdrRecord, first);
        EXPECT_EQ(port->bSupportPcmMulti, first);
        EXPECT_EQ(port->bPcmMultiOnOtherPort, !first);
    }
    card.nSubsys = 0;
    EXPECT_EQ(CapabilityTable::productKey(card), "ven_1c7f&dev_0054_Capturo PAIRO - 2");
}

TEST(CapabilityTable, PromisesOnlyWhatTheSdkCanDoWithEachProduct)
{
    using enum vc::products::Capability;
    const std::pair<const char*, vc::products::Capability> needs[] = {
        {"LedIndex", supportsLED},
        {"LedPattern", supportsLEDPattern},
        {"SupportHotButton", supportsAPControl},
        {"SupportSetRtc", supportsRTCDateTime},
        {"SupportPcFree", supportsRecording},
        {"SupportDolby", supportsDolbyOutput},
        {"DeviceSetting_4K_144p", supports4K144},
        {"SupportHdrRecord", supportsDynamicRange},
        {"RTKDevice", usesVendorSDK},
        {"FixResolutionBySource", supportsDeviceState}};
    for (const vc::products::Product& product : vc::products::all()) {
        for (const quint32 id : product.ids) {
            if (id == 0) continue;
            const QString key =
                CapabilityTable::productKey({.nTransportType = QvxTransportType(product.transport),
                                             .nVid = product.vendor,
                                             .nPid = id,
                                             .nSubsys = product.pciSubsystem});
            const DeviceInfoPtr info = installedTable().record(key, {});
            EXPECT_TRUE(info->bSupportRegion) << "no group for " << qPrintable(key);
            for (const auto& [flag, capability] : needs)
                EXPECT_TRUE(!info->flag(flag) || product.can(capability)) << qPrintable(key) << ' ' << flag;
        }
    }
}

TEST(CapabilityTable, AnUnreadableTableGrantsNothing)
{
    const QTemporaryDir folder;
    ASSERT_TRUE(QFile::copy(QString::fromStdString(vc::paths::program() / "deviceInfoINI"),
                            folder.filePath("deviceInfoINI")));
    const CapabilityTable withoutKey = CapabilityTable::load(folder.path());
    EXPECT_TRUE(withoutKey.getDeviceSupportList().isEmpty());
    EXPECT_TRUE(withoutKey.record("vid_3a9f&pid_1806", {})->mapValue.isEmpty());
}

struct Offer {
    QvxVideoFormat format;
    QSize size;
    std::vector<QvxFrameRate> rates;
};

VideoFormats::Device deviceOffering(const std::vector<Offer>& offers)
{
    VideoFormats::Device device;
    for (const Offer& offer : offers) {
        QvxVideoDeviceCapability capability{offer.format, {offer.size.width(), offer.size.height()}};
        for (const QvxFrameRate& rate : offer.rates) capability.mFrameRates.pushBack({rate, rate});
        device.mCapabilities.pushBack(capability);
    }
    return device;
}

constexpr QSize hd(1280, 720), fullHd(1920, 1080), quadHd(2560, 1440), ultraHd(3840, 2160);
constexpr auto yuy2 = VIDEO_FORMAT_YUY2, nv12 = VIDEO_FORMAT_NV12, jpeg = QvxVideoFormat(10);

TEST(VideoFormats, RangesBecomeTheUsualRates)
{
    const std::pair<QvxVideoDeviceFrameRate, const char*> cases[] = {
        {{{30000, 1001}, {60, 1}}, "30000/1001 3000/100 5000/100 5994/100 60/1"},
        {{{5, 1}, {30, 1}},
         "5/1 700/100 1000/100 1500/100 2000/100 2397/100 2400/100 2500/100 2997/100 30/1"},
        {{{45, 1}, {60000, 1001}}, "5000/100 60000/1001"},
        {{{200, 1}, {1000, 1}}, "24000/100 36000/100"},
        {{{1, 1}, {2, 1}}, ""},
        {{{33, 1}, {33, 1}}, "33/1"},
    };
    for (const auto& [range, expected] : cases) {
        VideoFormats::Device device = deviceOffering({{yuy2, hd, {}}});
        auto& rates = device.mCapabilities.at(0).mFrameRates;
        rates.pushBack(range);
        VideoFormats::expandRanges(device);
        QStringList texts;
        for (const auto& [low, high] : rates)
            texts << QString("%1/%2").arg(high.mNumerator).arg(high.mDenominator);
        EXPECT_EQ(texts.join(' '), expected);
    }
}

TEST(VideoFormats, ChoosesAmongWhatIsOffered)
{
    using namespace VideoFormats;
    const auto device = deviceOffering({{jpeg, ultraHd, {{30, 1}, {15, 1}}},
                                        {jpeg, fullHd, {{30, 1}}},
                                        {yuy2, hd, {{59, 1}, {30, 1}}},
                                        {yuy2, fullHd, {{30, 1}, {60, 1}}},
                                        {yuy2, quadHd, {{30, 1}}},
                                        {nv12, fullHd, {{20, 1}}},
                                        {nv12, quadHd, {{20, 1}}},
                                        {nv12, ultraHd, {{20, 1}}}});
    EXPECT_EQ(firstFormat(device, 1920, true), nv12);
    EXPECT_EQ(firstFormat(device, 1920, false), yuy2);
    EXPECT_EQ(firstFormat(device, 3840, false), jpeg);
    EXPECT_EQ(firstFormat(device, 4000, true), 0);

    const auto pair = [](const Mode& mode) { return std::pair(mode.resolution, mode.fps); };
    EXPECT_EQ(pair(defaultMode(device, yuy2)), std::pair(fullHd, QSize(60, 1)));
    EXPECT_EQ(pair(defaultMode(device, jpeg)), std::pair(ultraHd, QSize(30, 1)));
    EXPECT_EQ(pair(defaultMode(device, 7)), std::pair(QSize(0, 0), QSize(1, 1)));

    EXPECT_EQ(rateOrHighest(device, yuy2, hd, {60000, 1001}), QSize(59, 1));
    EXPECT_EQ(rateOrHighest(device, yuy2, fullHd, {3000, 100}), QSize(30, 1));
    EXPECT_EQ(rateOrHighest(device, yuy2, fullHd, {144, 1}), QSize(60, 1));
    EXPECT_EQ(rateOrHighest(device, yuy2, ultraHd, {30, 1}), std::nullopt);
    EXPECT_EQ(nearestRate(device, yuy2, fullHd, {40, 1}), QSize(30, 1));

    const auto broadcast = deviceOffering(
        {{nv12, hd, {{30, 1}, {30000, 1001}, {2997, 100}}}, {nv12, hd, {{60, 1}, {60000, 1001}}}});
    EXPECT_EQ(rates(broadcast, nv12, hd), (QList<QSize>{{60, 1}, {60000, 1001}, {30, 1}, {2997, 100}}));

    EXPECT_EQ(resolutionOrLargest(device, yuy2, hd, {30, 1}), hd);
    EXPECT_EQ(resolutionOrLargest(device, yuy2, ultraHd, {30, 1}), quadHd);
    EXPECT_EQ(resolutionOrLargest(device, yuy2, hd, {120, 1}), std::nullopt);
    EXPECT_EQ(resolutionOrLargest(device, yuy2, ultraHd, {30, 1}, ultraHd), fullHd);
    EXPECT_EQ(resolutionOrLargest(device, yuy2, ultraHd, {30, 1}, hd), hd);
    EXPECT_EQ(resolutionOrLargest(device, nv12, hd, {20, 1}, quadHd), quadHd);
}

TEST(CardRecording, TheBitRateFollowsFormatAndQuality)
{
    EXPECT_EQ(CardRecording::bitrate(1920, 1080, 60, 2), 40);
    EXPECT_EQ(CardRecording::bitrate(720, 480, 59, 1), 4);
    EXPECT_EQ(CardRecording::bitrate(720, 480, 60, -1), 35);
    EXPECT_EQ(CardRecording::bitrate(640, 480, 0, 1), 60);
}

TEST(DeviceRegistry, AudioFindsItsOwnPortWhicheverArrivesFirst)
{
    DeviceRegistry devices(installedTable());
    const auto record = [](const QString& id, const QString& name, QvxDeviceType type) {
        return DeviceRecord{id, {}, name, "card", type, TRANSPORT_TYPE_PCI};
    };
    devices.add({record("audio", "Input (Capturo PAIRO - 2)", DEVICE_TYPE_AUDIO_SOURCE)}, false);
    for (const QString port : {"1", "2"}) {
        VideoDeviceInfo video{record(port, "Capturo PAIRO - " + port, DEVICE_TYPE_VIDEO_SOURCE)};
        std::tie(video.nVid, video.nPid, video.nSubsys) = std::tuple(0x1c7f, 0x54, 0x57001c7f);
        video.pInfo = installedTable().record(CapabilityTable::productKey(video), video.strName);
        devices.add({video, nullptr});
    }
    const AudioDeviceInfo audio = devices.audioSources().at(0);
    EXPECT_EQ(audio.strVideoDeviceId, "2");
    EXPECT_TRUE(audio.bPcmMultiOnOtherPort && !audio.bSupportPcmMulti);
    EXPECT_EQ(audio.pInfo->strProductName, "TK417D");
}

TEST(DeviceRegistry, ACaptureCardWithoutIdsIsKnownByTheNameOfItsAudio)
{
    DeviceRegistry devices(installedTable());
    const struct {
        const char* name;
        bool isCard, relinks;
    } cases[] = {{"Digital Audio (zirpa go)", true, false},
                 {"Capturo Vasto 2.1 Audio", true, true},
                 {"Unknown Headset", false, false}};
    for (const auto& [name, isCard, relinks] : cases) {
        devices.add({{name, {}, name, {}, DEVICE_TYPE_AUDIO_SOURCE}}, false);
        const AudioDeviceInfo audio = *devices.audioDevice(name);
        EXPECT_EQ(audio.bIsCaptureCard, isCard) << name;
        EXPECT_EQ(audio.bRelinksWithVideo, relinks) << name;
    }
}

TEST(DeviceRegistry, AUsbDeviceHasOneOutputButTheDefaultIsNeverHidden)
{
    DeviceRegistry devices(installedTable());
    const auto add = [&](const QString& id, const QString& container, QvxDeviceType type, bool atStart) {
        devices.add({{id, id, id, container, type}}, atStart);
    };
    const auto listed = [&] {
        QStringList ids;
        for (const AudioDeviceInfo& sink : devices.audioSinks()) ids << sink.strId;
        return ids.join(' ');
    };
    add("microphone", "A", DEVICE_TYPE_AUDIO_SOURCE, true);
    add("headset", "A", DEVICE_TYPE_AUDIO_SINK, true);
    add("front", "B", DEVICE_TYPE_AUDIO_SINK, false);
    add("rear", "B", DEVICE_TYPE_AUDIO_SINK, false);
    add("plain1", "", DEVICE_TYPE_AUDIO_SINK, false);
    add("plain2", "", DEVICE_TYPE_AUDIO_SINK, false);
    EXPECT_EQ(listed(), "front plain1 plain2");
    devices.setDefaults({.output = "headset"});
    EXPECT_EQ(listed(), "headset front plain1 plain2");
}

// As when a camera has just arrived: the call that announces it is the controller's last owner.
TEST(DeviceControllerDeathTest, AnUndeliveredCallDoesNotBlockTheExit)
{
    const auto exitWithPendingCall = [] {
        alarm(60);
        QMetaObject::invokeMethod(
            new QObject, [controller = DeviceController::open({}, nullptr)] {}, Qt::QueuedConnection);
        std::destroy_at(QCoreApplication::instance());
        _exit(0);
    };
    EXPECT_EXIT(exitWithPendingCall(), testing::ExitedWithCode(0), "");
}

} // namespace
