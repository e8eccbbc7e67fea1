#include "Doldraven/Manager/Virtual/VirtualCameraEventHandler.h"
#include "filters/virtualcamera.h"
#include "ui/AutoLogger.h"
#include <qvxsdk/VirtualDevice/Manager/QvxVirtualVideoDeviceManager.h>

using namespace QVXSDK;
using namespace QVXSDK::VirtualDevice;

namespace {

void onVirtualDeviceEvent(const char*, QvxVirtualDeviceEvent event,
                          const QvxVirtualDeviceEventMessage* message, void* userData)
{
    auto* const handler = static_cast<VirtualCameraEventHandler*>(userData);
    if (event == CLIENT_CONNECT) {
        int processId = 0;
        if (QvxString name;
            QvxVirtualDeviceEventMessage::parseClientConnect(message, processId, name) == SUCCESS)
            UI_LOG(Info) << "The virtual camera is opened by" << name.getString() << processId;
    } else if (event == CLIENT_RUNNING || event == CLIENT_STOPPED) {
        emit handler->clientRunningChanged(event == CLIENT_RUNNING);
    } else if (event == OPEN_SETTING_PAGE) {
        emit handler->mainWindowRequested();
    }
}

} // namespace

VirtualCameraEventHandler* VirtualCameraEventHandler::singleton()
{
    static auto* const handler = new VirtualCameraEventHandler;
    return handler;
}

VirtualCameraEventHandler::VirtualCameraEventHandler()
{
    const AutoLogger trace("VirtualCameraEventHandler::VirtualCameraEventHandler");
    if (const QvxResult result = Manager::QvxVirtualVideoDeviceManager::startService(nullptr);
        result != SUCCESS)
        UI_LOG(Error) << "Cannot start the virtual camera service, result =" << result;
    Manager::QvxVirtualVideoDeviceManager::registerDeviceEventCallback(onVirtualDeviceEvent, this);
}

bool VirtualCameraEventHandler::isVirtualCameraRunning()
{
    return vc::virtualcamera::isInUse();
}
