// Removes background noise with the AI engine or NVIDIA's, and cancels echo independently of that.
#include "Doldraven/Interface/PluginIds.h"
#include "platform/paths/paths.h"
#include "plugins/AudioPluginNoiseRemoval2/NoisePanel.h"
#include "plugins/AudioPluginNoiseRemoval2/NoiseValues.h"
#include "plugins/AudioPluginNoiseRemoval2/RtxDetector.h"
#include "plugins/frame/AudioEffectPlugin.h"

using namespace QVXSDK::Source::Processor::Audio;

namespace {

// Set when the user switches suppression off; the application then does not switch it on automatically.
constexpr char ManualDisable[] = "ManualDisableNs";

const EffectDescription effect{PluginId::NoiseSuppression,
                               "LAB_NOISE_SUPPRESSION",
                               "LAB_NOISE_REMOVAL_I",
                               "NoiseRemoval",
                               "NoiseRemovalEnable",
                               Noise::table,
                               "2.0.1.0"};

void configure(AudioEffectPlugin::AudioParam& param, const EffectValues& values)
{
    const bool useNvidia = values.integer(Noise::Type) == Noise::Nvidia;
    QvxAudioAINoiseSupprProcessor ai;
    const QString library = QString::fromStdString(vc::paths::program() / "QorvNoiseRemovalPlugin.so");
    ai.dfnPluginPath.setString(library.toStdWString().c_str());
    QvxAudioNVIDIAMaxineNoiseSupprProcessor nvidia;
    nvidia.intensity = values.integer(Noise::Level);

    AudioEffectPlugin::put(param, QvxAudioAECProcessor(), values[Noise::Echo].toBool());
    AudioEffectPlugin::put(param, ai, values.isOn() && !useNvidia);
    AudioEffectPlugin::put(param, nvidia, values.isOn() && useNvidia);
}

} // namespace

class PluginNoiseRemoval : public AudioEffectPlugin {
    Q_OBJECT
    Q_PLUGIN_METADATA(IID IPluginInterface_iid)

public:
    PluginNoiseRemoval() : AudioEffectPlugin(effect, configure)
    {
        connect(&m_detector, &RtxDetector::supportChanged, this, [this] {
            for (const Request& request : std::as_const(m_nvidiaRequests)) send(request);
            showValues();
        });
        m_detector.start();
    }

    bool setForeceOpenModeOnOff(bool on) override
    {
        const auto group = valueGroup();
        if (!group) return false;
        group->set(Noise::Enable, on);
        group->set(Noise::Type, int(Noise::Ai));
        group->set(ManualDisable, false);
        forgetValues();
        return true;
    }

    bool getManualDisableFunction(bool& disabled) const override
    {
        const auto group = valueGroup();
        if (group) disabled = group->get(ManualDisable, false);
        return group.has_value();
    }

    void slotProfileCopy(const QString& original, const QString& copy) override
    {
        const bool copies = source().sub == original && valueGroup();
        AudioEffectPlugin::slotProfileCopy(original, copy);
        if (const auto group = valueGroup(); group && copies) group->remove(ManualDisable);
    }

protected:
    void fillPanel(EffectPanel& panel) override { fillNoisePanel(panel, m_detector); }

    void apply(const EffectValues& values) override
    {
        const Request request{source(), values};
        m_nvidiaRequests.removeIf([&](const Request& earlier) {
            const auto graph = earlier.source.graph.lock();
            return !graph || (graph == source().graph.lock() && earlier.source.sourceId == source().sourceId);
        });
        if (values.isOn() && values.integer(Noise::Type) == Noise::Nvidia) m_nvidiaRequests << request;
        send(request);
    }

    void onValueEdited(const char* key, const QVariant& value) override
    {
        EffectValues next = values();
        next.set(key, value);
        editByUser(next);
    }

    // Unlike in the other effects, this switches off. The choice of the engine stays.
    void restoreDefaults() override
    {
        EffectValues defaults(Noise::table);
        defaults.set(Noise::Type, values()[Noise::Type]);
        editByUser(defaults);
    }

private:
    struct Request {
        SourceBinding source;
        EffectValues values;
    };

    Noise::Engine engineOf(const EffectValues& values) const
    {
        return Noise::engineInUse(values, m_detector.support());
    }

    void send(const Request& request) const
    {
        EffectValues usable = request.values;
        usable.set(Noise::Type, int(engineOf(usable)));
        request.source.editAudio([usable](AudioParam& param) { configure(param, usable); });
    }

    void editByUser(const EffectValues& next)
    {
        const EffectValues previous = values();
        const bool switched = next.isOn() != previous.isOn();
        if (const auto group = valueGroup(); group && switched) group->set(ManualDisable, !next.isOn());
        edit(next);

        if (const bool echo = next[Noise::Echo].toBool(); echo != previous[Noise::Echo].toBool())
            sendAnalytics(echo, echo, "EchoCancelEnable", echo);
        if (next.isOn() && (switched || engineOf(next) != engineOf(previous)))
            sendAnalytics(true, engineOf(next) == Noise::Ai ? 1 : 2, "NoiseRemovalType", 1);
        if (switched) emit onStateChanged(getPluginGuid(), next.isOn());
    }

    RtxDetector m_detector;
    // The sources for which NVIDIA's engine is chosen. At start-up they are restored before the probe has
    // ended, so they get their values again when its result arrives.
    QList<Request> m_nvidiaRequests;
};

#include "Plugin.moc"
