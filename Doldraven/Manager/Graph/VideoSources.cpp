#include "Doldraven/Manager/Graph/VideoSources.h"
#include "Doldraven/Manager/Graph/SdkGraph.h"
#include "Doldraven/Manager/Graph/SourceCallbacks.h"
#include "Doldraven/Manager/Graph/SourceEvents.h"
#include "Doldraven/Manager/Graph/TextStyle.h"
#include "Doldraven/Manager/SdkText.h"
#include "platform/paths/paths.h"
#include "ui/AutoLogger.h"
#include "ui/Background.h"
#include <qvxsdk/Source/Controller/QvxSourceController.h>

using namespace std::chrono_literals;
using namespace QVXSDK;
using namespace QVXSDK::Source;

namespace {

// Returns the source id, or -1.
int addTo(SdkGraph::QvxGraph& graph, const QvxSourceProperty& property, const SourceLayout::Overlay& overlay)
{
    int sourceId = -1;
    const QvxResult result = graph.addSource(property, overlay, sourceId);
    if (result != SUCCESS)
        UI_LOG(Error) << "addSource fail, result =" << result << "type =" << property.mType;
    return result == SUCCESS ? sourceId : -1;
}

// The sources of all graphs. GUI thread only.
QSet<const VideoSources*> allSources;

QList<WindowChoice::Taken> takenWindows()
{
    QList<WindowChoice::Taken> taken;
    for (const VideoSources* sources : std::as_const(allSources))
        for (const GraphVideoSourceInfo& record : sources->records())
            if (record.nSourceType == GRAPH_SOURCE_WINDOW && record.state() == SourceState::Open)
                taken.append({record.strDevicePath.toULongLong(), record.formerWindows});
    return taken;
}

} // namespace

VideoSources::VideoSources(std::shared_ptr<SdkGraph> graph, QSize canvas, float fps, GraphSettings settings)
    : m_graph(std::move(graph)), m_fps(fps), m_settings(std::move(settings)),
      m_layout(m_graph->api(), canvas, m_settings, m_records)
{
    const SourceCallbacks* const callbacks = &m_graph->callbacks();
    connect(callbacks, &SourceCallbacks::sourceLost, this, &VideoSources::onSourceLost, Qt::QueuedConnection);
    connect(callbacks, &SourceCallbacks::windowRenamed, this, &VideoSources::onWindowRenamed,
            Qt::QueuedConnection);
    connect(callbacks, &SourceCallbacks::sourceResized, this, &VideoSources::onResized, Qt::QueuedConnection);
    connect(ScreenShares::singleton(), &ScreenShares::changed, this, &VideoSources::onShareChanged);
    allSources.insert(this);
}

VideoSources::~VideoSources()
{
    allSources.remove(this);
}

bool VideoSources::add(const QString& deviceId, const SourceRequest& request)
{
    if (deviceId.isEmpty() || m_records.contains(deviceId)) return false;
    insert(deviceId, request, overlayFor(deviceId, request));
    return true;
}

bool VideoSources::replace(const QString& oldDeviceId, const QString& newDeviceId,
                           const SourceRequest& request)
{
    if (newDeviceId.isEmpty() || m_records.contains(newDeviceId)) return false;
    const int oldId = m_records.value(oldDeviceId).nSourceId;
    const QSize size = sizeOf(oldDeviceId, request);
    m_layout.resize(newDeviceId, {}, size);
    const auto overlay = m_layout.replacementOverlay(oldId, newDeviceId, size);
    if (m_records.contains(oldDeviceId)) forget(oldDeviceId, true, true);
    insert(newDeviceId, request, overlay);
    close(oldId); // only now, so that the mixer shows its last picture until the new source delivers one
    return true;
}

bool VideoSources::remove(const QString& deviceId, bool deleteSetting, bool notify)
{
    if (!m_records.contains(deviceId)) return false;
    close(m_records[deviceId].nSourceId);
    forget(deviceId, deleteSetting, notify);
    return true;
}

