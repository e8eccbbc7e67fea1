#include "Doldraven/Util/Settings/SourceSettings.h"
#include "Doldraven/Util/Settings/GlobalSettingController.h"

SourceSettings::FullKey SourceSettings::complete(const Key& key)
{
    auto* const global = GlobalSettingController::getInstance();
    const QString profile = key.profile.isEmpty() ? global->getCurrentProfile() : key.profile;
    return {key.kind, profile,
            key.graphId.isEmpty() ? global->getCurrentSelectedGraphId(profile) : key.graphId, key.childId};
}

DeviceSettingController& SourceSettings::get(const Key& key)
{
    const FullKey full = complete(key);
    std::unique_ptr<DeviceSettingController>& settings = m_settings[full];
    if (!settings) settings = std::make_unique<DeviceSettingController>(full[0], full[1], full[2], full[3]);
    return *settings;
}

DeviceSettingController* SourceSettings::find(const Key& key) const
{
    const auto found = m_settings.find(complete(key));
    return found == m_settings.end() ? nullptr : found->second.get();
}

void SourceSettings::retire(const Key& key)
{
    if (auto entry = m_settings.extract(complete(key))) m_retired.push_back(std::move(entry.mapped()));
}
