// The lists of attached devices and their controllers. The GUI thread changes them; any thread may read
// them, and gets a copy.
#pragma once
#include "Doldraven/Manager/Device/DeviceController.h"
#include "Doldraven/Manager/Device/DeviceRecords.h"
#include <optional>

class CapabilityTable;

struct AttachedVideoDevice {
    VideoDeviceInfo info;
    DeviceControllerPtr controller;
};

// The sound server's names of the default devices.
struct DefaultEndpoints {
    QString input;
    QString output;
};

class DeviceRegistry {
public:
    explicit DeviceRegistry(const CapabilityTable& table) : m_table(table) {}

    QList<AttachedVideoDevice> videoDevices() const;
    std::optional<AttachedVideoDevice> videoDevice(const QString& id) const;
    // Whether a video device passes this test.
    bool hasProduct(const std::function<bool(const DeviceInfoController&)>& test) const;
    // Each is completed from the video function of its physical device, whichever arrived first.
    QList<AudioDeviceInfo> audioSources() const;
    // A USB device appears once, and not at all when it was found at start beside its own microphone. The
    // system's default output always appears, because desktop audio follows it.
    QList<AudioDeviceInfo> audioSinks() const;
    std::optional<AudioDeviceInfo> audioDevice(const QString& id) const;

    // Return false if the device is already listed.
    bool add(const AttachedVideoDevice& device);
    bool add(const AudioDeviceInfo& device, bool atStart);
    std::optional<AttachedVideoDevice> takeVideoDevice(const QString& id);
    void removeAudioDevice(QVXSDK::Device::QvxDeviceType type, const QString& id);
    void setDefaults(const DefaultEndpoints& defaults);
    void setVersions(const QString& id, const DeviceController::Versions& versions);

private:
    struct Audio {
        AudioDeviceInfo found; // as the SDK describes it
        AudioDeviceInfo info;
        bool besideMicrophone = false;
    };

    void completeAudio();

    const CapabilityTable& m_table;
    mutable std::mutex m_mutex;
    std::vector<AttachedVideoDevice> m_video; // no QList: a copy would share its memory with other threads
    QList<Audio> m_audio;
    DefaultEndpoints m_defaults;
};
