#include "Doldraven/UiController/AudioEffects/widgetAudioProfile.h"
#include "Doldraven/UiController/AudioEffects/VoiceProfileGrid.h"
#include "ui/AutoLogger.h"
#include "ui/Texts.h"

void widgetAudioProfile::setEffectPlugins(const QList<IPluginInterface*>& plugins)
{
    m_plugins = plugins;
    for (const IPluginInterface* plugin : plugins) {
        connect(plugin, &IPluginInterface::onAudioValueChanged, this,
                &widgetAudioProfile::slotAudioConfigValueChagneFromBase, Qt::UniqueConnection);
        connect(plugin, &IPluginInterface::onEqValueChanged, this,
                &widgetAudioProfile::slotAudioConfigValueMapChangeFromBase, Qt::UniqueConnection);
    }
}

QString widgetAudioProfile::getName() const
{
    return uiText("LAB_VOICE_EFFECTS_PROFILE");
}

QWidget* widgetAudioProfile::getMainUiWidget()
{
    if (!m_grid) m_grid = new VoiceProfileGrid(*this);
    return m_grid;
}

void widgetAudioProfile::slotDeviceChanged(const PluginGraph&, const QString&, const QString& deviceId, int)
{
    m_deviceId = deviceId;
    m_store.reset();
}

void widgetAudioProfile::initSettingControllerPath(const QString& root, const QString& sub)
{
    if (m_deviceId.isEmpty()) return;
    m_store.emplace(
        SettingsGroup(root.toStdString()).group(sub.toStdString()).group("Audio").child(m_deviceId));
}

void widgetAudioProfile::slotUpdateUi()
{
    if (m_grid) m_grid->refreshAudioConfigList();
}

void widgetAudioProfile::pushBuiltInProfiles() const
{
    if (!m_store) return;
    for (const QString& type : m_store->builtInTypes())
        pushParametersToPlugins(type, VoiceProfileStore::getDefaultAudioConfigAllParameters(type));
}

void widgetAudioProfile::addProfile(const VoiceProfileStore::Profile& profile, const QVariantMap& changes)
{
    const auto number = m_store ? m_store->nextProfileNumber() : std::nullopt;
    if (!number) {
        UI_LOG(Error) << "Cannot add a voice profile: there is no source or no free number";
        return;
    }
    m_store->writeCurrentProfile(*number);
    m_store->writeProfile(*number, profile);
    QVariantMap parameters = VoiceProfileStore::getDefaultAudioConfigAllParameters(profile.configType);
    parameters.insert(changes);
    pushParametersToPlugins(VoiceProfileStore::idOf(*number), parameters);
    if (m_grid) m_grid->refreshAudioConfigList(*number);
}

void widgetAudioProfile::renameProfile(int number, const QString& name)
{
    if (m_store) m_store->renameProfile(number, name);
    slotUpdateUi();
}

void widgetAudioProfile::deleteProfile(int number)
{
    if (!m_store) return;
    m_store->removeProfile(number);
    for (IPluginInterface* plugin : std::as_const(m_plugins))
        plugin->slotDeleteaAudioConfig(VoiceProfileStore::idOf(number));
    slotUpdateUi();
}

void widgetAudioProfile::slotAudioConfigValueChagneFromBase(const QString& propertyName,
                                                            const QVariant& value, const QString& baseConfig)
{
    slotAudioConfigValueMapChangeFromBase({{propertyName, value}}, baseConfig);
}

void widgetAudioProfile::slotAudioConfigValueMapChangeFromBase(const QVariantMap& properties,
                                                               const QString& baseConfig)
{
    if (m_store) addProfile({m_store->nextProfileName(baseConfig), baseConfig}, properties);
}

void widgetAudioProfile::pushParametersToPlugins(const QString& profileId,
                                                 const QVariantMap& parameters) const
{
    for (IPluginInterface* plugin : m_plugins)
        plugin->slotUpdateAudioConfigAllParamters(profileId, parameters);
}
