// The built-in plug-in that chooses the camera of a source, and the mode in which it is opened. Every choice
// applies at once. A mode belongs to the device, so it changes in all scenes; another device takes the place
// of the old one in a single scene.
//
//     page.setScene(graphId);                               the scene with the source that follows
//     page.slotDeviceChanged(graph, path, deviceId, id);
//     page.slotUpdateUi();
#pragma once
#include "Doldraven/Interface/IPluginInterface.h"
#include "Doldraven/Interface/PluginIds.h"
#include "Doldraven/Manager/Editors/SceneEditor.h"
#include <QPointer>

class SourcePage;
struct CaptureMode;

class WidgetDeviceSetting : public IPluginInterface {
    Q_OBJECT
public:
    explicit WidgetDeviceSetting(QObject* parent = nullptr);

    void setScene(const QString& graphId) { m_scene = SceneEditor(graphId); }

    QString getPluginGuid() const override { return PluginId::SourceSettings; }
    QString getName() const override;
    QString getPluginVersion() const override { return "1.0.0.1"; }
    int getPluginType() const override { return Video; }
    QWidget* getMainUiWidget() override;

    void slotDeviceChanged(const PluginGraph& graph, const QString& devicePath, const QString& deviceId,
                           int sourceId) override;
    void initSettingControllerPath(const QString&, const QString&) override {}
    void slotDeviceDelete() override { slotDeviceChanged({}, {}, {}, -1); }
    QString getCurrentDeviceId() const override { return m_deviceId; }
    bool isFunctionEnabled() const override { return true; }
    void slotUpdateUi() override;
    void slotForceUpdateDeviceValue() override {}

    // Puts the audio of the chosen device in the place of that of the first one. Call this when the user has
    // finished choosing: whoever returns to the first device finds its audio as it was.
    void exchangeAudio();

private:
    bool isLocked() const;
    void chooseMode(const CaptureMode& wanted);
    void chooseDevice(const QString& deviceId);

    struct Exchange {
        SceneEditor scene;
        QString firstId, firstAudioId, chosenId;
    };

    SceneEditor m_scene;
    Exchange m_exchange;
    QString m_deviceId;
    QPointer<SourcePage> m_page;
};
