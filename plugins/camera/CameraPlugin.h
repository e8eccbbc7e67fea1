// The base class of the pages that change the camera behind the current source, not the graph.
#pragma once
#include "plugins/frame/EffectPlugin.h"
#include <qvxsdk/Device/QvxDevice.h>

class VC_API CameraPlugin : public EffectPlugin {
    Q_OBJECT

public:
    int getPluginType() const override { return Video; }
    bool isDeferredOnSceneSwitch() const override { return true; }
    bool getOnOff() const override { return true; }
    void slotDeviceChanged(const PluginGraph& graph, const QString& devicePath, const QString& deviceId,
                           int sourceId) override;

protected:
    explicit CameraPlugin(const EffectDescription& description) : EffectPlugin(description, "Video") {}

    // The current source has changed. `device` is null if there is none or it is unplugged.
    virtual void connectTo(const QVXSDK::Device::QvxVideoSourceDevice* device) = 0;
    // Sends the values that differ from those of the camera, or all if `current` is null.
    virtual void send(const EffectValues& next, const EffectValues* current) = 0;

    // Nothing is stored for a camera that the page cannot reach.
    std::optional<SettingsGroup> valueGroup() const override;
    void onValueEdited(const char* key, const QVariant& value) override;
    // change() for a camera that has the current values().
    void changeFromCurrent(const EffectValues& next);

private:
    void apply(const EffectValues& next) final;

    std::optional<EffectValues> m_current; // only during a change
};
