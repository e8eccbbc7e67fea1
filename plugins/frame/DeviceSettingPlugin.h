// The base class of the pages in "deviceSetting": settings of one of the maker's devices, stored for each
// device. To add a page, copy plugins/HotButtonDeviceSetting and name its models in DeviceSettingHost.cpp.
//
// The application reads the stored values by itself; a page that also has to ask the device uses device().
#pragma once
#include "Doldraven/Interface/IDeviceSetting.h"
#include "plugins/frame/EffectValues.h"
#include "ui/SettingsGroup.h"
#include <QPointer>

class EffectPanel;

struct DeviceSettingDescription {
    const char* id;
    const char* nameId;
    const char* descriptionId; // may be null
    int type;
    const char* group;      // in the settings
    const char* capability; // the key of the capability table that a device needs
    EffectTable table;
};

class VC_API DeviceSettingPlugin : public IDeviceSetting {
    Q_OBJECT
    Q_INTERFACES(IDeviceSetting)

public:
    QString getPluginGuid() const override { return m_description.id; }
    QString getName() const override;
    QString getPluginVersion() const override { return "1.0.0.1"; }
    int getPluginType() const override { return m_description.type; }
    QWidget* getMainUiWidget() override;
    void initSettingControllerPath(const QString& root, const QString& sub) override;
    void slotDeviceChanged(const DeviceWorker& device, std::shared_ptr<const DeviceInfoController> info,
                           const PluginGraph& graph, const QString& deviceId, int sourceId) override;
    bool isFunctionEnabled() const override;
    void slotUpdateUi() override { showValues(); }
    void slotForceUpdateDeviceValue() override {}

protected:
    explicit DeviceSettingPlugin(const DeviceSettingDescription& description);

    virtual void fillPanel(EffectPanel& panel) = 0;
    // A control was moved. By default the value is stored.
    virtual void onValueEdited(const char* key, const QVariant& value);
    // What the page shows. By default the stored values.
    virtual EffectValues shownValues() const { return storedValues(); }

    EffectValues storedValues() const;
    void store(const char* key, const QVariant& value) const; // does nothing without a device
    void showValues();

    EffectPanel* panel() const { return m_panel; }
    const DeviceWorker& device() const { return m_device; }
    const DeviceInfoController* info() const { return m_info.get(); }
    const QString& deviceId() const { return m_deviceId; }

private:
    const DeviceSettingDescription m_description;
    SettingsGroup m_settings;
    DeviceWorker m_device;
    std::shared_ptr<const DeviceInfoController> m_info;
    QString m_deviceId;
    QPointer<EffectPanel> m_panel; // belongs to the host's window
};
