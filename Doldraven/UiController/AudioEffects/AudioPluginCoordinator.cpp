#include "Doldraven/UiController/AudioEffects/AudioPluginCoordinator.h"
#include "Doldraven/Manager/Audio/AudioRules.h"
#include "Doldraven/Manager/CSceneManager.h"
#include "Doldraven/Manager/Graph/SdkGraph.h"
#include "Doldraven/Manager/Plugin/PluginHost.h"
#include "Doldraven/Util/Settings/DeviceSettingController.h"
#include "Doldraven/Util/Settings/GlobalSettingController.h"
#include "platform/products/special.h"
#include "ui/AutoLogger.h"

namespace {

// Every device that the noise notice can be about counts, so that the notice's button always has an effect.
bool isMakerAudioDevice(const QString& deviceId)
{
    const auto device = DeviceManager::singleton()->findAudioDevice(deviceId);
    return device && (AudioRules::isNoiseNotifyDevice(*device) ||
                      is(vc::products::Special::autoNoiseSuppression, device->strVidPid.toStdString()));
}

} // namespace

AudioPluginCoordinator* AudioPluginCoordinator::singleton()
{
    static AudioPluginCoordinator* const coordinator = new AudioPluginCoordinator;
    return coordinator;
}

AudioPluginCoordinator::AudioPluginCoordinator() : PluginCoordinator(&AudioPluginCoordinator::bind)
{
    connect(CSceneManager::singleton(), &CSceneManager::audioSourceAdded, this,
            &AudioPluginCoordinator::slotAudioSourceAdd);
}

void AudioPluginCoordinator::updatePlugin(const QList<IPluginInterface*>& plugins)
{
    m_effects = plugins;
    setPlugins(plugins + QList<IPluginInterface*>{&m_profilePage});
    m_profilePage.setEffectPlugins(plugins);
    for (const IPluginInterface* plugin : plugins)
        connect(plugin, &IPluginInterface::onStateChanged, this,
                &AudioPluginCoordinator::onPlugInStateChanged, Qt::UniqueConnection);
}

bool AudioPluginCoordinator::isAudioEffectSupported(const AudioEditor& source)
{
    const auto record = source.record();
    if (!record || record->nSourceType != GRAPH_SOURCE_AUDIO_DEVICE || record->bBuildFail ||
        record->bIsCopySource || source.deviceId == NoDefaultMicId)
        return false;
    if (!source.settings().getIsCaptureCard()) return true;
    const auto card = DeviceManager::singleton()->findAudioDevice(source.deviceId);
    return card && card->pInfo && card->pInfo->flag("SupportMicInput");
}

void AudioPluginCoordinator::bind(IPluginInterface& plugin, const AudioEditor& source)
{
    if (!isAudioEffectSupported(source)) return plugin.slotDeviceDelete();
    const GraphAudioSourceInfo record = *source.record();
    const auto [root, sub] = DeviceSettingController::pluginPath(
        GlobalSettingController::getInstance()->getCurrentProfile(), source.graphId);
    plugin.setIsDefaultMic(source.isDefault());
    plugin.slotDeviceChanged(source.graph()->sdkGraph(), record.strDevicePath, record.strDeviceId,
                             record.nSourceId);
    plugin.initSettingControllerPath(root, sub);
    plugin.setCurrentAudioConfig(0);
}

void AudioPluginCoordinator::slotAudioSourceAdd(int sourceId, const QString& graphId)
{
    if (sourceId < 0) return;
    for (const AudioEditor& source : AudioEditor::sourcesOf(graphId))
        if (source.record()->nSourceId == sourceId) applyToAddedAudioSource(source);
}

void AudioPluginCoordinator::applyToAddedAudioSource(const AudioEditor& source)
{
    const AutoLogger trace("AudioPluginCoordinator::applyToAddedAudioSource");
    if (!isAudioEffectSupported(source)) return;
    const Binding binding(*this, source);
    m_profilePage.pushBuiltInProfiles();

    IPluginInterface* const suppression = noiseSuppression();
    bool switchedOffByUser = false;
    if (suppression && GlobalSettingController::getInstance()->getEnableAiNs() &&
        isMakerAudioDevice(source.deviceId) && suppression->getManualDisableFunction(switchedOffByUser) &&
        !switchedOffByUser && suppression->setForeceOpenModeOnOff(true))
        onPlugInStateChanged(PluginId::NoiseSuppression, true);

    for (IPluginInterface* plugin : std::as_const(m_effects))
        if (plugin->isFunctionEnabled()) plugin->slotForceUpdateDeviceValue();
}

void AudioPluginCoordinator::onUpdateAutoEnableAiNs(bool enable)
{
    const AutoLogger trace("AudioPluginCoordinator::onUpdateAutoEnableAiNs");
    IPluginInterface* const suppression = noiseSuppression();
    if (!suppression) return;
    for (const AudioInputInfo& input : CSceneManager::singleton()->getSceneList()) {
        const AudioEditor source{input.strGraphId, input.strDeviceId};
        if (!isMakerAudioDevice(source.deviceId) || !isAudioEffectSupported(source)) continue;
        const Binding binding(*this, source);
        if (!suppression->setForeceOpenModeOnOff(enable)) continue;
        suppression->slotForceUpdateDeviceValue();
        onPlugInStateChanged(PluginId::NoiseSuppression, enable);
    }
}

void AudioPluginCoordinator::onPlugInStateChanged(const QString& dllId, bool on)
{
    if (dllId == PluginId::NoiseSuppression && source() && isAudioEffectSupported(*source()))
        CSceneManager::singleton()->setAudioDeviceNoiseRemoval(source()->isDefault(), source()->graphId,
                                                               source()->deviceId, on);
}

IPluginInterface* AudioPluginCoordinator::noiseSuppression() const
{
    return findPlugin(m_effects, PluginId::NoiseSuppression);
}
