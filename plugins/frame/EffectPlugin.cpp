#include "plugins/frame/EffectPlugin.h"
#include "Doldraven/Interface/IDllPluginInterface.h"
#include "plugins/frame/EffectPanel.h"
#include "ui/Texts.h"
#include <QPushButton>

EffectPlugin::EffectPlugin(const EffectDescription& description, const char* kind)
    : m_description(description), m_kind(kind)
{
}

QString EffectPlugin::getName() const
{
    return uiText(m_description.nameId);
}

QWidget* EffectPlugin::getMainUiWidget()
{
    if (m_panel) return m_panel;
    m_panel = new EffectPanel(m_description.nameId, m_description.descriptionId);
    fillPanel(*m_panel);
    connect(m_panel, &EffectPanel::valueEdited, this, &EffectPlugin::onValueEdited);
    connect(&m_panel->restoreButton(), &QPushButton::clicked, this, &EffectPlugin::restoreDefaults);
    showValues();
    return m_panel;
}

void EffectPlugin::fillPanel(EffectPanel& panel)
{
    panel.addSwitch(m_description.table.front());
    for (const EffectValue& row : m_description.table)
        if (row.slider.labelId) panel.addSlider(row);
}

void EffectPlugin::slotDeviceChanged(const PluginGraph& graph, const QString& devicePath,
                                     const QString& deviceId, int sourceId)
{
    m_source = {graph, sourceId, deviceId, devicePath, m_source.root, m_source.sub};
    forgetValues();
}

void EffectPlugin::initSettingControllerPath(const QString& root, const QString& sub)
{
    m_source.root = root;
    m_source.sub = sub;
    forgetValues();
}

void EffectPlugin::slotUpdateUi()
{
    forgetValues();
    showValues();
}

void EffectPlugin::slotForceUpdateDeviceValue()
{
    forgetValues();
    showValues();
    if (valueGroup()) apply(values());
}

void EffectPlugin::slotRestoreLastValue()
{
    if (m_remembered) change(*m_remembered);
}

void EffectPlugin::slotProfileChanged(const QString&, const QString& to)
{
    initSettingControllerPath(m_source.root, to);
}

void EffectPlugin::slotProfileRename(const QString& oldName, const QString& newName)
{
    if (m_source.sub == oldName) slotProfileChanged(oldName, newName);
}

void EffectPlugin::slotProfileCopy(const QString& original, const QString& copy)
{
    const auto from = valueGroup();
    if (!from || m_source.sub != original) return;
    slotProfileChanged(original, copy);
    from->copyValuesTo(*valueGroup());
}

void EffectPlugin::onValueEdited(const char* key, const QVariant& value)
{
    const bool wasOn = values().isOn();
    EffectValues next = values();
    next.set(key, value);
    change(next);
    if (const bool on = next.isOn(); on != wasOn && m_analytics)
        m_analytics->sendDllPropertyValue(m_description.group, deviceName(), on, on,
                                          m_description.switchAnalytics, on);
}

void EffectPlugin::restoreDefaults()
{
    EffectValues defaults(m_description.table);
    defaults.set(m_description.table.front().key, values().isOn());
    change(defaults);
}

void EffectPlugin::change(const EffectValues& next)
{
    const EffectValues previous = values();
    m_values = next;
    showValues();
    apply(next);
    for (const EffectValue& row : m_description.table)
        if (next[row.key] != previous[row.key]) store(row, next[row.key]);
}

void EffectPlugin::store(const EffectValue& row, const QVariant& value)
{
    if (const auto group = valueGroup()) row.write(*group, value);
}

const EffectValues& EffectPlugin::values() const
{
    if (!m_values) {
        const auto group = valueGroup();
        m_values = group ? EffectValues(m_description.table, *group) : EffectValues(m_description.table);
    }
    return *m_values;
}

void EffectPlugin::showValues()
{
    if (!m_panel) return;
    m_panel->showValues(values());
    m_panel->restoreButton().setEnabled(canRestoreDefaults());
}

std::optional<SettingsGroup> EffectPlugin::effectGroup() const
{
    const auto record = m_source.settings(m_kind);
    return record ? std::optional(record->group(m_description.group)) : std::nullopt;
}

QString EffectPlugin::deviceName() const
{
    const auto record = m_source.settings(m_kind);
    return record ? record->get("DeviceName", QString()) : QString();
}
