// The application's view of the attached devices, and the cache of per-source settings objects.
// One per process; every operation and signal is on the GUI thread, and lists are returned as snapshots.
//
//     CSceneManager::singleton();                     // starts the SDK
//     connect(DeviceManager::singleton(), &DeviceManager::finishInit, ...);
//     DeviceManager::singleton()->init();
#pragma once
#include "Doldraven/Manager/SerialWorker.h"
#include <QList>
#include <QObject>
#include <array>
#include <functional>
#include <map>
#include <memory>
#include <qvxsdk/Device/QvxDevice.h>

class DeviceSettingController;

// A microphone or an audio output.
struct AudioDeviceInfo {
    QString strId;
    QString strPath;
    QString strName;
    QString strContainerId; // shared by the functions of one physical device
    QVXSDK::Device::QvxDeviceType nType = QVXSDK::Device::DEVICE_TYPE_UNKNOWN;
    QVXSDK::Device::QvxTransportType nTransportType = QVXSDK::Device::TRANSPORT_TYPE_USB;
    bool bIsDefault = false; // the system's default input or output
};

class DeviceManager : public QObject {
    Q_OBJECT

public:
    static DeviceManager* singleton();

    // Enumerates the devices on a worker and follows hot-plug events from then on. Later calls do nothing.
    void init();
    bool isInitFinished() const { return m_initFinished; }
    // Stops following the devices. CSceneManager::shutdown() calls it before it stops the SDK.
    void shutdown();

    QList<AudioDeviceInfo> getAudioDeviceList() const { return m_audioSources; }
    QList<AudioDeviceInfo> getAudioSinkDeviceList() const { return m_audioSinks; }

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

signals:
    // A device arrived or left; the lists are already up to date.
    void deviceChange(bool insert, QVXSDK::Device::QvxDeviceType type, const QString& id, bool initDevice);
    // The same event once the device is ready for use; graphs rebuild their sources on it.
    void deviceChange_AfterDeviceControllerInit(bool insert, QVXSDK::Device::QvxDeviceType type,
                                                const QString& id, bool initDevice);
    void signalDeviceChanged(); // the lists or the system's default devices changed
    void finishInit();

private:
    using SettingKey = std::array<QString, 4>;

    DeviceManager();
    ~DeviceManager() override;
    static SettingKey settingKey(const QString& kind, const QString& childId, QString profile,
                                 QString graphId);
    void refreshLists(std::function<void()> then);
    void onHotplug(bool insert, QVXSDK::Device::QvxDeviceType type, const QString& id);

    QList<AudioDeviceInfo> m_audioSources;
    QList<AudioDeviceInfo> m_audioSinks;
    std::map<SettingKey, std::unique_ptr<DeviceSettingController>> m_settings;
    std::vector<std::unique_ptr<DeviceSettingController>> m_retiredSettings;
    SerialWorker m_worker;
    int m_hotplugId = -1; // used on the worker only
    bool m_initStarted = false;
    bool m_stopped = false;
    bool m_initFinished = false;
};

Q_DECLARE_METATYPE(QVXSDK::Device::QvxDeviceType)
