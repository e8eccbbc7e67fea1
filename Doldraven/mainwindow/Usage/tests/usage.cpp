#include "Doldraven/Manager/GraphTypes.h"
#include "Doldraven/Util/Settings/DeviceSettingController.h"
#include "Doldraven/Util/Settings/GlobalSettingController.h"
#include "Doldraven/mainwindow/tests/RunningApp.h"
#include "platform/paths/paths.h"
#include "platform/sysinfo/hardware.h"
#include "tests/harness/web.h"
#include <QJsonDocument>
#include <QUuid>
#include <gmock/gmock.h>
#include <qvxsdk/QvxFormat.h>

using namespace testing;

namespace {

struct Camera {
    const char* path;
    int format;
    QSize rate;
};

void storeScene(std::initializer_list<Camera> cameras)
{
    const QString scene = QUuid::createUuid().toString();
    for (const Camera& camera : cameras) {
        DeviceSettingController source("Video", BUILT_IN_PROFILES[PROFILE_LANDSCAPE], scene, camera.path);
        source.setSceneChildType(GRAPH_SOURCE_VIDEO_DEVICE);
        source.setDeviceName(QString("Camera ") + camera.path[0]);
        source.setProductName("Unknown");
        source.setDevicePath(QString("usb#") + (camera.path + 2) + "#1#");
        source.setLastFormat(camera.format);
        source.setLastResolution({1920, 1080});
        source.setLastFps(camera.rate);
    }
}

// "name|device|descriptions|values" of each event that the service has received.
std::vector<std::string> eventsAt(const vc::harness::WebService& service)
{
    std::vector<std::string> events;
    for (const auto& request : service.requests("/collect")) {
        const QJsonValue event = QJsonDocument::fromJson(request.body.c_str())["events"][0];
        QStringList parts{event["name"].toString()};
        for (const char* key : {"Device_Name", "Event_Description", "Event_Value", "Event_Value_2_String"})
            if (const QVariant value = event["params"][key].toVariant(); value.isValid())
                parts << value.toString();
        events.push_back(parts.join('|').toStdString());
    }
    return events;
}

} // namespace

TEST(Usage, TheFirstRunDescribesTheComputerAndTheProfile)
{
    vc::harness::WebService service;
    service.on("/collect", {.status = 204});
    std::filesystem::create_directories(vc::paths::config());
    QFile endpoints(QString::fromStdString(vc::paths::config() / "endpoints.ini"));
    ASSERT_TRUE(endpoints.open(QIODevice::WriteOnly));
    endpoints.write("[Analytics]\nMeasurementId=G-1\nApiSecret=s\nAddress=");
    endpoints.write(service.url("/collect").c_str());
    endpoints.close();

    const RunningApp app([] {
        GlobalSettingController::getInstance()->setAgreeGa(true);
        storeScene({{"1 vid_3a9f&pid_4d21", QVXSDK::VIDEO_FORMAT_P010, {60000, 1001}},
                    {"2 vid_3a9f&pid_4d24", QVXSDK::VIDEO_FORMAT_NV12, {30, 0}},
                    {"3 never opened", -1, {-1, -1}}});
        const SettingsGroup scenes = SettingsGroup("Profile").child(BUILT_IN_PROFILES[PROFILE_LANDSCAPE]);
        const SettingsGroup first =
            scenes.child(scenes.children()[0]).group("Video").child("1 vid_3a9f&pid_4d21");
        first.set("ZoomSize", 150.0);
        first.group("HdrToneMapping").set("HdrToneMapping", 1000);
        SettingsGroup("DeviceSetting/Video/HotButton").child("any").set("ShortClickOnOff", false);
        SettingsGroup("DeviceSetting/Video/DeviceSetting_Mjpg4K144").child("any").set("OnOff", false);
    });
    ASSERT_TRUE(uitest::waitFor(
        [&] { return !eventsAt(service).empty() && eventsAt(service).back().starts_with("Mjpg4K144"); }));
    const std::vector<std::string> events = eventsAt(service);
    for (const char* expected :
         {"NoiseNotify|None|On|0", "ApCrash|None||0", "SceneCount|None|Horizontal|1",
          "VideoDevice|None|Camera 1|VIDEO_FORMAT_P010|1920x1080 59.94fps",
          "VideoDevice|None|Camera 2|VIDEO_FORMAT_NV12|1920x1080", "HdrToneMapping|Camera 1|None|1000",
          "ZoomSize|Camera 1|None|150", "MultiQuorvane||On|0", "HotBtnShortClick|TK208|Off|0",
          "HotBtnLongClick|TK208|On|0", "Mjpg4K144|None|Off|0"})
        EXPECT_THAT(events, Contains(expected));
    EXPECT_THAT(events, Not(Contains(AnyOf(HasSubstr("Camera 3"), HasSubstr("Clcik")))));

    const auto computer = vc::sysinfo::readHardware();
    for (const auto& request : service.requests("/collect")) {
        const QJsonValue properties = QJsonDocument::fromJson(request.body.c_str())["user_properties"];
        EXPECT_EQ(properties["Cpu_Vender"]["value"].toString().toStdString(), computer.processor);
        EXPECT_GT(properties["Memory_Capacity"]["value"].toInt(), 0);
    }
}
