#include "Doldraven/Manager/Camera/Camera.h"
#include "Doldraven/Manager/Camera/CameraHub.h"
#include "Doldraven/Manager/Camera/CameraSource.h"
#include "Doldraven/Manager/DeviceManager.h"
#include "Doldraven/Manager/Graph/SdkGraph.h"
#include "Doldraven/Manager/Graph/SourceCallbacks.h"
#include "platform/products/special.h"
#include "ui/AutoLogger.h"
#include <qvxsdk/Device/Controller/QvxQVXDeviceController.h>
#include <qvxsdk/Source/Controller/QvxSourceController.h>

using namespace QVXSDK;
using namespace std::chrono_literals;

namespace {

constexpr std::chrono::milliseconds RetryInterval = 3s;
// A card that changes its mode is there again some seconds before it can be opened.
constexpr int RefusalsOfRestartingCard = 4;

// A device that the capability table does not list can do nothing special.
DeviceInfoPtr capabilitiesOf(const QString& deviceId)
{
    static const auto none =
        std::make_shared<const DeviceInfoController>(QString(), QVariantMap(), QString());
    const DeviceInfoPtr info = DeviceManager::singleton()->getDeviceInfoController(deviceId, true);
    return info ? info : none;
}

} // namespace

Camera::Camera(CameraHub& hub, const QString& deviceId) : m_hub(hub), m_deviceId(deviceId)
{
    m_retry.setSingleShot(true);
    m_retry.setInterval(RetryInterval);
    m_retry.callOnTimeout(this, [this] { reopen(); });
}

const Source::Controller::QvxVideoSourceController* Camera::controller(Graph::QvxGraph& graph, int sourceId)
{
    return dynamic_cast<const Source::Controller::QvxVideoSourceController*>(
        graph.getSourceController(sourceId));
}

// Sources

void Camera::join(CameraSource& source, bool wasCopy)
{
    m_sources.append(&source);
    // While the scenes load, the stored main source may still come.
    if (!m_main && !FillId::isCopy(source.id()) && !(wasCopy && m_hub.isLoading())) m_main = &source;
    scheduleOpening();
}

void Camera::leave(CameraSource& source, bool bequeath)
{
    m_sources.removeOne(&source);
    if (&source == m_main) {
        m_main = nullptr;
        m_yieldToPartner = false;
        m_refusals = 0;
        if (bequeath) chooseMainSource();
        if (m_main) m_main->inheritEffects(source);
        close(Waiting);
    }
    if (m_sources.isEmpty()) emit m_hub.released(m_deviceId);
}

void Camera::chooseMainSource()
{
    const auto heir = std::ranges::find_if(
        m_sources, [](const CameraSource* source) { return !FillId::isCopy(source->id()); });
    if (heir != m_sources.end()) m_main = *heir;
}

// A source may leave while another one is refreshed, because refreshing emits signals.
void Camera::setState(State state)
{
    m_state = state;
    for (CameraSource* source : QList(m_sources))
        if (m_sources.contains(source)) source->refresh();
}

// Opening and closing

// Deferred, so that deleting all scenes does not hand the device from one to the next.
void Camera::scheduleOpening()
{
    QMetaObject::invokeMethod(this, &Camera::openIfReady, Qt::QueuedConnection);
}

void Camera::openIfReady()
{
    if (m_state != Waiting || m_closing > 0) return;
    if (!m_main && !m_hub.isLoading()) chooseMainSource();
    if (!m_main) return;
    if (!DeviceManager::singleton()->findVideoDevice(m_deviceId)) return setState(Failed);

    m_graph = m_main->graph();
    m_info = capabilitiesOf(m_deviceId);
    m_workerSourceId = std::make_shared<int>(-1);
    m_receiver = std::make_unique<QObject>();
    m_lostWhileOpening.clear();
    const SourceCallbacks* const callbacks = &m_graph->callbacks();
    connect(
        callbacks, &SourceCallbacks::sourceLost, m_receiver.get(), [this](int id) { onSourceLost(id); },
        Qt::QueuedConnection);
    connect(
        callbacks, &SourceCallbacks::fpsMeasured, m_receiver.get(),
        [this](int id, double fps) { onFpsMeasured(id, fps); }, Qt::QueuedConnection);

    const CaptureRules::Request wanted = request(*m_info);
    m_signal = wanted.signal;
    m_graph->post(
        [graph = m_graph.get(), id = m_deviceId, info = m_info, wanted,
         sourceId = m_workerSourceId](Graph::QvxGraph&) {
            const OpenedCamera opened = openCamera(*graph, id, *info, wanted);
            *sourceId = opened.sourceId;
            return opened;
        },
        m_receiver.get(), [this](const OpenedCamera& opened) { prepare(opened); });
    setState(Opening);
}

