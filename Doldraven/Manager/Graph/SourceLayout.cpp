#include "Doldraven/Manager/Graph/SourceLayout.h"
#include "ui/AutoLogger.h"

using namespace QVXSDK;
using namespace QVXSDK::Graph;

namespace {

constexpr int Opaque = 100;

// The fill mode's crop while one is on, else the zoom window.
void fillOverlayCrop(DeviceSettingController& settings, QSize size, SourceLayout::Overlay& overlay)
{
    if (settings.getFillMode() != 0) {
        settings.getCropRange(overlay.mCropTop, overlay.mCropLeft, overlay.mCropRight, overlay.mCropBottom);
        return;
    }
    SourceLayout::setCrop(overlay,
                          OverlayRules::zoomCrop(size, settings.getZoomSize(), settings.getEptzPos()));
}

// Whether the source is drawn for its canvas, so that it fits one of another shape without being distorted.
bool followsCanvas(GRAPH_SOURCE_TYPE type)
{
    switch (type) {
    case GRAPH_SOURCE_TEXT:
        return true;
    case GRAPH_SOURCE_VIDEO_DEVICE:
    case GRAPH_SOURCE_WINDOW:
    case GRAPH_SOURCE_IMAGE:
    case GRAPH_SOURCE_MONITOR:
    case GRAPH_SOURCE_AUDIO_DEVICE:
    case GRAPH_SOURCE_DESKTOP_AUDIO:
        break;
    }
    return false;
}

// More than rounding explains. An unknown size has any shape.
bool hasOtherShape(QSize before, QSize now)
{
    const double one = double(before.width()) * now.height(), other = double(now.width()) * before.height();
    return !before.isEmpty() && std::abs(one - other) > std::max(one, other) / 100;
}

QList<int> zOrdersOf(const QList<OrderedSourceInfo>& sources)
{
    QList<int> zOrders;
    for (const OrderedSourceInfo& source : sources) zOrders.append(source.overlayInfo.mZOrder);
    return zOrders;
}

} // namespace

SourceLayout::SourceLayout(QvxGraph& graph, QSize canvas, GraphSettings settings, const Records& records)
    : m_graph(graph), m_canvas(canvas), m_settings(std::move(settings)), m_records(records)
{
}

QRect SourceLayout::rectOf(const Overlay& overlay)
{
    return {overlay.mX, overlay.mY, overlay.mSize.mWidth, overlay.mSize.mHeight};
}

void SourceLayout::setRect(Overlay& overlay, QRect rect)
{
    overlay.mX = rect.x();
    overlay.mY = rect.y();
    overlay.mSize = {rect.width(), rect.height()};
}

void SourceLayout::setCrop(Overlay& overlay, QMargins crop)
{
    overlay.mCropLeft = crop.left();
    overlay.mCropTop = crop.top();
    overlay.mCropRight = crop.right();
    overlay.mCropBottom = crop.bottom();
}

void SourceLayout::cropPlaceholder(Overlay& overlay)
{
    constexpr QSize Placeholder(640, 360); // build_fail.png
    const QSize drawn = rectOf(overlay).size();
    setCrop(overlay,
            OverlayRules::shapeCrop(Placeholder,
                                    OverlayRules::isQuarterTurn(overlay.mFlip) ? drawn.transposed() : drawn));
}

QString SourceLayout::deviceIdOf(int sourceId) const
{
    const auto found = std::ranges::find(m_records, sourceId, &GraphVideoSourceInfo::nSourceId);
    return sourceId < 0 || found == m_records.end() ? QString() : found->strDeviceId;
}

QList<OrderedSourceInfo> SourceLayout::ordered() const
{
    QList<OrderedSourceInfo> sources;
    for (const GraphVideoSourceInfo& record : m_records)
        sources.append({read(record.nSourceId).value_or(Overlay()), record.strDeviceName, record.nSourceId,
                        record.strDeviceId, record.nSourceType});
    std::ranges::stable_sort(sources, {}, [](const auto& source) { return source.overlayInfo.mZOrder; });
    return sources;
}

SourceLayout::Overlay SourceLayout::initialOverlay(const QString& deviceId, QSize size) const
{
    Overlay overlay = stored(deviceId, size);
    // A fill band may be narrower than anything that a user can drag.
    if (!FillId::isCopy(deviceId)) setRect(overlay, OverlayRules::clamp(rectOf(overlay), m_canvas));
    return overlay;
}

SourceLayout::Overlay SourceLayout::stored(const QString& deviceId, QSize size) const
{
    Overlay overlay = storedAppearance(deviceId, size);
    const qsizetype others = m_records.size() - m_records.contains(deviceId);
    const QRect firstPlace = OverlayRules::cascade(OverlayRules::fit(size, m_canvas), m_canvas, others);
    setRect(overlay, storedRect(deviceId).value_or(firstPlace));
    return overlay;
}

