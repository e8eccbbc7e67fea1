// Keeps the device lists current and notifies hot-plug callbacks. There is one per process, created on first
// use and never destroyed.
//
// All list changes and callbacks run in order on one thread. The lists' lock is held only for copying, so
// queries never wait for that thread.
#pragma once
#include "platform/devices/capture.h"
#include "platform/tasks/queue.h"
#include "qvxsdk/Device/DeviceRecord.h"
#include <condition_variable>
#include <gst/gst.h>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <qvxsdk/Device/Manager/QvxDeviceManager.h>
#include <string>
#include <tuple>
#include <vector>

namespace QVXSDK::Device::Manager {

class DeviceManager {
public:
    static DeviceManager& instance();

    // For QvxVideoSourceDevice, QvxAudioSourceDevice and QvxAudioSinkDevice.
    template <class Device>
    std::vector<Device> getDevices();
    template <class Device>
    QvxResult getDevice(const std::string& id, Device& device); // 0 or DEVICE_NOT_FOUND
    // The common part of a camera or microphone, and its hardware as read on arrival.
    QvxResult getSource(QvxDeviceType type, const std::string& id, QvxDevice& device, Hardware& hardware);

    int registerHotplugCallback(QvxHotplugCallback callback, void* user);
    // No further calls follow. Waits for a running call, unless called from it.
    void deregisterHotplugCallback(int registrationId);

private:
    using Reported = std::shared_ptr<GstDevice>; // the provider's object, also used to report the removal
    template <class Device>
    struct Listed {
        Reported reported;
        Device record;
        Hardware hardware;
    };
    template <class Device>
    using List = std::vector<Listed<Device>>;
    struct Change {
        QvxDeviceType type;
        QvxDeviceEvent event;
        std::string id;
    };

    DeviceManager();
    ~DeviceManager() = delete;

    struct Provider {
        GstDeviceProvider* object = nullptr;
        bool isRunning = false;
    };
    void open(Provider& provider, const char* name);
    static GstBusSyncReply onMessage(GstBus* bus, GstMessage* message, gpointer self);
    void onArrived(const Reported& reported);
    void onRemoved(const Reported& reported);
    void onRenamed(const Reported& before, const Reported& now);
    template <class Device>
    void arrive(const Reported& reported);
    template <class Device>
    bool isKnown(const Reported& reported);
    template <class Device>
    void holdBack(Listed<Device> arrived); // lists it when it stays
    template <class Device>
    void list(const Listed<Device>& arrived);
    template <class Device>
    void remove(const Reported& reported);

    // Enumerates a provider's devices again and reports the differences.
    void rescanCameras();
    void rescanAudio();
    void restart(Provider& provider);
    template <class... Devices>
    void rescan(std::initializer_list<const Provider*> providers);
    template <class Device>
    void replace(const std::vector<Reported>& found, std::vector<Change>& changes);
    void notify(const Change& change);

    std::mutex mListLock;
    std::tuple<List<QvxVideoSourceDevice>, List<QvxAudioSourceDevice>, List<QvxAudioSinkDevice>> mLists;

    std::mutex mCallbackLock;
    std::condition_variable mCallbackEnded;
    std::map<int, std::pair<QvxHotplugCallback, void*>> mCallbacks;
    int mLastCallback = 0;
    int mRunningCallback = 0; // or 0

    // Used on mThread alone.
    Provider mCameras, mVirtualCameras, mAudio;
    std::map<int, Reported> mHeldBack; // keyed by a sequence number
    int mLastHeldBack = 0;
    std::optional<vc::devices::AccessWatch> mAccess;
    vc::tasks::Queue mThread;
};

} // namespace QVXSDK::Device::Manager
