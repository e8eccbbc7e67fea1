// Fills the registry at start, keeps it true while devices come and go, and announces each change.
//
// It lives on the GUI thread. Whatever asks a device runs on one worker, and the results come back in the
// order of the SDK's events. No lock is involved.
#pragma once
#include "Doldraven/Manager/Device/DeviceArrival.h"
#include "Doldraven/Manager/SerialWorker.h"
#include <QHash>

class DeviceEvents;
class RelinkState;

class HotPlug : public QObject {
public:
    // It emits the signals of `events`. All four must outlive this object.
    HotPlug(DeviceEvents& events, const CapabilityTable& table, DeviceRegistry& devices, RelinkState& relink);

    void start();
    bool isEnumerated() const { return m_enumerated; }
    // Waits for the worker, then hands every device back and closes it.
    void stop();

    void resumePostponedDevices();
    void releaseVideoDevice(const QString& id);

private:
    using Type = QVXSDK::Device::QvxDeviceType;
    // Which look at a device this is. Later ones follow a parking and count up from FirstRetry.
    enum Look { AtStart = -1, OnArrival = 0, FirstRetry = 1 };

    template <class Job, class Done>
    void run(Job job, Done done);
    void enumerate();
    void examine(Type type, const QString& id, int look);
    void park(Type type, const QString& id, int look);
    void onVideoExamined(const DeviceArrival::Video& video, int look);
    void onAudioExamined(Type type, const QString& id, const DeviceArrival::Audio& audio, int look);
    void announceVideo(const AttachedVideoDevice& device, bool atStart);
    void announceAudio(const QString& containerId);
    void limitModeSwitch(const QString& id, const QString& containerId);
    void onRemoved(Type type, const QString& id);
    void refreshDefaults();
    void reportModels();
    void reportInsertion(const QString& productName);

    DeviceEvents& m_events;
    const CapabilityTable& m_table;
    DeviceRegistry& m_devices;
    RelinkState& m_relink;
    QHash<QString, int> m_parked; // device id to the number of its latest parking
    int m_parkings = 0;
    QHash<QString, bool> m_reportedModels;
    bool m_started = false;
    bool m_enumerated = false;
    std::atomic<bool> m_stopped = false;

    // Used on the worker only.
    int m_callbackId = -1;
    std::vector<std::pair<VideoDeviceInfo, std::weak_ptr<DeviceController>>> m_prepared;

    SerialWorker m_worker;
};
