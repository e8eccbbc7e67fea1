// A ten-band equalizer. It has no switch: it runs while any band is off zero. The stored band values are
// those of the entry "Manual"; the other entries have fixed gains and leave them alone.
#include "Doldraven/Interface/PluginIds.h"
#include "plugins/Eq/EqUnit.h"
#include "plugins/frame/AudioEffectPlugin.h"
#include "plugins/frame/EffectPanel.h"
#include <cmath>

using namespace QVXSDK::Source::Processor::Audio;

namespace {

struct Preset {
    const char* textId;
    EqUnit::Gains db;
};

// The index is stored.
constexpr Preset presets[] = {
    {"LAB_HOT_KEY_SWITCH_DEFAULT", {0, 0, 0, 0, 0, 0, 0, 0, 0, 0}},
    {"LAB_VOCAL_REINFORCEMENT", {-2, -3, -3, 2, 4, 4, 3, 2, 0, -2}},
    {"LAB_PROXIMITY", {-10, -9, -8, -7, 0, 4, 6, 7, 6, 5}},
    {"LAB_MID_RANGE_BOOST", {-2, -1, 0, 2, 5, 5, 2, 0, -1, -2}},
    {"LAB_SOPRANO_ENHANCEMENT", {0, 0, 0, 0, 1, 2, 3, 4, 5, 6}},
    {"LAB_DEEP_BASS_BOOST", {6, 5, 4, 3, 2, 1, 0, 0, 0, 0}},
    {"LAB_SOPRANO_WEAKENING", {0, 0, 0, 0, -1, -2, -3, -4, -5, -6}},
    {"LAB_BASS_WEAKENING", {-6, -5, -4, -3, -2, -1, 0, 0, 0, 0}},
};
constexpr int Manual = std::size(presets);

EffectValue bandRow(const char* key)
{
    return {key, key, 0, -EqUnit::MaxGain, EqUnit::MaxGain};
}

const EffectValue table[] = {
    {"EqIndex", "EqIndex", 0, 0, Manual, {}, 1, Manual},
    bandRow("EqValue0"),
    bandRow("EqValue1"),
    bandRow("EqValue2"),
    bandRow("EqValue3"),
    bandRow("EqValue4"),
    bandRow("EqValue5"),
    bandRow("EqValue6"),
    bandRow("EqValue7"),
    bandRow("EqValue8"),
    bandRow("EqValue9"),
};

const EffectDescription effect{PluginId::Equalizer, "LAB_EQ", "LAB_EQ_I", "Eq", "EqPreset", table};

const char* bandKey(int band)
{
    return table[1 + band].key;
}

EqUnit::Gains gainsOf(const EffectValues& values)
{
    const int index = values.integer("EqIndex");
    EqUnit::Gains gains;
    for (int band = 0; band < EqUnit::BandCount; ++band)
        gains[band] =
            index == Manual ? values.integer(bandKey(band)) : presets[index].db[band] * EqUnit::StepsPerDb;
    return gains;
}

// Divides 20 Hz to 20 kHz evenly on a logarithmic scale.
QVXSDK::QvxList<QvxEqualizerFrequency> bands()
{
    const double ratio = std::pow(1000.0, 1.0 / EqUnit::BandCount);
    QVXSDK::QvxList<QvxEqualizerFrequency> list;
    double lower = 20;
    for (int band = 0; band < EqUnit::BandCount; ++band, lower *= ratio) {
        const double width = lower * ratio - lower;
        list.pushBack({int(lower + width / 2), int(width)});
    }
    return list;
}

void configure(AudioEffectPlugin::AudioParam& param, const EffectValues& values)
{
    const EqUnit::Gains gains = gainsOf(values);
    QvxAudioEqualizerProcessor processor;
    processor.equalizer = QvxAudioEqualizer(bands());
    // This cannot fail: the table's range lies within the SDK's.
    for (int band = 0; band < EqUnit::BandCount; ++band)
        std::ignore = processor.equalizer.setGain(band, float(gains[band]) / EqUnit::StepsPerDb);
    AudioEffectPlugin::put(param, processor, gains != EqUnit::Gains{});
}

} // namespace

class Plugin : public AudioEffectPlugin {
    Q_OBJECT
    Q_PLUGIN_METADATA(IID IPluginInterface_iid)

public:
    Plugin() : AudioEffectPlugin(effect, configure) {}

protected:
    void fillPanel(EffectPanel& panel) override
    {
        panel.hideRestoreButton();
        QList<const char*> entries;
        for (const Preset& preset : presets) entries << preset.textId;
        panel.addList(table[0], "LAB_EQ_PRESET", entries << "LAB_MANUAL");

        auto* unit = new EqUnit;
        connect(unit, &EqUnit::edited, this, &Plugin::editBand);
        panel.addControl(unit, [unit](const EffectValues& values) {
            unit->setGains(gainsOf(values));
            unit->setTracking(values.integer("EqIndex") == Manual);
        });
    }

    // The host gets all values at once.
    void store(const EffectValue& row, const QVariant& value) override
    {
        if (!departsFromPreset(row, value)) return EffectPlugin::store(row, value);
        QVariantMap properties;
        for (const EffectValue& each : table) properties[each.property] = values()[each.key];
        emit onEqValueChanged(properties, configId());
    }

private:
    // The curve that is shown becomes the manual one.
    void editBand(int editedBand, int gain)
    {
        EqUnit::Gains gains = gainsOf(values());
        gains[editedBand] = gain;
        EffectValues next = values();
        next.set("EqIndex", Manual);
        for (int band = 0; band < EqUnit::BandCount; ++band) next.set(bandKey(band), gains[band]);
        edit(next);
    }
};

#include "Plugin.moc"
