#include "plugins/frame/EffectValues.h"
#include "ui/SettingsGroup.h"
#include <cmath>
#include <stdexcept>

QVariant EffectValue::fit(const QVariant& value) const
{
    if (initial.typeId() == QMetaType::Bool) return value.toBool();
    if (initial.typeId() == QMetaType::QString) return value.toString();
    if (std::isnan(value.toDouble())) return initial;
    const double number = std::clamp(value.toDouble(), min, max);
    if (unknown.isValid() && number != value.toDouble()) return unknown;
    return initial.typeId() == QMetaType::Int ? QVariant(qRound(number)) : QVariant(number);
}

QVariant EffectValue::read(const SettingsGroup& group) const
{
    switch (initial.typeId()) {
    case QMetaType::Bool:
        return group.get(key, initial.toBool());
    case QMetaType::QString:
        return group.get(key, initial.toString());
    default:
        return fit(group.get(key, initial.toDouble()));
    }
}

void EffectValue::write(const SettingsGroup& group, const QVariant& value) const
{
    switch (const QVariant fitted = fit(value); initial.typeId()) {
    case QMetaType::Bool:
        return group.set(key, fitted.toBool());
    case QMetaType::Int:
        return group.set(key, fitted.toInt());
    case QMetaType::QString:
        return group.set(key, fitted.toString());
    default:
        return group.set(key, fitted.toDouble());
    }
}

EffectValues::EffectValues(EffectTable table) : m_table(table)
{
    for (const EffectValue& row : table) m_values << row.initial;
}

EffectValues::EffectValues(EffectTable table, const SettingsGroup& group) : m_table(table)
{
    for (const EffectValue& row : table) m_values << row.read(group);
}

qsizetype EffectValues::indexOf(std::string_view key) const
{
    const auto found = std::ranges::find(m_table, key, &EffectValue::key);
    if (found == m_table.end()) throw std::out_of_range("Unknown effect value " + std::string(key));
    return found - m_table.begin();
}
