#include "Doldraven/Manager/Camera/FillModes.h"
#include "Doldraven/Manager/Camera/FramingRules.h"
#include "Doldraven/Manager/Graph/SdkGraph.h"
#include "Doldraven/Manager/Graph/SourceEvents.h"
#include "ui/AutoLogger.h"
#include <qvxsdk/Source/Controller/QvxSourceController.h>

using namespace QVXSDK;

namespace {

constexpr int DefaultBlurPercent = 50, DefaultBlurLevel = 30;

} // namespace

bool FillModes::cropAndFill(const QString& id, int percent, QRect rect)
{
    const QString deviceId = withoutFillModeSuffix(id);
    const auto overlay = enter(deviceId, FILL_MODE_FILL);
    if (!overlay) return false;
    const QMargins crop =
        FramingRules::fillCrop(sizeOf(deviceId), m_layout.canvas(), percent, overlay->mFlip);
    if (!place(deviceId, rect, crop, overlay->mFlip)) return false;
    settings(deviceId).setFillModePercentValue(percent);
    return true;
}

bool FillModes::blurFill(const QString& id)
{
    const QString deviceId = withoutFillModeSuffix(id), copyId = FillId::first(deviceId);
    const QSize canvas = m_layout.canvas();
    const auto overlay = enter(deviceId, FILL_MODE_BLUR);
    return overlay &&
           place(deviceId, FramingRules::centerColumn(shownSizeOf(deviceId), canvas), {}, overlay->mFlip) &&
           addCopy(copyId, FILL_MODE_BLUR) &&
           placeBlur(copyId, DefaultBlurPercent, DefaultBlurLevel, {{0, 0}, canvas}, true) &&
           m_layout.arrangeCompanions(sourceIdOf(deviceId), -1, sourceIdOf(copyId), true);
}

bool FillModes::placeBlur(const QString& id, int percent, int level, QRect rect, bool save)
{
    const QString deviceId = withoutFillModeSuffix(id), copyId = FillId::first(deviceId);
    if (!m_cameras.contains(copyId)) return false;
    const auto overlay = m_layout.read(sourceIdOf(deviceId));
    if (!overlay) return false;
    switchMode(copyId, FILL_MODE_BLUR);
    const QMargins crop =
        FramingRules::fillCrop(sizeOf(deviceId), m_layout.canvas(), percent, overlay->mFlip);
    if (!place(copyId, rect, crop, overlay->mFlip, save)) return false;
    settings(copyId).setBlurModePercentValue(percent);
    settings(deviceId).setBlurModePercentValue(percent);
    return setBlurLevel(copyId, level);
}

bool FillModes::setBlurLevel(const QString& id, int level)
{
    const QString deviceId = withoutFillModeSuffix(id), copyId = FillId::first(deviceId);
    if (!m_cameras.contains(copyId)) return false;
    settings(copyId).setBlurModeLevelValue(level);
    settings(deviceId).setBlurModeLevelValue(level);
    m_sources.graph()->post([sourceId = sourceIdOf(copyId), level](Graph::QvxGraph& api) {
        // A stand-in has no effects; the reference reads the stored level when it replaces it.
        const auto* const copy = dynamic_cast<const Source::Controller::QvxReferenceSourceController*>(
            api.getSourceController(sourceId));
        if (!copy) return;
        Source::Processor::QvxVideoProcessorParam effects;
        QvxResult result = copy->getVideoProcessorParam(effects);
        applyCopyBlurLevel(level, effects);
        if (result == SUCCESS) result = copy->setVideoProcessorParam(effects);
        if (result != SUCCESS) UI_LOG(Error) << "Cannot blur a fill copy, result =" << result;
    });
    return true;
}

