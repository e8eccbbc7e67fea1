// Voice scenarios for one microphone model. Each is a configuration in the Dirac engine's preset file.
#include "Doldraven/Interface/PluginIds.h"
#include "platform/paths/paths.h"
#include "platform/products/special.h"
#include "plugins/frame/AudioEffectPlugin.h"
#include "plugins/frame/EffectPanel.h"
#include "ui/Look.h"
#include <QLabel>

using namespace QVXSDK::Source::Processor::Audio;

namespace {

struct Scenario {
    const char* textId;
    const char* icon;
    const char* configuration;
};

// The index is stored.
constexpr Scenario scenarios[] = {
    {"LAB_NONE", "ic_none", ""},
    {"LAB_CHAT", "ic_chat", "Speech_Voice"},
    {"LAB_PODCAST", "ic_podcast", "Podcast"},
    {"LAB_SINGING", "ic_singing", "Singing"},
    {"LAB_INSTRUMENT", "ic_instrument", "Instrument"},
};
constexpr int None = 0, Chat = 1;

const EffectValue table[] = {
    {.key = "DiracIndex",
     .property = "DiracIndex",
     .initial = Chat,
     .max = std::size(scenarios) - 1,
     .unknown = None},
};

const EffectDescription effect{PluginId::Scenario, "LAB_SCENARIO", nullptr, "Dirac", "DiracAudioType", table};

void configure(AudioEffectPlugin::AudioParam& param, const EffectValues& values)
{
    const QString file = QString::fromStdString(vc::paths::program() / "Quorvane_2.0.dar");
    QvxDiracAudioProcessor dirac;
    dirac.darFile.setString(file.toStdWString().c_str());
    dirac.config.setString(scenarios[values.integer("DiracIndex")].configuration);
    AudioEffectPlugin::put(param, dirac, values.isOn());
}

} // namespace

class Plugin : public AudioEffectPlugin {
    Q_OBJECT
    Q_PLUGIN_METADATA(IID IPluginInterface_iid)

public:
    Plugin() : AudioEffectPlugin(effect, configure) {}

    bool isFunctionEnabled() const override
    {
        return is(vc::products::Special::diracScenarios, devicePath().toStdString()) ||
               deviceName().contains("Castelle MIC 195", Qt::CaseInsensitive);
    }

    // A new configuration always gets a scenario.
    bool slotUpdateAudioConfigAllParamters(const QString& configId, const QVariantMap& values) override
    {
        return AudioEffectPlugin::slotUpdateAudioConfigAllParamters(
            configId, {{"DiracIndex", values.value("DiracIndex", Chat)}});
    }

protected:
    void fillPanel(EffectPanel& panel) override
    {
        panel.hideRestoreButton();
        QList<EffectPanel::Tile> tiles;
        for (const Scenario& scenario : scenarios)
            tiles << EffectPanel::Tile{int(tiles.size()), scenario.textId, Look::icon(scenario.icon)};
        panel.addTiles(table[0], tiles, {120, 92}, {36, 36});

        auto* engineName = new QLabel("Dirac");
        engineName->setObjectName("lbDirac");
        engineName->setAlignment(Qt::AlignRight);
        panel.addControl(engineName);
    }

    bool departsFromPreset(const EffectValue&, const QVariant& value) const override
    {
        return isPresetCurrent() && value != (configId() == u"0001" ? None : Chat);
    }
};

#include "Plugin.moc"
