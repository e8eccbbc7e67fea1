// The rules and labels of the video source page.
#include "Doldraven/UiController/Effects/Source/SourceChoices.h"
#include "Doldraven/Util/Settings/GlobalSettingController.h"
#include <gtest/gtest.h>
#include <qvxsdk/QvxFormat.h>

void PrintTo(const DeviceChoice& choice, std::ostream* out)
{
    *out << choice.deviceId.toStdString() << " \"" << choice.label.toStdString() << '"';
}

TEST(SourceChoices, ListsTheMakersDevicesFirstAndKeepsEqualNamesApart)
{
    const auto makers = std::make_shared<DeviceInfoController>(
        QString(), QVariantMap{{"SupportDevice_Global", true}, {"ApDeviceName", "Capturo"}}, QString());
    const auto device = [](const char* id, const char* name, DeviceInfoPtr info = {}) {
        VideoDeviceInfo device;
        device.strId = id;
        device.strName = name;
        device.pInfo = std::move(info);
        return device;
    };
    GlobalSettingController::getInstance()->setVirtualCamName("Stage");
    const QList<VideoDeviceInfo> attached{device("1", "Webcam"),
                                          device("2", "Camera"),
                                          device("3", "USB Video", makers),
                                          device("4", "Webcam"),
                                          device("5", "Stage"),
                                          device("6", "Stage left"),
                                          device("7", "VIREOCAST Virtual Camera")};

    const QList<DeviceChoice> free{{"3", "Capturo"}, {"6", "Stage left"}, {"1", "Webcam"}, {"4", "Webcam"}};
    EXPECT_EQ(SourceChoices::devices(attached, {"1", "2"}, {"1", "Webcam"}), free);
    EXPECT_EQ(SourceChoices::devices(attached, {"2", "away"}, {"away", "Unplugged"}),
              QList<DeviceChoice>({{"away", "Unplugged"}}) + free);
}

TEST(SourceChoices, NamesModesAsDevicesDo)
{
    const std::pair<QSize, const char*> rates[] = {
        {{24000, 1001}, "23.98 FPS"}, {{2397, 100}, "23.97 FPS"},     {{24, 1}, "24 FPS"},
        {{25, 1}, "25 FPS"},          {{30000, 1001}, "29.97 FPS"},   {{2997, 100}, "29.97 FPS"},
        {{30, 1}, "30 FPS"},          {{60000, 1001}, "59.94 FPS"},   {{60, 1}, "60 FPS"},
        {{15, 2}, "8 FPS"},           {{120000, 1001}, "119.88 FPS"}, {{240, 1}, "240 FPS"},
    };
    for (const auto& [rate, label] : rates) EXPECT_EQ(SourceChoices::rateLabel(rate), label);
    EXPECT_EQ(SourceChoices::resolutionLabel({1920, 1080}), "1920*1080");
    EXPECT_EQ(SourceChoices::formatLabel(QVXSDK::VIDEO_FORMAT_JPEG), "MJPG");
    EXPECT_EQ(SourceChoices::formatLabel(QVXSDK::VIDEO_FORMAT_BGRX), "RGB32");
}
