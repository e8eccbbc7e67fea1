// The values of an effect: one table that says how each is stored, named and shown, and a set of them.
#pragma once
#include "platform/api.h"
#include <QList>
#include <QVariant>
#include <span>
#include <string_view>

class SettingsGroup;

// One row of an effect's table. The first row is the effect's switch, or a choice whose 0 means off.
struct EffectValue {
    struct Slider {
        const char* labelId = nullptr; // null for a value that has no slider
        const char* unit = "";
        int step = 0;                 // of an arrow key, in positions; 0: a hundredth of the range
        int positionsPerUnit = 1;     // for a value with fractions
        int decimals = 0;             // 2 shows 50 as "0.50"
        bool typed = false;           // the number can be typed, too
        const char* hintId = nullptr; // an explanation, as the tool tip of an icon
    };

    const char* key;      // in the settings; stored files depend on the spelling
    const char* property; // in the host's maps and signals
    QVariant initial;     // its type is the stored type: bool, int, double or QString
    double min = 0, max = 1;
    Slider slider = {};
    QVariant preset = {};  // in the host's two voice presets; none if a change there is simply stored
    QVariant unknown = {}; // for a choice: replaces a number outside the range, which is otherwise clamped

    // `value` in this row's type and range.
    VC_API QVariant fit(const QVariant& value) const;
    VC_API QVariant read(const SettingsGroup& group) const;
    VC_API void write(const SettingsGroup& group, const QVariant& value) const;
};
using EffectTable = std::span<const EffectValue>;

// One value for each row of a table, which must have static lifetime. A plain value; copies are cheap.
class VC_API EffectValues {
public:
    // The initial values.
    explicit EffectValues(EffectTable table);
    EffectValues(EffectTable table, const SettingsGroup& group);

    EffectTable table() const { return m_table; }
    // A key that the table lacks is a programming error and throws.
    const EffectValue& row(std::string_view key) const { return m_table[indexOf(key)]; }
    const QVariant& operator[](std::string_view key) const { return m_values[indexOf(key)]; }
    void set(std::string_view key, const QVariant& value) { m_values[indexOf(key)] = row(key).fit(value); }

    bool isOn() const { return m_values.first().toBool(); }
    int integer(std::string_view key) const { return (*this)[key].toInt(); }
    float number(std::string_view key) const { return (*this)[key].toFloat(); }

private:
    qsizetype indexOf(std::string_view key) const;

    EffectTable m_table;
    QList<QVariant> m_values;
};
