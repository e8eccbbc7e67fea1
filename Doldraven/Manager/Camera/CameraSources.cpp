#include "Doldraven/Manager/Camera/CameraSources.h"
#include "Doldraven/Manager/DeviceManager.h"

// Fill copies go before their camera, so that they are not given stand-ins first.
CameraSources::~CameraSources()
{
    while (!m_cameras.empty()) m_cameras.extract(std::prev(m_cameras.end()));
}

bool CameraSources::add(const QString& id)
{
    if (id.isEmpty() || m_sources.records().contains(id)) return false;
    if (FillId::isCopy(id) && !contains(withoutFillModeSuffix(id))) return false;
    // The source is listed before it announces its record.
    (m_cameras[id] = std::make_unique<CameraSource>(m_sources, id))->refresh();
    if (!FillId::isCopy(id)) restoreFillCopiesOf(id);
    return true;
}

// They have kept their settings if the camera was only removed to be opened again.
void CameraSources::restoreFillCopiesOf(const QString& id)
{
    const auto& [profile, graphId] = m_sources.settings();
    for (const QString& copyId : {FillId::first(id), FillId::second(id)}) {
        const DeviceSettingController* const stored =
            DeviceManager::singleton()->checkDeviceSettingExist("Video", copyId, profile, graphId);
        if (stored && stored->getSceneChildType() == GRAPH_SOURCE_VIDEO_DEVICE) add(copyId);
    }
}

bool CameraSources::remove(const QString& id, bool deleteSetting, bool notify)
{
    if (!contains(id)) return false;
    const auto entry = m_cameras.extract(id);
    remove(FillId::first(entry.key()), deleteSetting, notify);
    remove(FillId::second(entry.key()), deleteSetting, notify);
    entry.mapped()->remove(deleteSetting, notify);
    return true;
}

// The ids are sorted, so a camera comes before its fill copies.
bool CameraSources::restoreOneOf(const QStringList& storedIds)
{
    return std::ranges::any_of(storedIds, [this](const QString& id) {
        return !contains(id) &&
               m_sources.settings().video(id).getSceneChildType() == GRAPH_SOURCE_VIDEO_DEVICE && add(id);
    });
}