bool FillModes::copyFill(const QString& id)
{
    const QString deviceId = withoutFillModeSuffix(id);
    const QString leftId = FillId::first(deviceId), rightId = FillId::second(deviceId);
    const QSize canvas = m_layout.canvas(), size = shownSizeOf(deviceId);
    const auto overlay = enter(deviceId, FILL_MODE_TRIPLE);
    if (!overlay || !place(deviceId, FramingRules::centerColumn(size, canvas), {}, overlay->mFlip))
        return false;
    if (FramingRules::sideBand(size, canvas, true).isEmpty()) return true; // the narrower one
    for (const QString& copyId : {leftId, rightId})
        if (!addCopy(copyId, FILL_MODE_TRIPLE) ||
            !place(copyId, FramingRules::sideBand(size, canvas, copyId == rightId), {}, overlay->mFlip))
            return false;
    return m_layout.arrangeCompanions(sourceIdOf(deviceId), sourceIdOf(leftId), sourceIdOf(rightId), true);
}

bool FillModes::leave(const QString& id)
{
    const QString deviceId = withoutFillModeSuffix(id);
    return enter(deviceId, FILL_MODE_OFF) && m_layout.reload(deviceId, sourceIdOf(deviceId));
}

// Switches the camera's layout and removes the copies of another mode. Returns its current overlay.
std::optional<SourceLayout::Overlay> FillModes::enter(const QString& deviceId, FillMode mode)
{
    if (!m_cameras.contains(deviceId)) return std::nullopt;
    for (const QString& copyId : {FillId::first(deviceId), FillId::second(deviceId)})
        if (m_cameras.contains(copyId) && settings(copyId).getFillMode() != mode)
            m_cameras.remove(copyId, true, true);
    switchMode(deviceId, mode);
    return m_layout.read(sourceIdOf(deviceId));
}

// Every layout has its own keys, but these describe the source and must not return to older values.
void FillModes::switchMode(const QString& id, FillMode mode)
{
    DeviceSettingController& stored = settings(id);
    if (stored.getFillMode() == mode) return;
    const SettingsGroup before = stored.getSetting();
    bool initialised = false;
    stored.switchFillModeConfig(mode, initialised);
    const QSize lastSize = stored.getLastResolution(); // when this layout was in use
    for (const char* key : {"Order", "IsSourceHide", "IsCopySource", "DeviceName", "CustomName", "AddAudio",
                            "AddAudioId", "LastFormat", "LastQuality", "LastResolutionW", "LastResolutionH",
                            "LastFps_Numerator", "LastFps_Denominator"})
        if (before.contains(key)) stored.getSetting().set(key, before.get(key, QString()));
    adaptLayout(m_sources, id, lastSize, stored.getLastResolution());
}

bool FillModes::addCopy(const QString& id, FillMode mode)
{
    settings(id).setIsFillModeItem(true);
    switchMode(id, mode);
    settings(id).setSourceHide(settings(withoutFillModeSuffix(id)).getSourceHide());
    if (m_cameras.contains(id)) return true;
    settings(id).setOrder(-1); // the stored one may be taken by now
    return m_cameras.add(id);
}

// Not clamped: a band may be narrower than the smallest size that a user can drag.
bool FillModes::place(const QString& id, QRect rect, QMargins crop, int flip, bool save)
{
    std::optional<SourceLayout::Overlay> overlay = m_layout.read(sourceIdOf(id));
    if (!overlay) return false;
    SourceLayout::setRect(*overlay, rect);
    SourceLayout::setCrop(*overlay, crop);
    overlay->mFlip = Graph::QvxFlipMethod(flip);
    if (!m_layout.apply(sourceIdOf(id), *overlay)) return false;
    if (save) m_layout.store(id, *overlay);
    settings(id).setCropRange(crop.top(), crop.left(), crop.right(), crop.bottom());
    emit SourceEvents::singleton()->resized();
    return true;
}

QSize FillModes::sizeOf(const QString& id) const
{
    const GraphVideoSourceInfo record = m_sources.records().value(id);
    return {record.nWidth, record.nHeight};
}

// As it appears on the canvas.
QSize FillModes::shownSizeOf(const QString& id) const
{
    const auto overlay = m_layout.read(sourceIdOf(id));
    return overlay && OverlayRules::isQuarterTurn(overlay->mFlip) ? sizeOf(id).transposed() : sizeOf(id);
}
