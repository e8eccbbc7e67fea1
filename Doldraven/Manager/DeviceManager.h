// The application's view of the attached devices, and the settings objects of all sources.
//
//     CSceneManager::singleton();                     // starts the SDK
//     connect(DeviceManager::singleton(), &DeviceManager::finishInit, ...);
//     DeviceManager::singleton()->init();
//
// One per process. No operation waits for a device. The look-ups and format choices may be called from any
// thread and return snapshots or shared ownership; everything else, and every signal, is on the GUI thread.
// A look-up by the id of a fill-mode copy finds the device that it copies.
#pragma once
#include "Doldraven/Manager/Device/DeviceEvents.h"
#include "Doldraven/Manager/Device/DeviceRecords.h"
#include <QSize>
#include <functional>
#include <optional>
#include <qvxsdk/QvxResult.h>

class CapabilityTable;
class CDeviceSourceInfoThread;
class CHotBtnPoolThread;
class DeviceController;
class DeviceRegistry;
class DeviceSettingController;
class HotPlug;
class RelinkState;
class SourceSettings;

class DeviceManager : public DeviceEvents {
    Q_OBJECT

public:
    using VideoDevice = QVXSDK::Device::QvxVideoSourceDevice;

    static DeviceManager* singleton();

    // Enumerates the devices on a worker and follows hot-plug events from then on. Later calls do nothing.
    void init();
    bool isInitFinished() const;
    // Stops following the devices and hands them back to their own control. CSceneManager::shutdown() calls
    // it before it stops the SDK.
    void shutdown();
    // Opens the controls of those devices again that lose them while the computer sleeps.
    void reopenAfterWakeUp();

    // Reports the hot button and the card slot of the attached recorders.
    CHotBtnPoolThread* hotButtons() const { return m_hotButtons.get(); }

    // Look-ups

    QList<VideoDeviceInfo> getAllVideoDeviceList() const; // in order of arrival
    // Those that the capability table lists, which includes every USB and PCI camera.
    QList<VideoDeviceInfo> getSupportVideoDeviceList() const;
    QList<AudioDeviceInfo> getAudioDeviceList() const;
    QList<AudioDeviceInfo> getAudioSinkDeviceList() const;
    std::optional<VideoDeviceInfo> findVideoDevice(const QString& id) const;
    std::optional<AudioDeviceInfo> findAudioDevice(const QString& id) const; // a source or an output
    // Both return null for a device that is not attached.
    DeviceInfoPtr getDeviceInfoController(const QString& id, bool video) const;
    std::shared_ptr<DeviceController> getDeviceController(const QString& id) const;
    QString getProductName(const QString& id) const;   // the display name of a supported video device
    bool hasDeviceOfModel(const QString& model) const; // "TK208", "TK364G2" or "TK456"
    bool hasRemoteControlDevice() const;
    bool checkIsDolbyDeviceEnabled(const QString& videoDeviceId) const; // as read when the device arrived
    const CapabilityTable& capabilities() const { return *m_table; }
    // The records of all products, attached or not, whose `key` has this value.
    QList<DeviceInfoPtr> getProductNamesBySetting(const QString& key, const QVariant& value) const;

    // Firmware versions

    // Reads the versions into the device's record, emits firmwareVersionChange() and passes the total to
    // `done`, unless `context` is gone by then.
    void catchDeviceTotalVersion(const QString& id, QObject* context, std::function<void(QString)> done);
    QString getFirmwareVersion(const QString& id) const;
    QString getSubFirmwareVersion(const QString& id) const;
    QString getFirmwareVersionOfDevice(const QString& id) const;

    // Format choice: the rules of Device/VideoFormats.h, by device id. A frame rate is a QSize of numerator
    // and denominator. DEVICE_NOT_FOUND also means that nothing of the kind is offered.

    static QVXSDK::QvxResult getVideoSourceDeviceExpandedFps(const QString& id, VideoDevice& device);
    static int findFirstVideoFormat(const VideoDevice& device, int minWidth, bool anyRate);
    static bool isFormatInDeviceList(const VideoDevice& device, int format);
    static void getMaxOrDefaultResolutionFps(const QString& id, int format, QSize& resolution, QSize& fps);
    // Sets `fps` to 1/1 on failure.
    static QVXSDK::QvxResult getMaxFpsByResolutionIfNotSupportCurrentFps(const QString& id, int format,
                                                                         QSize resolution, QSize currentFps,
                                                                         QSize& fps);
    // Leaves `fps` alone on failure.
    static QVXSDK::QvxResult getMaxFpsByResolutionInList(const QString& id, int format, QSize resolution,
                                                         QSize currentFps, QSize& fps);
    QVXSDK::QvxResult getMaxResolutionByFpsInList(const QString& id, int format, QSize currentResolution,
                                                  QSize& resolution, QSize fps) const;
    // Returns DEVICE_NOT_FOUND when `result` is a substitute for `fps`.
    static QVXSDK::QvxResult checkSupportCurrentFpsOrGetNearFPS(const QString& id, int format,
                                                                QSize resolution, QSize fps, QSize& result);

    // Devices that leave the bus and return after their 4K144 mode was switched

    // The main window has loaded its scenes. A device in the wrong mode is postponed until then.
    void setScenesLoaded();
    // The audio of this physical device must not be opened, because it is about to leave.
    bool isWaitingForRelink(const QString& containerId) const;
    // The devices (id to name) that are expected back. One that stays away is reported as occupied.
    void expectDeviceBack(const QString& id, const QString& name);
    bool isDeviceExpectedBack(const QString& id) const;
    QMap<QString, QString> takeExpectedDevices();
    // The user switched this video device: its next arrival is announced only after its audio is back.
    void relinkVideoAfterAudio(const QString& videoDeviceId);
    // A graph uses this audio function of a card that can be switched; an empty container id ends that.
    void setAudioRelinkDevice(const QString& audioDeviceId, const QString& containerId);
    // The video device of this container that waits for its audio, or an empty text.
    QString relinkVideoDeviceOf(const QString& containerId) const;

    // Settings: SourceSettings

    // The settings of a source (`kind` "Video" or "Audio") or, with empty kind and child id, of a graph.
    // An empty profile or graph id means the current one. Never null; valid until the process ends.
    DeviceSettingController* getDeviceSetting(const QString& kind, const QString& childId,
                                              const QString& profile, const QString& graphId);
    // The cached object, or null.
    DeviceSettingController* checkDeviceSettingExist(const QString& kind, const QString& childId,
                                                     const QString& profile, const QString& graphId) const;
    // The next getDeviceSetting() creates a new object; the old one stays valid.
    void removeDeviceSetting(const QString& kind, const QString& childId, const QString& profile,
                             const QString& graphId);

public slots:
    // The audio of a video device that waited for it is back: announces the device.
    void receiveForeceRebuildRelinkDevice(const QString& videoDeviceId);

private:
    DeviceManager();
    ~DeviceManager() override;

    const std::unique_ptr<const CapabilityTable> m_table;
    const std::unique_ptr<DeviceRegistry> m_devices;
    const std::unique_ptr<RelinkState> m_relink;
    const std::unique_ptr<HotPlug> m_hotPlug;
    const std::unique_ptr<CDeviceSourceInfoThread> m_sourcePoll;
    const std::unique_ptr<CHotBtnPoolThread> m_hotButtons;
    const std::unique_ptr<SourceSettings> m_settings;
};

Q_DECLARE_METATYPE(QVXSDK::Device::QvxDeviceType)
