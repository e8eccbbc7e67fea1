// The built-in plug-in for voice profiles. It keeps the profiles of the current source and tells the effect
// plug-ins, which are bound to the same source, about each one that is created or deleted. A change to a
// preset becomes a new profile. The effect dialog lists its page in a hidden row.
#pragma once
#include "Doldraven/Interface/IPluginInterface.h"
#include "Doldraven/Interface/PluginIds.h"
#include "Doldraven/UiController/AudioEffects/VoiceProfileStore.h"
#include <QPointer>

class VoiceProfileGrid;

class widgetAudioProfile : public IPluginInterface {
    Q_OBJECT
public:
    void setEffectPlugins(const QList<IPluginInterface*>& plugins);

    QString getPluginGuid() const override { return PluginId::AudioProfile; }
    QString getName() const override;
    QString getPluginVersion() const override { return "1.0.0.1"; }
    int getPluginType() const override { return Audio; }
    QWidget* getMainUiWidget() override;

    void slotDeviceChanged(const PluginGraph& graph, const QString& devicePath, const QString& deviceId,
                           int sourceId) override;
    void initSettingControllerPath(const QString& root, const QString& sub) override;
    void slotDeviceDelete() override { slotDeviceChanged({}, {}, {}, -1); }
    QString getCurrentDeviceId() const override { return m_deviceId; }
    bool isFunctionEnabled() const override { return true; }
    void slotUpdateUi() override;
    void slotForceUpdateDeviceValue() override {}

    // Empty without a source; the operations below then do nothing.
    const std::optional<VoiceProfileStore>& store() const { return m_store; }
    // Gives the plug-ins the values of the built-in profiles. They keep what they have already stored.
    void pushBuiltInProfiles() const;
    // The profile starts with the values of its base, with `changes` on top.
    void addProfile(const VoiceProfileStore::Profile& profile, const QVariantMap& changes = {});
    void renameProfile(int number, const QString& name);
    void deleteProfile(int number);

private:
    void slotAudioConfigValueChagneFromBase(const QString& propertyName, const QVariant& value,
                                            const QString& baseConfig);
    void slotAudioConfigValueMapChangeFromBase(const QVariantMap& properties, const QString& baseConfig);
    void pushParametersToPlugins(const QString& profileId, const QVariantMap& parameters) const;

    QList<IPluginInterface*> m_plugins;
    QString m_deviceId;
    std::optional<VoiceProfileStore> m_store;
    QPointer<VoiceProfileGrid> m_grid;
};
