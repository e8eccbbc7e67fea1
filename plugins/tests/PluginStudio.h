// A fixture that loads the real plug-in libraries and drives them as the audio effect dialog does.
#pragma once
#include "Doldraven/Interface/IDllPluginInterface.h"
#include "Doldraven/Interface/PluginIds.h"
#include "Doldraven/Manager/Plugin/PluginHost.h"
#include "Doldraven/Manager/tests/Studio.h"
#include "platform/paths/paths.h"
#include <QAbstractButton>
#include <QComboBox>
#include <QSlider>

inline QString pluginFolder()
{
    return QString::fromStdString(vc::paths::program() / "dll");
}

// Keeps each event as "<event> <property> on|off <the property's value>".
struct RecordedAnalytics final : IDllPluginInterface {
    void sendDllPropertyValue(const QString& event, const QString& device, bool on, int value,
                              const QString& property, int propertyValue) override
    {
        sendDllPropertyStringValue(event, device, on, value, property, QString::number(propertyValue));
    }
    void sendDllPropertyStringValue(const QString& event, const QString&, bool on, int,
                                    const QString& property, const QString& propertyValue) override
    {
        events << event + ' ' + property + (on ? " on " : " off ") + propertyValue;
    }
    QStringList events;
};

// A button to click, or a slider or list with its new position.
struct PanelStep {
    const char* control;
    int position = 0;
};

class PluginStudio : public Studio {
protected:
    void SetUp() override
    {
        Studio::SetUp();
        host.load(pluginFolder(), &analytics);
        page.resize(424, 461);
    }

    // As for a source that was just added. The plug-in's panel replaces the one in `page`.
    IPluginInterface& bind(const QString& pluginId, const PluginGraph& graph, const QString& deviceId,
                           int sourceId, const QString& graphId = GraphId::DefaultAudio)
    {
        IPluginInterface* const plugin = host.find(pluginId);
        if (!plugin) throw std::runtime_error("No plug-in " + pluginId.toStdString());
        const auto [root, sub] = DeviceSettingController::pluginPath(settings->getCurrentProfile(), graphId);
        // The application stores this with every microphone, but some tests make up theirs.
        if (graphId == GraphId::DefaultAudio)
            stored(deviceId, "").set("SceneChildType", int(GRAPH_SOURCE_AUDIO_DEVICE));
        plugin->slotDeviceChanged(graph, {}, deviceId, sourceId);
        plugin->initSettingControllerPath(root, sub);
        plugin->setCurrentAudioConfig(0);
        describeDevice(*plugin);
        for (QWidget* other : page.findChildren<QWidget*>(Qt::FindDirectChildrenOnly)) other->hide();
        plugin->getMainUiWidget()->setParent(&page);
        plugin->getMainUiWidget()->setGeometry(page.rect());
        plugin->getMainUiWidget()->show();
        uitest::show(page);
        plugin->slotUpdateUi();
        plugin->slotForceUpdateDeviceValue();
        return *plugin;
    }

    // What the host adds about the source's device.
    virtual void describeDevice(IPluginInterface& plugin) {}

    IPluginInterface& bindMicrophone(const QString& pluginId)
    {
        uitest::require([&] { return defaultAudio(GRAPH_SOURCE_AUDIO_DEVICE).nSourceId >= 0; },
                        "the microphone");
        const GraphAudioSourceInfo microphone = defaultAudio(GRAPH_SOURCE_AUDIO_DEVICE);
        return bind(pluginId, scenes->getDefaultMicGraph()->sdkGraph(), microphone.strDeviceId,
                    microphone.nSourceId);
    }

    QSlider& slider(const QString& key) const { return uitest::find<QSlider>(page, key + "Slider"); }

    void operate(const PanelStep& step) const
    {
        QWidget& control = uitest::find(page, step.control);
        ASSERT_TRUE(control.isEnabled()) << step.control;
        if (auto* slider = qobject_cast<QSlider*>(&control))
            slider->setValue(step.position);
        else if (auto* list = qobject_cast<QComboBox*>(&control))
            list->setCurrentIndex(step.position);
        else
            uitest::click(control);
    }

    // Scrolls down by one notch with the mouse over the control.
    static void turnWheel(QWidget& control)
    {
        QWheelEvent wheel({5, 5}, control.mapToGlobal(QPointF(5, 5)), {}, {0, -120}, {}, {},
                          Qt::NoScrollPhase, false);
        QSpontaneKeyEvent::setSpontaneous(&wheel); // only such events reach parents
        qApp->notify(&control, &wheel);
    }

    static SettingsGroup stored(const QString& deviceId, const char* path)
    {
        return SettingsGroup("Global/DefaultAudioGraph/Audio").child(deviceId).group(path);
    }

    PluginHost host;
    RecordedAnalytics analytics;
    QWidget page;
};