void VideoSources::forget(const QString& deviceId, bool deleteSetting, bool notify)
{
    const GraphVideoSourceInfo record = m_records.take(deviceId);
    m_shares.remove(deviceId);
    if (deleteSetting) m_layout.forget(deviceId);
    if (notify) emit removed(record.nSourceId);
}

void VideoSources::put(const GraphVideoSourceInfo& record)
{
    const bool isNew = !m_records.contains(record.strDeviceId);
    const GraphVideoSourceInfo old = std::exchange(m_records[record.strDeviceId], record);
    if (isNew)
        emit added(record.nSourceId, record.nSourceType);
    else if (old.nSourceId != record.nSourceId || old.bIsCopySource != record.bIsCopySource)
        emit rebuilt(old.nSourceId, record.nSourceId);
}

bool VideoSources::restoreOneOf(const QStringList& storedIds)
{
    for (const QString& deviceId : storedIds) {
        if (m_records.contains(deviceId)) continue;
        const auto request = storedRequest(deviceId, &CaptureTargets::list);
        if (request && add(deviceId, *request)) return true;
    }
    return false;
}

bool VideoSources::reloadText(const QString& deviceId)
{
    const auto* const controller = m_graph->api().getSourceController(m_records.value(deviceId).nSourceId);
    if (!controller || controller->mType != SOURCE_TYPE_TEXT) return false;
    const QvxResult result =
        static_cast<const Controller::QvxTextSourceController*>(controller)
            ->setTextParam(TextStyle::load(m_settings.video(deviceId)).toParam(m_layout.canvas()));
    if (result != SUCCESS) UI_LOG(Error) << "setTextParam fail, result =" << result;
    return result == SUCCESS;
}

bool VideoSources::setCursorHidden(const QString& deviceId, bool hidden)
{
    const auto* const controller = m_graph->api().getSourceController(m_records.value(deviceId).nSourceId);
    if (!controller || controller->mType != SOURCE_TYPE_SCREEN) return false;
    const QvxResult result =
        static_cast<const Controller::QvxScreenSourceController*>(controller)->setCursorState(!hidden);
    if (result != SUCCESS) UI_LOG(Error) << "setCursorState fail, result =" << result;
    if (result == SUCCESS) m_settings.video(deviceId).setHideCursor(hidden);
    return result == SUCCESS;
}

// The placeholder stays until the real source is open, so a failed attempt changes nothing.
void VideoSources::revive(const QString& deviceId, const CaptureTargets& targets)
{
    const GraphVideoSourceInfo old = m_records.value(deviceId);
    if (old.state() == SourceState::Open) return;
    if (old.nSourceType == GRAPH_SOURCE_IMAGE) return revivePicture(deviceId);
    const auto request = storedRequest(deviceId, [&] { return targets; });
    if (!request) return;
    const int sourceId = open(request->property.get(), overlayFor(deviceId, *request));
    if (sourceId < 0) return;
    replacePlaceholder(deviceId, *request, sourceId);
}

void VideoSources::replacePlaceholder(const QString& deviceId, const SourceRequest& request, int sourceId)
{
    const int oldId = m_records.value(deviceId).nSourceId;
    close(oldId);
    record(deviceId, request, sourceId, SourceState::Open);
    emit rebuilt(oldId, sourceId);
}

// Nothing here touches the file on this thread: its drive may answer late, or never.
void VideoSources::revivePicture(const QString& deviceId)
{
    const GraphVideoSourceInfo source = m_records.value(deviceId);
    if (m_slowPictures.contains(deviceId)) {
        if (source.state() == SourceState::Opening && m_slowPictures[deviceId].hasExpired())
            showPlaceholder(deviceId);
        return;
    }
    m_slowPictures[deviceId].setRemainingTime(2s);
    Background::later([path = source.strDevicePath] { return SourceRequest::pictureSize(path); }, this,
                      [=, this](QSize size) {
                          m_slowPictures.remove(deviceId);
                          if (!m_records.contains(deviceId)) return; // the user has removed it meanwhile
                          openPicture(deviceId,
                                      SourceRequest::image(source.strDeviceName, source.strDevicePath, size));
                      });
}

