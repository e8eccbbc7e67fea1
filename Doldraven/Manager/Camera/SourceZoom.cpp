#include "Doldraven/Manager/Camera/SourceZoom.h"
#include "Doldraven/Manager/Camera/CameraHub.h"
#include "Doldraven/Manager/Camera/FramingRules.h"
#include "Doldraven/Manager/Graph/SourceEvents.h"
#include "Doldraven/Util/Settings/GlobalSettingController.h"

using namespace QVXSDK;

namespace {

constexpr int WholePicture = 100;

QPointF middleOf(const GraphVideoSourceInfo& record)
{
    return {record.nWidth * 0.5, record.nHeight * 0.5};
}

} // namespace

bool SourceZoom::position(int sourceId, int& zoom, QPointF& center) const
{
    const QString deviceId = m_sources.layout().deviceIdOf(sourceId);
    if (deviceId.isEmpty()) return false;
    const DeviceSettingController& settings = m_sources.settings().video(deviceId);
    zoom = int(settings.getZoomSize());
    center = settings.getEptzPos();
    return true;
}

bool SourceZoom::update(int sourceId, int zoom, QPointF move)
{
    const auto record = zoomable(sourceId);
    const auto overlay = record ? m_sources.layout().read(sourceId) : std::nullopt;
    if (!overlay || zoom < WholePicture) return false;
    const QPointF center =
        FramingRules::pan({record->nWidth, record->nHeight}, zoom,
                          m_sources.settings().video(record->strDeviceId).getEptzPos(), move, overlay->mFlip);
    if (!show(*record, *overlay, zoom, center)) return false;
    if (zoom > WholePicture && move.isNull()) yieldToAutoFraming(record->strDeviceId);
    return true;
}

bool SourceZoom::restore(int sourceId)
{
    const auto record = zoomable(sourceId);
    auto overlay = record ? m_sources.layout().read(sourceId) : std::nullopt;
    if (!overlay) return false;
    const auto* const global = GlobalSettingController::getInstance();
    const bool turn = record->nSourceType == GRAPH_SOURCE_VIDEO_DEVICE &&
                      global->getIsPortraitMode(global->getCurrentProfile());
    if (turn != OverlayRules::isQuarterTurn(overlay->mFlip))
        SourceLayout::setRect(*overlay, FramingRules::turned(SourceLayout::rectOf(*overlay)));
    overlay->mFlip = turn ? Graph::FLIP_METHOD_CLOCKWISE : Graph::FLIP_METHOD_NONE;
    if (!show(*record, *overlay, WholePicture, middleOf(*record))) return false;
    m_sources.layout().store(record->strDeviceId, *overlay);
    return true;
}

// A fill mode owns the crop.
std::optional<GraphVideoSourceInfo> SourceZoom::zoomable(int sourceId) const
{
    const QString deviceId = m_sources.layout().deviceIdOf(sourceId);
    if (deviceId.isEmpty() || m_sources.settings().video(deviceId).getFillMode() != FILL_MODE_OFF)
        return std::nullopt;
    return m_sources.records()[deviceId];
}

bool SourceZoom::show(const GraphVideoSourceInfo& record, SourceLayout::Overlay overlay, int zoom,
                      QPointF center)
{
    SourceLayout::setCrop(overlay,
                          OverlayRules::zoomCrop({record.nWidth, record.nHeight}, float(zoom), center));
    if (!m_sources.layout().apply(record.nSourceId, overlay)) return false;
    DeviceSettingController& settings = m_sources.settings().video(record.strDeviceId);
    settings.setZoomSize(float(zoom));
    settings.setEptzPos(center);
    return true;
}

void SourceZoom::yieldToAutoFraming(const QString& deviceId)
{
    CameraHub::instance().camera(deviceId).askAutoFraming([sources = QPointer(&m_sources), deviceId] {
        if (sources &&
            SourceZoom(*sources).update(sources->records().value(deviceId).nSourceId, WholePicture, {}))
            emit SourceEvents::singleton()->resized();
    });
}
