#include "Doldraven/mainwindow/Scenes/FirstCamera.h"
#include "Doldraven/Manager/CSceneManager.h"
#include "Doldraven/Manager/DeviceManager.h"
#include "Doldraven/Manager/Virtual/VirtualDevices.h"
#include "Doldraven/UiController/VideoEffects/VideoPluginCoordinator.h"
#include "Doldraven/Util/Settings/GlobalSettingController.h"

namespace {

constexpr std::chrono::seconds AudioWait{10};

bool isOwnVirtualCamera(const VideoDeviceInfo& device)
{
    return VirtualDevices::isOwnCamera(device.strName);
}

// The first capture card, else the first of the maker's cameras, else the last camera on USB or PCI, else
// any, such as that of another program. Of several cameras in one device it is the first.
std::optional<VideoDeviceInfo> chooseDevice()
{
    QList<VideoDeviceInfo> devices = DeviceManager::singleton()->getAllVideoDeviceList();
    devices.removeIf(isOwnVirtualCamera);
    if (devices.isEmpty()) return std::nullopt;
    const VideoDeviceInfo any = devices.first();
    devices.removeIf([](const VideoDeviceInfo& device) { return device.nVid == 0; });
    for (const VideoDeviceInfo& device : devices)
        if (device.pInfo->bIsCaptureCard) return device;
    for (const VideoDeviceInfo& device : devices)
        if (device.pInfo->flag("SupportDevice_Global")) return device;
    if (devices.isEmpty()) return any;
    return *std::ranges::find(devices, devices.last().strContainerId, &VideoDeviceInfo::strContainerId);
}

// The camera fills the height of the portrait canvas, in the middle.
void addToTwin(CGraphManager& twin, const QString& deviceId)
{
    if (!twin.addDeviceToGraph(deviceId)) return;
    QList<OrderedSourceInfo> sources;
    twin.getOrderedOverlayInfo(sources);
    OrderedSourceInfo& source = *std::ranges::find(sources, deviceId, &OrderedSourceInfo::strDeviceId);
    const GraphVideoSourceInfo record = twin.videoSources().value(deviceId);
    const QSize canvas = twin.canvasSize();
    const int width = qRound(double(record.nWidth) * canvas.height() / record.nHeight);
    source.overlayInfo.mSize = {width, canvas.height()};
    source.overlayInfo.mX = (canvas.width() - width) / 2;
    source.overlayInfo.mY = 0;
    twin.setVideoOverlayInfo(source.nSourceId, source.overlayInfo, deviceId, true);
}

} // namespace

FirstCamera::FirstCamera()
{
    connect(DeviceManager::singleton(), &DeviceManager::deviceChange_AfterDeviceControllerInit, this,
            [this](bool insert, auto, const QString& id) {
                if (insert) addPendingAudio();
                const auto device = DeviceManager::singleton()->findVideoDevice(id);
                if (m_waitingProfile != GlobalSettingController::getInstance()->getCurrentProfile() ||
                    !insert || !device || !device->pInfo || !device->pInfo->bSupportRegion ||
                    isOwnVirtualCamera(*device))
                    return;
                m_waitingProfile.reset();
                forceAddOneDevice(*device);
            });
}

void FirstCamera::addOrWait()
{
    const auto* const global = GlobalSettingController::getInstance();
    if (global->getIsVoiceMode(global->getCurrentProfile())) return;
    const std::optional<VideoDeviceInfo> device = chooseDevice();
    if (device)
        forceAddOneDevice(*device);
    else
        m_waitingProfile = global->getCurrentProfile();
}

void FirstCamera::forceAddOneDevice(const VideoDeviceInfo& device)
{
    CSceneManager* const manager = CSceneManager::singleton();
    CGraphManager* const scene = manager->getMainGraph();
    CGraphManager* const twin = manager->getMainGraphVertical();
    const auto isEmpty = [](const CGraphManager* half) { return !half || half->videoSources().isEmpty(); };
    if (!scene || !isEmpty(scene) || !isEmpty(twin) || !scene->addDeviceToGraph(device.strId)) return;
    if (twin) addToTwin(*twin, device.strId);
    manager->setCurrentVideoDeviceId(device.strId);
    if (device.pInfo && device.pInfo->bDefaultNoiseReduce)
        VideoPluginCoordinator::singleton()->forceDefaultDeNoise(scene->graphId(), device.strId);

    if (!device.pInfo || !device.pInfo->bDefaultAddAudio) return;
    m_pendingAudio = {scene->graphId(), device.strId, device.pInfo->bIsCaptureCard,
                      QDeadlineTimer(AudioWait)};
    addPendingAudio();
}

void FirstCamera::addPendingAudio()
{
    CSceneManager* const manager = CSceneManager::singleton();
    CGraphManager* const scene = manager->getGraph(m_pendingAudio.graphId);
    if (m_pendingAudio.deadline.hasExpired() || !scene ||
        !scene->videoSources().contains(m_pendingAudio.cameraId))
        return;
    QString containerId, audioId;
    const bool unused = manager->findPairAudioDevice(m_pendingAudio.cameraId, containerId, audioId);
    if (audioId.isEmpty()) return;
    const PendingAudio audio = std::exchange(m_pendingAudio, {});
    if (!unused) return;
    // The arrival that brought us here has yet to reach the scene, in this pass of the event loop.
    scene->setForceAddOneDevice(true);
    QMetaObject::invokeMethod(
        scene, [scene] { scene->setForceAddOneDevice(false); }, Qt::QueuedConnection);
    if (manager->addPairedAudio(audio.graphId, audio.cameraId) && audio.monitor)
        scene->forceMonitorAudioDevice(audioId);
}
