#include "Doldraven/Manager/Camera/CameraHub.h"
#include "Doldraven/Manager/DeviceManager.h"

CameraHub& CameraHub::instance()
{
    static CameraHub* const hub = new CameraHub;
    return *hub;
}

CameraHub::CameraHub()
{
    const DeviceManager* const devices = DeviceManager::singleton();
    connect(devices, &DeviceManager::deviceChange_AfterDeviceControllerInit, this,
            [this](bool insert, QVXSDK::Device::QvxDeviceType type, const QString& id) {
                if (type != QVXSDK::Device::DEVICE_TYPE_VIDEO_SOURCE || !m_cameras.contains(id)) return;
                insert ? camera(id).onArrived() : camera(id).onRemoved();
            });
    connect(devices, &DeviceManager::sourceStateChange, this, [this](const QString& id) {
        for (Camera* camera : openCameras(id)) camera->onSignalChanged();
    });
    connect(this, &CameraHub::opened, this, &CameraHub::lowerPartnerOf);
}

Camera& CameraHub::camera(const QString& id)
{
    const QString deviceId = withoutFillModeSuffix(id);
    std::unique_ptr<Camera>& camera = m_cameras[deviceId];
    if (!camera) camera = std::make_unique<Camera>(*this, deviceId);
    return *camera;
}

QList<Camera*> CameraHub::openCameras(const QString& deviceId) const
{
    QList<Camera*> cameras;
    for (const auto& [id, camera] : m_cameras)
        if (camera->state() == Camera::Open && (deviceId.isEmpty() || id == withoutFillModeSuffix(deviceId)))
            cameras.append(camera.get());
    return cameras;
}

Camera* CameraHub::largePartnerOf(const DeviceInfoController& info) const
{
    for (Camera* camera : openCameras())
        if (CaptureRules::arePairedInputs(info, camera->info()) &&
            camera->mode().resolution.height() > CaptureRules::PairedInputLines)
            return camera;
    return nullptr;
}

// The input that was opened last keeps its mode.
void CameraHub::lowerPartnerOf(const QString& deviceId)
{
    const Camera& opened = camera(deviceId);
    if (opened.mode().resolution.height() <= CaptureRules::PairedInputLines) return;
    Camera* const partner = largePartnerOf(opened.info());
    // An input that offers no smaller mode must not push its partner down in turn.
    if (partner && !opened.hasYielded()) partner->reopen(true);
}

void CameraHub::setLoading(bool loading)
{
    m_loading = loading;
    for (const auto& [id, camera] : m_cameras) camera->scheduleOpening();
}

void CameraHub::reportOccupied(const QString& name, const QString& deviceId)
{
    m_occupied.insert(name, deviceId);
    emit occupied();
}

QStringList CameraHub::usedDevices() const
{
    QStringList ids;
    for (const auto& [id, camera] : m_cameras)
        if (camera->mainSource()) ids.append(id);
    return ids;
}
