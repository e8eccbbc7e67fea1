// The application's handle on one attached video device: versions, lights, the input's state, and recording
// to the device's own card.
//
//     if (const auto device = DeviceManager::singleton()->getDeviceController(id)) {
//         device->post([](DeviceController& d) { d.setLedPattern(8); });
//         device->post([](DeviceController& d) { return d.startRecord(true, 11); }, this, [](bool ok) { … });
//     }
//
// Every operation may be called from any thread. Those that talk to the device block for up to seconds, so
// the GUI thread hands them to post(). They return false for an ordinary webcam and after an unplug.
#pragma once
#include "Doldraven/Manager/Device/DeviceInfoController.h"
#include "Doldraven/Manager/JobQueue.h"
#include <QObject>
#include <QPointer>
#include <atomic>
#include <functional>
#include <mutex>
#include <qvxsdk/Device/Controller/QvxDeviceValues.h>
#include <qvxsdk/Device/QvxDevice.h>

namespace QVXSDK::Device::Controller {
class QvxDeviceController;
class QvxQVXDeviceController;
} // namespace QVXSDK::Device::Controller

class DeviceController : public QObject, public std::enable_shared_from_this<DeviceController> {
    Q_OBJECT

public:
    using StateInfo = QVXSDK::Device::Controller::QvxDeviceStateInfo;
    using VendorController = QVXSDK::Device::Controller::QvxQVXDeviceController;
    using CameraController = QVXSDK::Device::Controller::QvxDeviceController;

    struct Versions {
        QString firmware;
        QString sub; // "(3/7/2)" or empty
    };

    // Opens the device, which blocks. The object lives on the GUI thread. `info` may be null.
    static std::shared_ptr<DeviceController> open(const QVXSDK::Device::QvxVideoSourceDevice& device,
                                                  const DeviceInfoPtr& info);
    // Blocks until the jobs of all devices have run.
    static void waitForJobs();
    ~DeviceController() override;

    // These do not block.

    // Runs the job on a worker, after the jobs that were posted to this device earlier.
    void post(std::function<void(DeviceController&)> job);
    // The same from the GUI thread; `done` receives the result there, unless `context` is gone by then.
    template <class Job, class Done>
    void post(Job job, QObject* context, Done done)
    {
        post([job, done, context = QPointer(context)](DeviceController& self) {
            QMetaObject::invokeMethod(
                &self,
                [done, context, result = job(self)] {
                    if (context) done(result);
                },
                Qt::QueuedConnection);
        });
    }

    QString deviceId() const { return m_deviceId; }
    // The SDK's controller, whose operations block. Null for an ordinary webcam.
    VendorController* vendorController() const { return m_vendor.get(); }
    // The device cannot be controlled, because this user may not open its HID interface.
    bool isAccessDenied() const { return m_accessDenied; }
    // The state that was last read from the device; DeviceManager refreshes it every 3 s.
    bool getDeviceSourceStateInfo(StateInfo& info) const;
    bool setDeviceSourceStateInfo(const StateInfo& info);
    // The device leaves its hot button to the application.
    bool isUnderAppControl() const { return m_appControl; }
    bool isClosed() const { return m_closed; }

    // These block.

    bool getSourceStateInfo(StateInfo& info);
    bool refreshSourceStateInfo(StateInfo& info); // also stores it
    bool getFwVersion(QString& version, bool reopen);
    Versions readVersions();
    bool setEnableDeviceHdrToSdr(bool enable);
    bool setLed(int led);
    bool setLedPattern(int pattern);
    bool setAppControl(bool on);
    // Records to the device's card. `videoFormat` is a QvxVideoFormat: 11 for H.264, 12 for H.265.
    bool startRecord(bool start, int videoFormat);
    // The seconds that fit into `freeSpace` megabytes of the card.
    int getTk208SdRecordRemainTime(int width, int height, int fps, int freeSpace);
    void reopenDeviceController();
    // For good: the device was unplugged or the application ends.
    void close();

signals:
    void deviceRecordStateChange(const QString& deviceId, bool record);
    // A version could not be read because the device's HID interface did not open.
    void versionWarning(const QString& operation, int code);

private:
    DeviceController(const QVXSDK::Device::QvxVideoSourceDevice& device, const DeviceInfoPtr& info);

    const QString m_deviceId;
    const QString m_name;
    const std::unique_ptr<CameraController> m_camera;
    const std::unique_ptr<VendorController> m_vendor;
    const bool m_accessDenied;
    std::atomic<bool> m_appControl = false;
    std::atomic<bool> m_closed = false;
    std::atomic<int> m_recordQuality = 3;

    std::mutex m_refreshMutex;  // keeps a refresh from storing a state that predates startRecord()
    mutable std::mutex m_mutex; // guards m_state; never held while the device is asked
    StateInfo m_state;
    JobQueue m_jobs;
};

using DeviceControllerPtr = std::shared_ptr<DeviceController>;