SourceLayout::Overlay SourceLayout::replacementOverlay(int oldSourceId, const QString& deviceId,
                                                       QSize size) const
{
    const std::optional<Overlay> old = read(oldSourceId);
    if (!old) return initialOverlay(deviceId, size);
    Overlay overlay = storedAppearance(deviceId, size);
    overlay.mZOrder = old->mZOrder;
    const QRect centered = OverlayRules::centeredOn(rectOf(*old), size);
    setRect(overlay, OverlayRules::clamp(storedRect(deviceId).value_or(centered), m_canvas));
    return overlay;
}

void SourceLayout::store(const QString& deviceId, const Overlay& overlay) const
{
    DeviceSettingController& settings = m_settings.video(deviceId);
    settings.setOrder(overlay.mZOrder);
    settings.setRotateFlipMode(overlay.mFlip);
    // An unchanged rectangle keeps the canvas size it was stored for, so that rounding does not add up. Nor
    // does a canvas that a source is too small for change the place on the former one.
    const QRect rect = rectOf(overlay);
    const std::optional<QRect> stored = storedRect(deviceId);
    if (stored && (rect == *stored || rect == OverlayRules::clamp(*stored, m_canvas))) return;
    if (stored && rect.size() != stored->size()) settings.setUncutScale({1, 1});
    settings.setPosition(rect, m_canvas);
}

void SourceLayout::forget(const QString& deviceId)
{
    m_settings.video(deviceId).removeSetting();
}

bool SourceLayout::write(int sourceId, Overlay& overlay, QString deviceId, bool save)
{
    if (deviceId.isEmpty()) deviceId = deviceIdOf(sourceId);
    if (deviceId.isEmpty() || rectOf(overlay).isEmpty()) return false;
    setRect(overlay, OverlayRules::clamp(rectOf(overlay), m_canvas));
    if (!apply(sourceId, overlay)) return false;
    if (save) store(deviceId, overlay);
    return true;
}

bool SourceLayout::reload(const QString& deviceId, int sourceId)
{
    if (!read(sourceId)) return false;
    const GraphVideoSourceInfo record = m_records.value(deviceId);
    Overlay overlay = stored(deviceId, {record.nWidth, record.nHeight});
    return write(sourceId, overlay, deviceId, true);
}

bool SourceLayout::setHidden(const QString& deviceId, bool hidden)
{
    const int sourceId = m_records.value(deviceId).nSourceId;
    std::optional<Overlay> overlay = read(sourceId);
    if (!overlay) return false;
    overlay->mAlpha = hidden ? 0 : Opaque;
    if (!apply(sourceId, *overlay)) return false;
    m_settings.video(deviceId).setSourceHide(hidden);
    return true;
}

void SourceLayout::resize(const QString& deviceId, QSize before, QSize now)
{
    DeviceSettingController& settings = m_settings.video(deviceId);
    settings.setLastResolution(now);
    if (before == now) return;
    const std::optional<QRect> rect = storedRect(deviceId);
    if (rect && settings.getFillMode() != FILL_MODE_FILL && !FillId::isCopy(deviceId))
        if (const QRect fitted = resized(deviceId, *rect, before, now); fitted != *rect)
            settings.setPosition(fitted, m_canvas);
    if (before.isEmpty()) return;
    const auto x = [&](auto value) { return value * now.width() / before.width(); };
    const auto y = [&](auto value) { return value * now.height() / before.height(); };
    int top = 0, left = 0, right = 0, bottom = 0;
    settings.getCropRange(top, left, right, bottom);
    settings.setCropRange(y(top), x(left), x(right), y(bottom));
    settings.setEptzPos({x(settings.getEptzPos().x()), y(settings.getEptzPos().y())});
}

QRect SourceLayout::resized(const QString& deviceId, QRect rect, QSize before, QSize now) const
{
    DeviceSettingController& settings = m_settings.video(deviceId);
    const auto type = GRAPH_SOURCE_TYPE(settings.getSceneChildType());
    const bool turned = OverlayRules::isQuarterTurn(settings.getRotateFlipMode());
    const QSize natural = turned ? now.transposed() : now;
    if (type == GRAPH_SOURCE_VIDEO_DEVICE) return OverlayRules::withAspectOf(rect, natural);
    // A user may have stretched a picture, but not the one that its file holds now.
    if (type == GRAPH_SOURCE_IMAGE && hasOtherShape(before, now)) return OverlayRules::fitInto(natural, rect);
    if (type != GRAPH_SOURCE_WINDOW && type != GRAPH_SOURCE_MONITOR) return rect;

    const QPointF scale = settings.getUncutScale();
    const QSizeF uncut(rect.width() * scale.x(), rect.height() * scale.y());
    const QSizeF wanted = type == GRAPH_SOURCE_WINDOW
                              ? OverlayRules::rescale(uncut, before, now, turned)
                              : OverlayRules::withAspectOf({rect.topLeft(), uncut.toSize()}, natural).size();
    const QSize drawn = OverlayRules::stopAtEdge(wanted, rect, m_canvas);
    settings.setUncutScale({wanted.width() / drawn.width(), wanted.height() / drawn.height()});
    return {rect.topLeft(), drawn};
}

