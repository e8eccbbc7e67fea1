#include "Doldraven/Manager/Graph/GraphSettings.h"
#include "Doldraven/Manager/DeviceManager.h"

DeviceSettingController& GraphSettings::get(const QString& kind, const QString& childId) const
{
    return *DeviceManager::singleton()->getDeviceSetting(kind, childId, profile, graphId);
}
