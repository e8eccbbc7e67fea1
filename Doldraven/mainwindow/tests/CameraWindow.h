// A fixture for the real window with a webcam that films noise, and for its effect dialogs. Declare the test
// with `WITH display sound camera`.
#pragma once
#include "Doldraven/Manager/DeviceManager.h"
#include "Doldraven/UiController/Effects/WidgetEffectFunctionItem.h"
#include "Doldraven/UiController/Sources/WidgetSourceItem.h"
#include "Doldraven/mainwindow/OnAir/tests/Journey.h"
#include "tests/harness/camera.h"
#include <QMenu>
#include <mutex>
#include <set>

class CameraWindow : public testing::Test {
protected:
    static constexpr QRgb filmed = 0x808080;

    // A program may have several such suites.
    static void SetUpTestSuite()
    {
        static std::once_flag unplugged;
        std::call_once(unplugged, [] { vc::harness::Cameras().unplug("2"); });
    }

    void SetUp() override { cameraId = plug("7", "vendor=1234,product=0001"); }
    void TearDown() override
    {
        while (!m_ports.empty()) unplug(std::string(*m_ports.begin()));
    }

    QString plug(const std::string& port, const std::string& description)
    {
        const QStringList before = listed();
        m_ports.insert(port);
        bus.plug("port=" + port + ",serial=S" + port + ",formats=YUY2:640x360@30," + description);
        uitest::require([&] { return listed().size() > before.size(); }, "the device");
        bus.film(port, 640, 360, {"-f", "lavfi", "-i", "color=gray:s=640x360:r=30,noise=c0s=3:c0f=t"});
        QStringList added = listed();
        added.removeIf([&](const QString& id) { return before.contains(id); });
        return added.first();
    }

    void unplug(const std::string& port)
    {
        const QStringList before = listed();
        bus.unplug(port);
        m_ports.erase(port);
        uitest::require([&] { return listed().size() < before.size(); }, "the device to go");
    }

    static QStringList listed()
    {
        QStringList ids;
        for (const VideoDeviceInfo& device : DeviceManager::singleton()->getAllVideoDeviceList())
            ids << device.strId;
        return ids;
    }

    // Adds the camera to the scene on air, in its own size in the middle, and selects it.
    GraphVideoSourceInfo add(const QString& id) const
    {
        EXPECT_TRUE(app.scene().addDeviceToGraph(id));
        scenes().setCurrentVideoDeviceId(id);
        const GraphVideoSourceInfo source = opened(id);
        EXPECT_TRUE(SceneEditor::current().place(id, {320, 180, 640, 360}));
        return source;
    }

    GraphVideoSourceInfo opened(const QString& id) const
    {
        const auto source = [&] { return app.scene().videoSources().value(id); };
        uitest::require([&] { return source().nSourceId >= 0 && !source().bOpening && !source().bBuildFail; },
                        "the camera");
        return source();
    }

    // The entry in the menu of the selected source; null if there is none.
    QAction* menuEntry(const char* name) const
    {
        WidgetSourceItem* row = nullptr;
        uitest::require(
            [&] {
                for (auto* item : app.window().findChildren<WidgetSourceItem*>())
                    if (item->isVisible() && item->deviceId() == scenes().getCurrentVideoDeviceId())
                        row = item;
                return row != nullptr;
            },
            "the row");
        uitest::click(*row, "btnSourceMenu");
        QMenu* const menu = row->findChildren<QMenu*>().last();
        menu->close();
        return menu->findChild<QAction*>(name);
    }

    // The dialogs for the effects of the selected source, with their entries in its menu.
    struct EffectDialog {
        const char *entry, *name;
    };
    static constexpr EffectDialog videoEffects{"actionEdit", "DialogVideoEffectEdit"};
    static constexpr EffectDialog backgroundRemoval{"actionRemoveBackground", "DialogAiBackgroundRemove"};

    QWidget& open(const EffectDialog& dialog) const
    {
        menuEntry(dialog.entry)->trigger();
        return journey::waitForDialog(dialog.name);
    }
    QWidget& open(const QString& effect = "Video Details") const
    {
        QWidget& dialog = open(videoEffects);
        uitest::click(journey::effectRow(dialog, effect));
        return dialog;
    }

    static CSceneManager& scenes() { return *CSceneManager::singleton(); }

    vc::harness::Cameras bus;
    RunningApp app{
        [] { GlobalSettingController::getInstance()->setRecordVideoBitrate(40000); }}; // keeps noise
    QString cameraId;

private:
    std::set<std::string> m_ports;
};
