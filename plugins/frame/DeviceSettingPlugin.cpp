#include "plugins/frame/DeviceSettingPlugin.h"
#include "Doldraven/Manager/Device/DeviceInfoController.h"
#include "plugins/frame/EffectPanel.h"
#include "ui/AutoLogger.h"
#include "ui/Texts.h"

DeviceSettingPlugin::DeviceSettingPlugin(const DeviceSettingDescription& description)
    : m_description(description)
{
}

QString DeviceSettingPlugin::getName() const
{
    return uiText(m_description.nameId);
}

QWidget* DeviceSettingPlugin::getMainUiWidget()
{
    if (m_panel) return m_panel;
    const AutoLogger trace("DeviceSettingPlugin::getMainUiWidget");
    m_panel = new EffectPanel(m_description.nameId, m_description.descriptionId);
    m_panel->hideRestoreButton();
    connect(m_panel, &EffectPanel::valueEdited, this, &DeviceSettingPlugin::onValueEdited);
    fillPanel(*m_panel);
    showValues();
    return m_panel;
}

void DeviceSettingPlugin::initSettingControllerPath(const QString& root, const QString& sub)
{
    m_settings = SettingsGroup().child(root).child(sub).group("Video").group(m_description.group);
}

void DeviceSettingPlugin::slotDeviceChanged(const DeviceWorker& device,
                                            std::shared_ptr<const DeviceInfoController> info,
                                            const PluginGraph&, const QString& deviceId, int)
{
    m_device = device;
    m_info = std::move(info);
    m_deviceId = deviceId;
    showValues();
}

bool DeviceSettingPlugin::isFunctionEnabled() const
{
    return m_info && m_info->flag(m_description.capability);
}

EffectValues DeviceSettingPlugin::storedValues() const
{
    return m_deviceId.isEmpty() ? EffectValues(m_description.table)
                                : EffectValues(m_description.table, m_settings.child(m_deviceId));
}

void DeviceSettingPlugin::store(const char* key, const QVariant& value) const
{
    if (!m_deviceId.isEmpty())
        EffectValues(m_description.table).row(key).write(m_settings.child(m_deviceId), value);
}

void DeviceSettingPlugin::onValueEdited(const char* key, const QVariant& value)
{
    store(key, value);
    showValues();
}

void DeviceSettingPlugin::showValues()
{
    if (m_panel) m_panel->showValues(shownValues());
}