void VideoSources::openPicture(const QString& deviceId, const SourceRequest& request)
{
    const auto finish = [=, this](int sourceId) {
        const GraphVideoSourceInfo source = m_records.value(deviceId);
        if (source.state() == SourceState::Open) return close(sourceId); // the user has removed it meanwhile
        if (sourceId < 0) {
            if (source.state() == SourceState::Opening) showPlaceholder(deviceId);
            return;
        }
        replacePlaceholder(deviceId, request, sourceId);
        m_layout.reload(deviceId, sourceId); // … or moved it
    };
    if (!request.property) return finish(-1);
    m_graph->callbacks().subscribeToEvents(*request.property);
    m_graph->post([property = request.property, overlay = overlayFor(deviceId, request)](
                      SdkGraph::QvxGraph& api) { return addTo(api, *property, overlay); },
                  this, finish);
}

std::optional<SourceRequest>
VideoSources::storedRequest(const QString& deviceId, const std::function<CaptureTargets()>& listTargets) const
{
    const auto list = [&] {
        CaptureTargets targets = listTargets();
        targets.windows.taken = takenWindows();
        targets.windows.former = m_records.value(deviceId).formerWindows;
        return targets;
    };
    return SourceRequest::stored(m_settings.video(deviceId), list, m_layout.canvas(), m_fps);
}

QSize VideoSources::sizeOf(const QString& deviceId, const SourceRequest& request) const
{
    if (!request.size.isEmpty()) return request.size;
    const QSize last = m_settings.video(deviceId).getLastResolution();
    return last.isEmpty() ? m_layout.canvas() : last;
}

// The source may have another size than when it was last shown.
SourceLayout::Overlay VideoSources::overlayFor(const QString& deviceId, const SourceRequest& request)
{
    const QSize size = sizeOf(deviceId, request);
    m_layout.resize(deviceId, m_settings.video(deviceId).getLastResolution(), size);
    return m_layout.initialOverlay(deviceId, size);
}

// The overlay is passed with the source, so that no frame shows it in the wrong place or while it is hidden.
int VideoSources::open(QvxSourceProperty* property, const SourceLayout::Overlay& overlay)
{
    if (!property) return -1;
    m_graph->callbacks().subscribeToEvents(*property);
    return addTo(m_graph->api(), *property, overlay);
}

int VideoSources::openPlaceholder(SourceLayout::Overlay overlay)
{
    SourceLayout::cropPlaceholder(overlay);
    return openProgramImage(overlay, false);
}

int VideoSources::openBlank(SourceLayout::Overlay overlay)
{
    SourceLayout::setCrop(overlay, {});
    return openProgramImage(overlay, true);
}

int VideoSources::openProgramImage(const SourceLayout::Overlay& overlay, bool isStandIn)
{
    QvxImageSourceProperty property;
    property.mPath = toQvxWString(QString::fromStdString(vc::paths::program() / "build_fail.png"));
    property.mIsStandIn = isStandIn;
    return open(&property, overlay);
}

void VideoSources::close(int sourceId)
{
    if (sourceId < 0) return;
    if (const QvxResult result = m_graph->api().removeSource(sourceId); result != SUCCESS)
        UI_LOG(Error) << "removeSource fail, result =" << result;
}

void VideoSources::insert(const QString& deviceId, const SourceRequest& request,
                          const SourceLayout::Overlay& overlay)
{
    int sourceId = open(request.property.get(), overlay);
    SourceState state = SourceState::Open;
    if (sourceId < 0) {
        state = isExpected(deviceId, request) ? SourceState::Opening : SourceState::Missing;
        sourceId = state == SourceState::Opening ? openBlank(overlay) : openPlaceholder(overlay);
    }
    if (!request.isSlow || m_layout.storedRect(deviceId))
        m_layout.store(deviceId, overlay);
    else // the first place of a picture depends on its size
        m_settings.video(deviceId).setOrder(overlay.mZOrder);
    record(deviceId, request, sourceId, state);
    emit added(sourceId, request.type);
    if (request.isSlow) revivePicture(deviceId);
}

