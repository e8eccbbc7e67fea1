#include "plugins/frame/EffectPlugin.h"
#include "Doldraven/Interface/IDllPluginInterface.h"
#include "plugins/frame/EffectPanel.h"
#include "ui/AutoLogger.h"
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
    bindTo({graph, sourceId, deviceId, devicePath, m_source.root, m_source.sub});
}

void EffectPlugin::initSettingControllerPath(const QString& root, const QString& sub)
{
    bindTo({m_source.graph, m_source.sourceId, m_source.deviceId, m_source.devicePath, root, sub});
}

void EffectPlugin::bindTo(const SourceBinding& source)
{
    // slotRestoreLastValue() must not give one source the values of another.
    if (source.deviceId != m_source.deviceId || source.root != m_source.root || source.sub != m_source.sub)
        m_remembered.reset();
    m_source = source;
    forgetValues();
}

void EffectPlugin::slotUpdateUi()
{
    const AutoLogger trace("EffectPlugin::slotUpdateUi");
    forgetValues();
    showValues();
}

void EffectPlugin::slotForceUpdateDeviceValue()
{
    const AutoLogger trace("EffectPlugin::slotForceUpdateDeviceValue");
    forgetValues();
    showValues();
    if (isFunctionEnabled() && valueGroup()) apply(values());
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
    if (const auto to = valueGroup()) from->copyValuesTo(*to);
}

void EffectPlugin::onValueEdited(const char* key, const QVariant& value)
{
    EffectValues next = values();
    next.set(key, value);
    edit(next);
}

void EffectPlugin::edit(const EffectValues& next)
{
    const char* const first = m_description.table.front().key;
    if (m_description.switchAnalytics && next[first] != values()[first])
        sendAnalytics(next.isOn(), next.isOn(), m_description.switchAnalytics, next.integer(first));
    change(next);
}

void EffectPlugin::sendAnalytics(bool on, int value, const char* property, int propertyValue) const
{
    if (m_analytics)
        m_analytics->sendDllPropertyValue(m_description.group, deviceName(), on, value, property,
                                          propertyValue);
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

EffectValues EffectPlugin::read(const SettingsGroup& group) const
{
    return EffectValues(m_description.table, group);
}

void EffectPlugin::store(const EffectValue& row, const QVariant& value)
{
    if (const auto group = valueGroup()) row.write(*group, value);
}

const EffectValues& EffectPlugin::values() const
{
    if (!m_values) {
        const auto group = valueGroup();
        m_values = group ? read(*group) : EffectValues(m_description.table);
    }
    return *m_values;
}

void EffectPlugin::showValues()
{
    if (!m_panel) return;
    EffectValues shown = values();
    if (hasFailed()) shown.set(m_description.table.front().key, {});
    m_panel->showValues(shown);
    m_panel->showFailure(hasFailed());
    m_panel->restoreButton().setEnabled(canRestoreDefaults());
}

std::optional<SettingsGroup> EffectPlugin::effectGroup() const
{
    const auto record = m_source.settings(m_kind);
    return record ? std::optional(record->group(m_description.group)) : std::nullopt;
}

QString EffectPlugin::sourceText(const char* key) const
{
    const auto record = m_source.settings(m_kind);
    return record ? record->get(key, QString()) : QString();
}
