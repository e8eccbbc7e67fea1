// The link between one virtual camera and its clients. It polls the camera-engine bridge on a thread of its
// own and turns the changes into events. Everything that clients report is checked.
#pragma once
#include "helpers/VistrelleCommunitySDK/VistrelleCommunitySDK.h"
#include "platform/tasks/queue.h"
#include "qvxsdk/VirtualDevice/EventMessages.h"
#include <mutex>

namespace QVXSDK::VirtualDevice {

// The bridge's library, which is loaded at run time.
struct CameraBridge {
    static std::shared_ptr<const CameraBridge> load(); // null when it is missing

    std::shared_ptr<void> library;
    decltype(&createVistrelleCommunityInstance) create;
    decltype(&queryVistrelleCommunityInterface) query;
    decltype(&disposeVistrelleCommunityInstance) dispose;
};

class VirtualCameraLink {
public:
    using Message = std::shared_ptr<const QvxVirtualDeviceEventMessage>;
    // Called on the poll thread; the message may be null.
    using Listener = std::function<void(QvxVirtualDeviceEvent, Message)>;

    VirtualCameraLink(std::shared_ptr<const CameraBridge> bridge, Listener listener);

    // Announces the camera and starts polling. Returns INVALID_PARAMETER for an impossible format, and
    // OPERATION_FAILED when the id is in use.
    QvxResult open(const std::string& id, const CameraFormat& initial);
    CameraFormat getFormat() const; // what a client asked for last

private:
    void poll();
    void reportClient();
    void followFormat();

    const std::shared_ptr<const CameraBridge> mBridge;
    const Listener mListener;
    const std::shared_ptr<void> mInstance;
    IVistrelleCommunitySinkControl* mSink = nullptr;
    bool mClientRunning = false;

    mutable std::mutex mLock;
    VistrelleVideoInfo mInfo{};
    vc::tasks::Queue mThread; // last, so that it is joined before the shared memory is released
};

} // namespace QVXSDK::VirtualDevice