void VideoSources::record(const QString& deviceId, const SourceRequest& request, int sourceId,
                          SourceState state)
{
    DeviceSettingController& settings = m_settings.video(deviceId);
    const QSize size = sizeOf(deviceId, request);
    settings.setSceneChildType(request.type);
    settings.setDeviceName(request.name);
    const bool isWindow = request.type == GRAPH_SOURCE_WINDOW;
    const auto capturedWindow = [&] {
        return std::pair(settings.getDevicePath(), settings.getWindowProcessId());
    };
    const auto oldWindow = capturedWindow();
    QList<qulonglong> formerWindows = m_records.value(deviceId).formerWindows;
    request.store(settings);
    if (isWindow && !request.share && !oldWindow.first.isEmpty() && capturedWindow() != oldWindow)
        formerWindows.append(oldWindow.first.toULongLong());

    m_records[deviceId] = {.nSourceId = sourceId,
                           .strDeviceName = request.name,
                           .nWidth = size.width(),
                           .nHeight = size.height(),
                           .strDeviceId = deviceId,
                           .bBuildFail = state == SourceState::Missing,
                           .nSourceType = request.type,
                           .strDevicePath = settings.getDevicePath(),
                           .strCaptureName = isWindow ? settings.getWindowName() : settings.getMonitorName(),
                           .openedAt = QDateTime::currentDateTime(),
                           .formerWindows = formerWindows,
                           .bOpening = state == SourceState::Opening};
    m_shares[deviceId] = request.share;
}

void VideoSources::onSourceLost(int sourceId)
{
    const QString deviceId = m_layout.deviceIdOf(sourceId);
    if (deviceId.isEmpty() || m_records[deviceId].state() != SourceState::Open) return;
    if (m_records[deviceId].nSourceType == GRAPH_SOURCE_VIDEO_DEVICE) return; // see Camera
    UI_LOG(Info) << "Source lost:" << deviceId;
    showPlaceholder(deviceId);
    if (m_records.value(deviceId).nSourceType == GRAPH_SOURCE_WINDOW)
        emit SourceEvents::singleton()->windowLost(m_settings.graphId, deviceId);
}

void VideoSources::showPlaceholder(const QString& deviceId)
{
    GraphVideoSourceInfo& record = m_records[deviceId];
    const int oldId =
        std::exchange(record.nSourceId,
                      openPlaceholder(m_layout.initialOverlay(deviceId, {record.nWidth, record.nHeight})));
    record.bBuildFail = true;
    record.bOpening = false;
    close(oldId);
    emit rebuilt(oldId, record.nSourceId);
}

void VideoSources::onShareChanged(const QString& shareId)
{
    const bool isShared = ScreenShares::singleton()->get(shareId) != nullptr;
    for (const QString& deviceId : m_records.keys()) {
        if (ScreenShares::idOf(m_settings.video(deviceId)) != shareId) continue;
        if (isShared)
            revive(deviceId, {});
        else
            m_shares.remove(deviceId);
        const SourceState state = m_records[deviceId].state();
        if (state == SourceState::Opening || (!isShared && state == SourceState::Open))
            showPlaceholder(deviceId);
    }
}

bool VideoSources::isExpected(const QString& deviceId, const SourceRequest& request) const
{
    return request.isSlow ||
           ScreenShares::singleton()->isRestoring(ScreenShares::idOf(m_settings.video(deviceId)));
}

void VideoSources::onWindowRenamed(int sourceId, const QString& title)
{
    const QString deviceId = m_layout.deviceIdOf(sourceId);
    if (deviceId.isEmpty() || title.isEmpty()) return;
    m_records[deviceId].strCaptureName = title;
    m_settings.video(deviceId).setWindowName(title);
}

void VideoSources::onResized(int sourceId, QSize size)
{
    const QString deviceId = m_layout.deviceIdOf(sourceId);
    if (deviceId.isEmpty() || size.width() <= 1 || size.height() <= 1) return;
    GraphVideoSourceInfo& record = m_records[deviceId];
    const QSize oldSize(std::exchange(record.nWidth, size.width()),
                        std::exchange(record.nHeight, size.height()));
    m_layout.resize(deviceId, oldSize, size);
    m_layout.apply(sourceId, m_layout.stored(deviceId, size));
    emit SourceEvents::singleton()->resized();
}