// The receivers of prepared() queue the camera's effects, so it is never seen without them.
void Camera::prepare(const OpenedCamera& opened)
{
    if (opened.result != SUCCESS) return onOpened(opened);
    emit m_hub.prepared(opened.sourceId, m_main->graphId(), m_deviceId, opened.mode.resolution);
    if (m_state != Opening) return;
    m_graph->post([opened](Graph::QvxGraph&) { return opened; }, m_receiver.get(),
                  [this](const OpenedCamera& ready) { onOpened(ready); });
}

void Camera::onOpened(const OpenedCamera& opened)
{
    if (opened.result != SUCCESS || m_lostWhileOpening.contains(opened.sourceId)) {
        close(Failed);
        if (opened.result != DEVICE_NOT_OPENED) return;
        // No event tells when the other program lets go of the device.
        m_retry.start();
        if (m_main && ++m_refusals == (m_info->bWaitRelink ? RefusalsOfRestartingCard : 1))
            m_hub.reportOccupied(m_main->settings().getDeviceName(), m_deviceId);
        return;
    }
    m_opened = opened;
    m_fpsInfo = {};
    m_refusals = 0;
    m_sinceOpened.start();
    setState(Open);
    if (m_state != Open) return;
    emit m_hub.opened(m_deviceId);
    if (m_info->bIsCaptureCard) followHdr(m_signal.hdr);
    onSignalChanged(); // it may have changed while the device was opening
}

void Camera::close(State next)
{
    const bool wasOpen = m_state == Open;
    const std::shared_ptr<SdkGraph> graph = std::exchange(m_graph, nullptr);
    m_receiver.reset();
    m_retry.stop();
    if (graph) ++m_closing;
    setState(next);
    scheduleOpening();
    if (!graph) return;
    // The queue is ordered, so this also closes a device that is still opening.
    graph->post([sourceId = m_workerSourceId](
                    Graph::QvxGraph& api) { return *sourceId < 0 ? SUCCESS : api.removeSource(*sourceId); },
                this,
                [this](QvxResult result) {
                    if (result != SUCCESS) UI_LOG(Error) << "removeSource fail, result =" << result;
                    --m_closing;
                    openIfReady();
                });
    if (wasOpen) emit m_hub.closed(m_deviceId);
}

void Camera::reopen(bool yieldToPartner)
{
    m_yieldToPartner = yieldToPartner;
    close(Waiting);
}

bool Camera::setMode(const CaptureMode& mode)
{
    if (!m_main) return false;
    m_main->storeMode(mode);
    reopen();
    return true;
}

// Events

void Camera::onArrived()
{
    if (m_state != Open) reopen();
}

void Camera::onRemoved()
{
    m_refusals = 0;
    if (m_main) close(Failed);
}

void Camera::onSourceLost(int sourceId)
{
    if (m_state == Opening) m_lostWhileOpening.append(sourceId);
    if (m_state != Open || sourceId != m_opened.sourceId) return;
    UI_LOG(Error) << "device =" << m_deviceId << "SOURCE_EVENT_ERROR";
    close(Failed);
    // A device that fails right after opening would make the scene flicker at every attempt.
    if (m_sinceOpened.hasExpired(RetryInterval.count())) m_retry.start();
}

void Camera::onFpsMeasured(int sourceId, double fps)
{
    if (m_state != Open || sourceId != m_opened.sourceId) return;
    m_fpsInfo.fps = QString::number(fps, 'f', 2);
    emit m_hub.fpsMeasured(m_deviceId);
}

void Camera::onSignalChanged()
{
    if (m_state != Open) return;
    const InputSignal now = signal(), before = std::exchange(m_signal, now);
    if (now.hdr != before.hdr) followHdr(now.hdr);
    if (!m_info->bFixResolutionBySource || (now.size == before.size && now.rate == before.rate)) return;
    emit m_hub.inputFormatChanged();
    if (!CaptureRules::followsSignal(*m_info, isSuperSpeed())) return;
    const std::optional<CaptureMode> next = now.size.isEmpty() ? std::nullopt : chooseMode();
    if (next && (next->format != m_opened.mode.format || next->resolution != m_opened.mode.resolution)) {
        UI_LOG(Info) << "reAddDevice dev =" << m_deviceId << "signal =" << now.size << now.rate;
        reopen();
    }
}