bool SourceLayout::reorder(const OverlayRules::Moves& moves, bool save)
{
    QList<OrderedSourceInfo> sources = ordered();
    const std::optional<QList<int>> order = OverlayRules::reorder(zOrdersOf(sources), moves);
    if (!order) return false;
    int zOrder = 0;
    for (const int index : *order) {
        OrderedSourceInfo& source = sources[index];
        source.overlayInfo.mZOrder = ++zOrder;
        if (!apply(source.nSourceId, source.overlayInfo)) return false;
        if (save) store(source.strDeviceId, source.overlayInfo);
    }
    return true;
}

bool SourceLayout::arrangeCompanions(int mainSourceId, int firstId, int secondId, bool save)
{
    const QList<OrderedSourceInfo> sources = ordered();
    const auto indexOf = [&](int sourceId) {
        const auto found = std::ranges::find(sources, sourceId, &OrderedSourceInfo::nSourceId);
        return sourceId < 0 || found == sources.end() ? -1 : int(found - sources.begin());
    };
    const int main = indexOf(mainSourceId), first = indexOf(firstId), second = indexOf(secondId);
    if (main < 0 || (firstId >= 0 && first < 0) || (secondId >= 0 && second < 0)) return false;
    return reorder(OverlayRules::companionMoves(zOrdersOf(sources), main, first, second), save);
}

std::optional<SourceLayout::Overlay> SourceLayout::read(int sourceId) const
{
    if (const auto known = m_known.constFind(sourceId); known != m_known.cend()) return *known;
    Overlay overlay;
    if (m_graph.getVideoOverlayInfo(sourceId, overlay) != SUCCESS) return std::nullopt;
    return m_known[sourceId] = overlay;
}

bool SourceLayout::apply(int sourceId, Overlay overlay)
{
    const SourceState state = m_records.value(deviceIdOf(sourceId)).state();
    if (state == SourceState::Missing) cropPlaceholder(overlay);
    if (state == SourceState::Opening)
        setCrop(overlay, {}); // the stored crop is in pixels of the real source
    const QvxResult result = m_graph.setVideoOverlayInfo(sourceId, overlay);
    m_known.removeIf([this](const auto& known) { return deviceIdOf(known.key()).isEmpty(); });
    if (result == SUCCESS)
        m_known[sourceId] = overlay;
    else
        UI_LOG(Error) << "setVideoOverlayInfo fail, result =" << result;
    return result == SUCCESS;
}

std::optional<QRect> SourceLayout::storedRect(const QString& deviceId) const
{
    const DeviceSettingController& settings = m_settings.video(deviceId);
    const QRectF stored = settings.getPosition(m_canvas);
    const QRect rect(int(stored.x()), int(stored.y()), int(stored.width()), int(stored.height()));
    if (rect.isEmpty()) return std::nullopt;
    // The parts of a fill mode take the shape of the canvas, too.
    const bool takesShape = followsCanvas(GRAPH_SOURCE_TYPE(settings.getSceneChildType())) ||
                            settings.getFillMode() != FILL_MODE_OFF || FillId::isCopy(deviceId);
    return takesShape ? rect : OverlayRules::withoutStretch(rect, settings.getPositionCanvas(), m_canvas);
}

// Everything but the rectangle. A source without a stored order goes on top.
SourceLayout::Overlay SourceLayout::storedAppearance(const QString& deviceId, QSize size) const
{
    DeviceSettingController& settings = m_settings.video(deviceId);
    Overlay overlay;
    overlay.mZOrder = settings.getOrder();
    if (overlay.mZOrder < 0)
        overlay.mZOrder = m_records.isEmpty() ? 1 : ordered().last().overlayInfo.mZOrder + 1;
    overlay.mAlpha = settings.getSourceHide() ? 0 : Opaque;
    const int flip = settings.getRotateFlipMode();
    if (flip > FLIP_METHOD_NONE && flip <= FLIP_METHOD_UPPER_RIGHT_DIAGONAL)
        overlay.mFlip = QvxFlipMethod(flip);
    fillOverlayCrop(settings, size, overlay);
    return overlay;
}
