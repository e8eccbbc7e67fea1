#include "Doldraven/Manager/Camera/CameraSources.h"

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
    return true;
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