void Camera::askAutoFraming(std::function<void()> yes)
{
    const auto* const devices = DeviceManager::singleton();
    const auto device = devices->findVideoDevice(m_deviceId);
    const DeviceControllerPtr controller = devices->getDeviceController(m_deviceId);
    if (!device || !controller || !controller->vendorController() ||
        !is(vc::products::Special::framesItself, vc::products::UsbId{device->nVid, device->nPid}))
        return;
    m_ifAutoFraming << std::move(yes);
    if (!m_askingAutoFraming) ask(*controller);
}

// One question at a time; those that come meanwhile may be about a newer state.
void Camera::ask(DeviceController& controller)
{
    m_askingAutoFraming = true;
    controller.post(
        [](DeviceController& camera) {
            bool on = false;
            return camera.vendorController()->getAutoFramingMode(on) == SUCCESS && on;
        },
        this,
        [this, asked = m_ifAutoFraming.size()](bool on) {
            m_askingAutoFraming = false;
            const QList<std::function<void()>> waiting = std::exchange(m_ifAutoFraming, {});
            for (qsizetype i = 0; i < waiting.size(); ++i)
                if (on)
                    waiting[i]();
                else if (i >= asked)
                    askAutoFraming(waiting[i]);
        });
}

void Camera::followHdr(bool hdr)
{
    m_fpsInfo.hdr = hdr;
    if (m_opened.mode.format == VIDEO_FORMAT_P010 && !m_opened.hdrPassThrough) {
        m_graph->post([sourceId = m_opened.sourceId, hdr](Graph::QvxGraph& api) {
            const auto* const camera = controller(api, sourceId);
            QvxFeature<Graph::HDR::QvxHDRToneMapping> toneMapping;
            if (!camera || camera->getHDR2SDR(toneMapping) != SUCCESS || toneMapping.mEnabled == hdr) return;
            toneMapping.mEnabled = hdr;
            if (const QvxResult result = camera->setHDR2SDR(toneMapping); result != SUCCESS)
                UI_LOG(Error) << "setHDR2SDR fail, result =" << result;
        });
    }
    emit m_hub.hdrChanged(m_deviceId);
}

// Mode

CaptureMode Camera::mode() const
{
    if (m_state == Open) return m_opened.mode;
    return chooseMode().value_or(m_main ? m_main->storedMode() : CaptureMode());
}

std::optional<CaptureMode> Camera::chooseMode() const
{
    DeviceManager::VideoDevice device;
    if (!m_main || DeviceManager::getVideoSourceDeviceExpandedFps(m_deviceId, device) != SUCCESS)
        return std::nullopt;
    const DeviceInfoPtr info = capabilitiesOf(m_deviceId);
    return CaptureRules::choose(device, *info, request(*info));
}

CaptureRules::Offer Camera::offer(const CaptureMode* wanted) const
{
    DeviceManager::VideoDevice device;
    if (DeviceManager::getVideoSourceDeviceExpandedFps(m_deviceId, device) != SUCCESS) return {};
    const DeviceInfoPtr info = capabilitiesOf(m_deviceId);
    CaptureRules::Request current = request(*info);
    current.stored = m_state == Open ? m_opened.mode : CaptureRules::choose(device, *info, current);
    return CaptureRules::offer(device, *info, current, wanted ? *wanted : current.stored);
}

CaptureRules::Request Camera::request(const DeviceInfoController& info) const
{
    return {.stored = m_main ? m_main->storedMode() : CaptureMode(),
            .signal = signal(),
            .hdrGraph = m_main && m_main->graph()->api().getGraphFeature().mVideo.mValue.mHDR.mEnabled,
            .superSpeed = isSuperSpeed(),
            .partnerIsLarge = m_hub.largePartnerOf(info) != nullptr,
            .yieldToPartner = m_yieldToPartner};
}

bool Camera::isSuperSpeed() const
{
    const auto device = DeviceManager::singleton()->findVideoDevice(m_deviceId);
    return device && device->isSuperSpeed();
}

InputSignal Camera::signal() const
{
    const DeviceControllerPtr device = DeviceManager::singleton()->getDeviceController(m_deviceId);
    DeviceController::StateInfo state;
    if (!device || !device->vendorController() || !device->getDeviceSourceStateInfo(state) ||
        !state.signalPresent)
        return {};
    return {{state.width, state.height},
            state.frameRate,
            state.dynamicRange == Device::Controller::DYNAMIC_RANGE_HDR};
}
