// A fixture for the video plug-ins: a scene with one webcam that films what the test chooses.
//
//     film({"-i", "face.png"});
//     bindCamera(keystoneId);                  as the video effect dialog does
//     operate({"OnOffSwitch"});
//     const Media media = recordScene();
#pragma once
#include "Doldraven/Manager/Device/DeviceController.h"
#include "plugins/tests/PluginStudio.h"
#include "tests/harness/camera.h"
#include "tests/harness/media.h"
#include <future>

class CameraStudio : public PluginStudio {
protected:
    static constexpr char Port[] = "7", SceneId[] = "{scene}";

    // Start it with `vc_test(… WITH camera display sound)`.
    void SetUp() override
    {
        cameras.plug("port=7,name=Film,serial=FILM," + description);
        ASSERT_NO_FATAL_FAILURE(PluginStudio::SetUp());
        uitest::require([&] { return !cameraId("Film").isEmpty(); }, "the camera");
        deviceId = cameraId("Film");
        start();
        scene = &loadScene(SceneId);
        scenes->setCurrentGraph(SceneId);
        ASSERT_TRUE(scene->addDeviceToGraph(deviceId));
        waitUntilOpen();
    }

    void waitUntilOpen() const
    {
        uitest::require([&] { return record().nSourceId >= 0 && !record().bOpening && !record().bBuildFail; },
                        "the camera to open");
    }

    void TearDown() override
    {
        PluginStudio::TearDown();
        cameras.unplug(Port);
    }

    // Any input that ffmpeg reads, with its options; see Cameras::film().
    void film(const std::vector<std::string>& input)
    {
        cameras.film(Port, unsigned(record().nWidth), unsigned(record().nHeight), input);
    }
    void film(const QImage& picture)
    {
        const QString path = folder.filePath("film.png");
        ASSERT_TRUE(picture.save(path));
        film({"-i", path.toStdString()});
    }

    // Empty until the camera is found.
    static QString cameraId(const QString& name)
    {
        for (const VideoDeviceInfo& device : DeviceManager::singleton()->getAllVideoDeviceList())
            if (device.strName.contains(name)) return device.strId;
        return {};
    }

    GraphVideoSourceInfo record() const { return scene->videoSources().value(deviceId); }

    IPluginInterface& bindCamera(const QString& pluginId)
    {
        return bind(pluginId, scene->sdkGraph(), deviceId, record().nSourceId, SceneId);
    }

    void describeDevice(IPluginInterface& plugin) override
    {
        plugin.slotDeviceInfoChanged(DeviceManager::singleton()->getDeviceInfoController(deviceId, true));
        DeviceController::StateInfo state;
        const auto device = DeviceManager::singleton()->getDeviceController(deviceId);
        if (device && device->getDeviceSourceStateInfo(state)) plugin.slotSourceInfoChange(deviceId, state);
        plugin.setSourceResolution(record().nWidth, record().nHeight);
    }

    // Removes the scene before its worker gets to the jobs of `change`. Returns which scenes are still stored
    // when they have run.
    QStringList scenesAfterRemovalDuring(const std::function<void()>& change)
    {
        std::promise<void> removal;
        scene->sdkGraph()->post([removed = removal.get_future().share()](auto&) { removed.wait(); });
        change();
        EXPECT_TRUE(scenes->removeGraph(SceneId, true));
        removal.set_value();
        SdkGraph::waitForAll();
        QCoreApplication::processEvents(); // their results
        QStringList stored;
        for (const SceneSettingInfo& left :
             DeviceSettingController::getProfileInfo(settings->getCurrentProfile()).listSceneInfo)
            stored << left.strSceneId;
        return stored;
    }

    // What the scene delivers once the changes so far have reached the graph. The camera fills the canvas.
    vc::harness::Media recordScene(int frames = 15)
    {
        SdkGraph::waitForAll();
        const QString path = folder.filePath(QString("scene%1.mp4").arg(++m_recordings));
        startRecording(path, false, 20000); // keeps fine noise
        const unsigned first = cameras.state(Port).captured;
        uitest::require([&] { return cameras.state(Port).captured >= first + unsigned(frames) + 15; },
                        "the frames");
        stopRecording();
        return vc::harness::Media(path.toStdString());
    }

    // The keys of tests/fakecam/description.cpp; set it in a fixture's constructor.
    std::string description = "formats=YUY2:640x360@30";
    vc::harness::Cameras cameras;
    QString deviceId;
    CGraphManager* scene = nullptr;

private:
    int m_recordings = 0;
};
