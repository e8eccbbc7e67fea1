#include "qvxsdk/Log/CallTrace.h"
#include "qvxsdk/VirtualDevice/Manager/DeviceTable.h"
#include "qvxsdk/VirtualDevice/VirtualCameraLink.h"
#include <qvxsdk/VirtualDevice/Manager/QvxVirtualVideoDeviceManager.h>

namespace QVXSDK::VirtualDevice::Manager {
namespace {

const char logTag[] = "WinVirtualVideoDeviceManager";
const char hostTag[] = "QvxVirtualVideoDeviceManager"; // of the calls that the host makes

// Calls the host in order on one thread. That is no poll thread, so a callback may destroy its device.
class EventCallbacks {
public:
    int add(QvxVirtualDeviceEventCallback callback, void* user)
    {
        const std::lock_guard lock(mLock);
        mCallbacks[++mLastId] = {callback, user};
        return mLastId;
    }

    void remove(int id)
    {
        {
            const std::lock_guard lock(mLock);
            if (!mCallbacks.erase(id)) return;
        }
        mThread.cancel(id);
        mThread.waitForRunning(id);
    }

    void notify(const std::string& deviceId, QvxVirtualDeviceEvent event,
                const VirtualCameraLink::Message& message)
    {
        const std::lock_guard lock(mLock);
        for (const auto& [id, entry] : mCallbacks)
            mThread.post(id, [=, entry = entry] {
                entry.first(deviceId.c_str(), event, message.get(), entry.second);
            });
    }

private:
    std::mutex mLock;
    std::map<int, std::pair<QvxVirtualDeviceEventCallback, void*>> mCallbacks;
    int mLastId = 0;
    vc::tasks::Queue mThread;
};

struct Camera {
    QvxVirtualVideoDevice record;
    std::unique_ptr<VirtualCameraLink> link;
};

struct Service {
    DeviceTable<Camera> cameras;
    std::shared_ptr<const CameraBridge> bridge; // under the table's lock
    EventCallbacks callbacks;
};

Service& service()
{
    static auto* const instance = new Service;
    return *instance;
}

CameraFormat firstFormatOf(const QvxVirtualVideoDeviceProperty& property)
{
    const QvxVideoFormat format = property.getSupportedFormat().at(0);
    const QvxResolution size = property.getSupportedResolution(format).at(0);
    return {format, size, property.getSupportedFrameRate(format, size).at(0)};
}

} // namespace

QvxResult QvxVirtualVideoDeviceManager::startService(const char*)
{
    const Log::CallTrace trace(hostTag, __func__);
    return service().cameras.start([] {
        if ((service().bridge = CameraBridge::load())) return SUCCESS;
        QVX_LOG_AS("initialize", WARNING, "Failed to load VistrelleCommunitySDK");
        return NOT_SUPPORTED;
    });
}

QvxResult QvxVirtualVideoDeviceManager::stopService()
{
    const Log::CallTrace trace(hostTag, __func__);
    return service().cameras.stop([] { service().bridge.reset(); });
}

QvxResult QvxVirtualVideoDeviceManager::getServiceState(bool& running)
{
    const Log::CallTrace trace(hostTag, __func__);
    return service().cameras.getState(running);
}

QvxResult QvxVirtualVideoDeviceManager::createDevice(const char* deviceId, const char*,
                                                     const QvxVirtualVideoDeviceProperty& property)
{
    const Log::CallTrace trace(hostTag, __func__);
    return service().cameras.create(deviceId, property, [&](Camera& camera) {
        camera.link = std::make_unique<VirtualCameraLink>(
            service().bridge,
            [id = std::string(deviceId)](QvxVirtualDeviceEvent event, VirtualCameraLink::Message message) {
                service().callbacks.notify(id, event, message);
            });
        return camera.link->open(deviceId, firstFormatOf(property));
    });
}

QvxResult QvxVirtualVideoDeviceManager::destroyDevice(const char* deviceId)
{
    const Log::CallTrace trace(hostTag, __func__);
    return service().cameras.destroy(deviceId);
}

QvxResult QvxVirtualVideoDeviceManager::getDevice(const char* deviceId, QvxVirtualVideoDevice& device)
{
    const Log::CallTrace trace(hostTag, __func__);
    return service().cameras.get(deviceId, device);
}

QvxResult QvxVirtualVideoDeviceManager::getDeviceList(QvxList<QvxVirtualVideoDevice>& devices)
{
    const Log::CallTrace trace(hostTag, __func__);
    return service().cameras.appendTo(devices);
}

QvxResult QvxVirtualVideoDeviceManager::getCurrentFormat(const char* deviceId, QvxVideoFormat& format,
                                                         QvxResolution& size, QvxFrameRate& rate)
{
    const Log::CallTrace trace(hostTag, __func__);
    return service().cameras.visit(deviceId, [&](const Camera& camera) {
        const CameraFormat current = camera.link->getFormat();
        format = current.format;
        size = current.resolution;
        rate = current.frameRate;
    });
}

int QvxVirtualVideoDeviceManager::registerDeviceEventCallback(QvxVirtualDeviceEventCallback callback,
                                                              void* user)
{
    const Log::CallTrace trace(hostTag, __func__);
    return callback ? service().callbacks.add(callback, user) : FAILED;
}

void QvxVirtualVideoDeviceManager::deregisterDeviceEventCallback(int registrationId)
{
    const Log::CallTrace trace(hostTag, __func__);
    service().callbacks.remove(registrationId);
}

} // namespace QVXSDK::VirtualDevice::Manager
