// Starts the SDK's virtual camera service and turns its events into signals. One per process. The signals are
// emitted on a thread of the SDK, so connect them with a receiver.
#pragma once
#include <QObject>

class VirtualCameraEventHandler : public QObject {
    Q_OBJECT

public:
    static VirtualCameraEventHandler* singleton();
    static bool isVirtualCameraRunning(); // some program uses the camera

signals:
    void clientRunningChanged(bool running);
    void mainWindowRequested(); // the user has opened the camera's settings in a client

private:
    VirtualCameraEventHandler();
};
